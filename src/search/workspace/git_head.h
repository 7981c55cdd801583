// Which commit a working tree is at. Cheap enough to ask before every search.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

namespace brask::search {

// The id of the commit at HEAD, or nothing: on a branch without a commit, and where there is
// no repository. Reads git's files, and starts git only when they don't settle it; throws
// std::system_error when that can't be done.
std::optional<std::string> resolve_git_head(const std::filesystem::path& root);

// One text for a folder, by whatever path somebody reached it. A folder that isn't there
// keeps its path.
std::string canonical_repo_root(const std::filesystem::path& root);

}  // namespace brask::search
