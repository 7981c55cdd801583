// Edits that were committed on another branch than the current one, or put aside by "git stash":
// nothing of them is in the working tree, and they come back with that branch.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <string>

#include "agent/tool.h"

namespace brask {

struct AbsentEdits {
  std::uint64_t since_ms = 0;  // when the first of them was made
  std::function<bool(const FileState&)> are_in;
};

// The names of these branches, by the places of the files. What the current branch has had, and has
// undone since, counts as gone.
std::map<std::filesystem::path, std::string> other_branches_with(
    const std::map<std::filesystem::path, AbsentEdits>& edits);

}  // namespace brask
