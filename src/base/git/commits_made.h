// Tells the user's own commits from those that came from elsewhere.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <set>
#include <string>

namespace brask {

// The ids of what was committed in this working tree since then, in seconds, by git's log of where
// it stood. What came by a pull or a merge isn't in there.
std::set<std::string> commits_made_since(const std::filesystem::path& workspace,
                                         std::uint64_t seconds);

// The files that these commits have changed, from the top of the working tree. There is one id a
// line; of merges those count that none of the merged has so. Throws GitError.
std::set<std::string, std::less<>> files_in_commits(const std::filesystem::path& workspace,
                                                    std::string commits);

}  // namespace brask
