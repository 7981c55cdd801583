// What the patterns of permission rules mean for command lines.
#pragma once

#include <string_view>

#include "agent/permission/shell_line.h"

namespace brask {

// Whether each command of a line can be judged by itself: its words say what it does, and nothing
// else does.
bool has_all_said(const ShellLine& line);

// Whether a pattern that allows something means all that the line does, with or without what its
// commands start.
bool allows_command(std::string_view pattern, std::string_view text, bool also_started);

// Whether one that forbids, or asks, means any of its commands: with whatever arguments behind it,
// and whatever options of git before the subcommand.
bool concerns_command(std::string_view pattern, std::string_view line);

// Whether a command may be one that the pattern means, and only the shell knows: "$(echo git)
// push", or "xargs git". A word stands for one, but for the last, which may be several.
bool may_be_meant(std::string_view pattern, ShellCommand command);

// The line without "2>&1 | tail -3" and the like at its end: how much of the output an agent reads
// makes it no other line.
std::string_view without_readers(std::string_view line);

}  // namespace brask
