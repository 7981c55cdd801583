// Files that are called like secrets, and that nobody has named: who looks for the label "Password"
// doesn't mean the passwords of a customer. So searches show nothing from them, and the user hears
// before they are shown by the way.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "agent/permission.h"
#include "agent/permission/shell_line.h"
#include "agent/permission/surroundings.h"

namespace brask {

// Whether a file is one of them for who has only named the other one: the file itself, or a folder
// around it.
bool is_unnamed_secret(const std::filesystem::path& named, const std::filesystem::path& file);

// One that a line shows by a pattern, as "cat *" does.
std::optional<std::filesystem::path> secret_shown_unnamed(const ShellLine& line,
                                                          const std::filesystem::path& directory,
                                                          const Surroundings& around);

// Takes out of the output of a command, such as "grep -rn Password .", what it has found in them.
// False when that's nothing.
bool hide_secret_matches(const ExecShellIntent& command, WorkspacePort& workspace,
                         std::string& output);
// What the model reads then.
std::string said_of_secret_matches(std::string_view first);

}  // namespace brask
