// The marks that git leaves in files where two sides don't fit: no commit should have them.
#pragma once

#include <string>
#include <vector>

#include "changes/git/panel_git.h"

namespace brask {

// Files in conflict, among these paths or all.
std::vector<std::string> in_conflict(const PanelGit& git, const std::vector<std::string>& paths);

// Throws Failure when such files still have marks. For who stages them: git takes a conflict for
// settled then, and would publish it as it is.
void refuse_marks(const PanelGit& git, const std::vector<std::string>& paths);
// The same for who commits, since an agent, or a command in a terminal, may have staged them. Who
// commits `all` takes what stands in the files by now.
void refuse_staged_marks(const PanelGit& git, bool all = false);

}  // namespace brask
