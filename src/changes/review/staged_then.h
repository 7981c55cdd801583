// What git's index had of files before some turns, for who rejects their edits as for who goes
// back. Their commands may have staged any file, as by "git add -A".
//
//   StagedThen then = staged_then(index, moments, stagers, edits);
//   then.unclear.merge(unstage(index, edits, std::move(then.files), directory_of_the_undo));
#pragma once

#include <functional>
#include <set>
#include <string>
#include <vector>

#include "changes/checkpoints/checkpoint_records.h"
#include "changes/review/staged.h"
#include "changes/review/turn_steps.h"

namespace brask {

// Who may have staged any file meanwhile, or one in a folder; or has staged one, if that is named.
struct Stager {
  AtWork when;
  // Whether what it has staged of a file is taken back; null for others.
  std::function<bool(const std::string& path)> goes = {};
};

// What the index had of files before those whose doing goes have staged something else of them, or
// nothing; and of which nobody can tell.
struct StagedThen {
  Staged files = {};
  std::set<std::string> unclear = {};
  // What the same have taken from the index and the file, and isn't back in that.
  std::set<std::string> lost = {};
};

// To be asked once the files are back. `moments` are those since the first of the turns began; of
// other trees they tell nothing. What others have staged since stays, and what they have put away,
// as by "git stash". Forgets those of the `edits` that can't be in the index, since it was staged
// before. Throws Failure.
StagedThen staged_then(const Index& index, const std::vector<CheckpointSnapshot>& moments,
                       const std::vector<Stager>& stagers, EditsOfFiles& edits);

}  // namespace brask
