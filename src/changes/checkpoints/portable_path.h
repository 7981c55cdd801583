// Names and paths that mean one file or directory on every system that a session may come to.
#pragma once

#include <string_view>

namespace brask {

// The name of one file or directory, without those above it.
bool is_portable_name(std::string_view name);

// A path inside of a workspace that leads nowhere else, and not into git's own directory. People
// have files such as "10:30 notes.md", which not every system takes, and want them back.
bool is_inner_path(std::string_view path);

}  // namespace brask
