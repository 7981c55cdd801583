// Working trees that the user makes beside that of a repository. They lie in its directory
// ".worktrees", of which git is told to take no notice.
#pragma once

#include <string>

#include "base/git/worktree_list.h"
#include "changes/git/panel_git.h"

namespace brask {

// On a branch that exists, or on a new one.
GitWorktreeInfo add_worktree(const PanelGit& git, const std::string& branch, bool new_branch);

}  // namespace brask
