// Trust: git refuses to work in a repository that belongs to another user, unless the user has
// put its path on a list in their own settings of git.
#pragma once

#include "base/json/json.h"
#include "changes/git/panel_git.h"

namespace brask {

// Whether the directory is in a repository, also in one that git refuses.
bool is_repository(const PanelGit& git);

// Says "trusted", "trust_required" or "not_a_repository", with what git says to that, and which
// command does by hand what trust_repository() does.
Json trust_report(const PanelGit& git);

// Puts the repository on the user's list, if that is what is missing. When git still refuses
// it, the answer says why.
Json trust_repository(const PanelGit& git);

}  // namespace brask
