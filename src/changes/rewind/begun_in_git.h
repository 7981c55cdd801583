// What the turns that go have begun in git and left there: a merge, a rebase, what is staged.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "changes/rewind/retired_work.h"

namespace brask {

// The branch, as "refs/heads/main", of a rebase that the turns have begun and nobody has concluded:
// it stands where it was, and git has only left it. Nothing when somebody else has gone on from
// there.
std::optional<std::string> find_rebased(const RetiredWork& work);

// Gives the index back what it had of files that have gone back, where the turns have staged
// something else. A merge or a rebase that they have begun, and nobody has concluded, is over.
// Never throws.
void tidy_index(const RetiredWork& work, const std::vector<std::string>& files);

}  // namespace brask
