// What the turns that go have left in git beside files: what they have staged, and a merge or a
// rebase that they have begun and nobody has concluded.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "changes/rewind/retired_work.h"

namespace brask {

// Gives the index back what it had of files that have gone back, where the turns have staged
// something else. A merge or a rebase of theirs is over. Never throws.
void unstage(const RetiredWork& work, const std::vector<std::string>& files);

// The branch of such a rebase, as "refs/heads/main": it stands where it was, and git has only left
// it. Nothing when somebody else has gone on from there.
std::optional<std::string> unfinished_rebase(const RetiredWork& work);

}  // namespace brask
