// What the turns that go have begun in git and left there: a merge, a rebase, what is staged.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "changes/rewind/retired_work.h"

namespace brask {

// The branch, as "refs/heads/main", of a rebase that the turns have begun and nobody has concluded:
// the branch still stands where it was, and git has only left it. Nothing when there is no such
// rebase, or somebody else has had a hand in it.
std::optional<std::string> find_rebased(const RetiredWork& work);

// Gives the index back what it had of `files`, which have gone back, where the turns have staged
// something else of them, or nothing. Also ends a merge or a rebase that the turns have begun and
// nobody has concluded. Files that others have `renamed` stay staged by their new names, as they
// are now. Never throws.
void tidy_index(const RetiredWork& work, const std::vector<std::string>& files,
                const std::map<std::string, std::string>& renamed = {});

}  // namespace brask
