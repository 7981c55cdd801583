// Who takes something back from files takes it from git's index as well, and whoever undoes that
// gives it back. Commands may have staged any file, as by "git add -A".
//
//   StagedThen then = staged_then(index, moments, stagers, edits);
//   unclear = unstage(index, edits, std::move(then.files), directory_of_the_undo);
//   exchange_staged(directory_of_the_undo, of_the_next, {});    // and back
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "agent/tool.h"
#include "changes/checkpoints/checkpoint_records.h"
#include "changes/checkpoints/staged_files.h"
#include "changes/review/turn_steps.h"

namespace brask {

using EditsOfFiles = std::map<std::string, std::vector<FileMutation>, std::less<>>;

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
};

// To be asked once the files are back. `moments` are those since the first of the turns began; of
// other trees they tell nothing. What others have staged since stays, and what they have put away,
// as by "git stash". Forgets those of the `edits` that can't be in the index, since it was staged
// before. Throws Failure.
StagedThen staged_then(const Index& index, const std::vector<CheckpointSnapshot>& moments,
                       const std::vector<Stager>& stagers, EditsOfFiles& edits);

// Files get the same treatment in the index as on the disk: the edits are taken out of what is
// staged of them, and all else stays. Where commands have staged files, `before` says what the
// index had then. A conflict that was settled with the edits is one again. Notes what that changes
// for exchange_staged() in the directory `undo`. Gives those of which something may be left. Throws
// Failure.
std::set<std::string> unstage(const Index& index, const EditsOfFiles& edits, Staged before,
                              const std::filesystem::path& undo);

// Gives the index what it had before that, where it still has what that has left, but for files
// that `stay` as they are. Notes the same in the directory `other`. Throws Failure; it can be done
// again then.
void exchange_staged(const std::filesystem::path& undo, const std::filesystem::path& other,
                     const std::set<std::filesystem::path>& stay);

}  // namespace brask
