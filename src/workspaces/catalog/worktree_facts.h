// What git says of a working tree that is opened as a workspace.
#pragma once

#include <filesystem>

#include "base/json/json.h"

namespace brask {

// {"path", "branch", "mainRepoPath", "isMain"}, without a branch when none is checked out. Null for
// a directory that is no whole working tree, or when git can't tell. `root` has no links in it.
Json look_at_worktree(const std::filesystem::path& root);

}  // namespace brask
