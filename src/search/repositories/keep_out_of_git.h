// keep_out_of_git: git is not to see the files of an index that lies in the repository.
#pragma once

#include <filesystem>

namespace brask::search {

// Adds a line for it as ignore_folder() does, and a .gitignore in the folder itself, which is made
// when it is missing. Does nothing when the folder lies elsewhere. Throws std::system_error.
void keep_out_of_git(const std::filesystem::path& repo_root, const std::filesystem::path& folder);

}  // namespace brask::search
