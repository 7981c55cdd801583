// Where programs are at work right now. Has only what the user may know of other processes.
#pragma once

#include <filesystem>
#include <set>

namespace brask {

// The files below a folder, which has no links in its path, that another process has open for
// writing.
std::set<std::filesystem::path> files_being_written(const std::filesystem::path& folder);

}  // namespace brask
