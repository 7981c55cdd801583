// Working trees that the user makes beside that of a repository. They lie in its directory
// ".worktrees", of which git is told to take no notice.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/git/worktree_list.h"
#include "changes/git/panel_git.h"

namespace brask {

std::vector<GitWorktreeInfo> list_worktrees(const PanelGit& git);

// Reads what kListWorktrees has printed in a directory. Of a submodule git names the repository
// where the path of its first working tree belongs.
std::vector<GitWorktreeInfo> worktrees_seen_from(const std::string& directory,
                                                 std::string_view listed);

// On a branch that exists, or on a new one.
GitWorktreeInfo add_worktree(const PanelGit& git, const std::string& branch, bool new_branch);

}  // namespace brask
