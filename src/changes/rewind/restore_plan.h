// How to take back what the turns that go have done to the files of a workspace.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "changes/review/perhaps_his.h"
#include "changes/rewind/retired_work.h"
#include "changes/undo/rollback_journal.h"

namespace brask {

// Whole sentences, by the paths of files.
using Reasons = std::map<std::string, std::string>;

struct RestorePlan {
  std::vector<FileChange> changes;
  std::vector<std::string> restored;  // the files that get their old content
  std::vector<std::string> removed;   // and those that go
  // Those in which something of the turns stays, and why: somebody else has changed them as well,
  // or nothing has kept what they held.
  Reasons left;
  // Names those of the files that stay. One that has a reason keeps it.
  void leave(FilePaths files, const std::string& reason);

  // What these held before, where only a checkpoint may have it.
  HeldTexts held;

  // What commands of the turns may have done to files, or the user meanwhile.
  std::vector<ChangeBeside> perhaps_his;

  // Files that others have renamed or moved since the turns have edited them, and what they are
  // called now. The edits go there.
  std::map<std::string, std::string> renamed;
  // What to say of these, and of files that come back though somebody else has removed them, when
  // all has to be taken back or nothing.
  std::map<std::string, std::string> refusals;
};

// Gives every file that the turns have changed what it held before. Changes nothing.
RestorePlan plan_restore(const RetiredWork& work);

}  // namespace brask
