// Tools that users install, such as git or node. Their directories are often missing
// from our own PATH, since a desktop doesn't start us through the user's shell.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/process/command.h"
#include "base/process/find_program.h"

namespace brask {

// The usual package directories, Node installations, and what a login shell has on
// its PATH, as far as they exist. The shell is asked once, and for 5 seconds at the
// most.
Directories tool_directories();

// The file of a tool, from our PATH or tool_directories().
std::optional<std::filesystem::path> find_tool(std::string_view name);

// A command that finds tools wherever they are, and so does whatever it starts: its
// PATH is ours with tool_directories() behind it.
Command tool(std::string program, std::vector<std::string> arguments = {});

}  // namespace brask
