// Tells commits that were made in a working tree from those that came there from elsewhere.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <set>
#include <string>
#include <string_view>

namespace brask {

// By git's log of where a working tree stood, those commits that were made there and for which
// `counts` is true, by their ids and times, in seconds. Each is there by its id and by its author,
// date and subject, which it keeps when it is rebased.
using MadeCommits = std::set<std::string, std::less<>>;
MadeCommits commits_made(const std::filesystem::path& workspace,
                         const std::function<bool(std::string_view, std::uint64_t)>& counts);

// All others that have come between two commits, but for merges, one id a line. The older was there
// at that moment, in seconds: if nobody has it any more, what is younger counts. Throws GitError.
std::string commits_of_others(const std::filesystem::path& workspace, const std::string& then,
                              const std::string& now, std::uint64_t seconds,
                              const MadeCommits& made);

// The files that these commits have changed, from the top of the working tree. There is one id a
// line. Throws GitError.
std::set<std::string, std::less<>> files_in_commits(const std::filesystem::path& workspace,
                                                    std::string commits);

}  // namespace brask
