// Removing folders that have no files, as git has no such folders.
#pragma once

#include <filesystem>

namespace brask {

// Removes a folder that has nothing but folders. False when it has any file.
bool remove_folders(const std::filesystem::path& folder);
// Removes a folder, and those around it below `root`, if they are empty.
void remove_empty_folders(const std::filesystem::path& root, std::filesystem::path folder);

}  // namespace brask
