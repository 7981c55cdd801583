// What git has of a working tree's files apart from these: parked, or on other branches.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <set>
#include <string>

#include "changes/undo/staged.h"

namespace brask {

// Which of these files have edits that git keeps elsewhere, by their paths from the top of a
// working tree: with the name of another branch that has got them since it parted from the current
// one, or with an empty name where they are parked. Only what was parked since that time counts,
// and branches that the tree has been on since; and no file that somebody has just deleted here.
// None where git can't tell.
std::map<std::string, std::string> kept_elsewhere(const std::filesystem::path& top,
                                                  std::uint64_t since_ms, EditsOfFiles edits);

// The files of a working tree of which something was parked since that time and still is, also by
// git itself as long as a merge or rebase goes on.
std::set<std::filesystem::path> parked_since(const std::filesystem::path& top,
                                             std::uint64_t since_ms);

}  // namespace brask
