// Tells the user's own commits from those that came from elsewhere.
#pragma once

#include <cstdint>
#include <filesystem>
#include <set>
#include <string>

namespace brask {

// The ids of what was committed in this working tree since then, in seconds, by git's log of where
// it stood. What came by a pull or a merge isn't in there.
std::set<std::string> commits_made_since(const std::filesystem::path& workspace,
                                         std::uint64_t seconds);

}  // namespace brask
