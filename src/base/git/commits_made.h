// Tells the user's own commits from those that came from elsewhere.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <set>
#include <string>

namespace brask {

// What a branch has got, one id a line.
struct NewCommits {
  std::string made_here;  // in this working tree, by git's log of where it stood
  std::string brought;    // from elsewhere, as by a pull; without merges
};

// What has come between two commits, the older of which was there at that moment, in seconds. If
// nobody has that one any more, what is younger counts. Throws GitError.
NewCommits commits_between(const std::filesystem::path& workspace, const std::string& then,
                           const std::string& now, std::uint64_t seconds);

// The files that these commits have changed, from the top of the working tree. There is one id a
// line; of merges those count that none of the merged has so. Throws GitError.
std::set<std::string, std::less<>> files_in_commits(const std::filesystem::path& workspace,
                                                    std::string commits);

}  // namespace brask
