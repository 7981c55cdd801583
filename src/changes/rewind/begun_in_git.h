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

// Branches that have gone while the turns ran, by what a user may call them, and how they come
// back: nobody else knows any more where they stood.
std::map<std::string, std::string> lost_branches(const RetiredWork& work);

// Gives the index back what it had of `files`, which have gone back, where the turns have staged
// something else of them, or nothing; and of others that their commands have staged. Also ends a
// merge or a rebase that the turns have begun and nobody has concluded. Files that others have
// `renamed` stay staged by their new names, as they are now. False when that fails, as where
// another program has locked the index.
bool tidy_index(const RetiredWork& work, const std::vector<std::string>& files,
                const std::map<std::string, std::string>& renamed = {});

}  // namespace brask
