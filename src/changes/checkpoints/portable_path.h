// Names and paths that mean one file or directory on every system that a session may come to.
#pragma once

#include <string_view>

namespace brask {

// The name of one file or directory, without those above it.
bool is_portable_name(std::string_view name);

// A path inside of a workspace, with "/", that leads nowhere else, and not into git's own
// directory.
bool is_portable_path(std::string_view path);

}  // namespace brask
