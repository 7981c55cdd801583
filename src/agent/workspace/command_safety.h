// What a shell command line may do, judged before anything runs it.
#pragma once

#include <optional>
#include <string_view>

namespace brask {

enum class CommandSafety { read_only, may_write };

// Read-only commands run beside other tools and without asking the user. So the answer is
// read_only for a line of well-known reading programs alone, and whatever isn't proven
// harmless may write. The line is read as a POSIX shell does; PowerShell takes quotes and
// backslashes for something else, so say when it's the one that runs the line.
//
// It holds only for lines that run as reading_command.h has it.
CommandSafety classify_command_safety(std::string_view command, bool powershell = false);

// Why a command is especially dangerous, as the user is told; nothing for others. It looks
// for a few well-known mistakes, and is no protection against malice.
std::optional<std::string_view> classify_dangerous_command(std::string_view command);

}  // namespace brask
