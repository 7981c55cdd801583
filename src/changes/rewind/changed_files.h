// Which files the turns that go have changed, and who else has.
#pragma once

#include <cstddef>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "changes/rewind/retired_work.h"
#include "changes/rewind/whereabouts.h"

namespace brask {

// A file that the turns have changed.
struct RetiredFile {
  // What it was before: as their first edit has found it, or else as the checkpoint of that moment
  // has it.
  std::optional<std::size_t> moment;
  const TurnStep* found = nullptr;
  // Whether somebody else has changed it as well: while the turns were at it, or since.
  bool is_others_between = false;
  bool is_others_since = false;
  // Whether a command has, so that not all that the turns did to it is among the edits.
  bool is_changed_unseen = false;
  // Whether somebody else has written it right after a command of the turns, before a checkpoint
  // was made: he may have written around what the command had done. Nothing else is known then.
  bool is_doubtful = false;
  // Whether somebody else has parked it by "git stash" then, with what the command had done.
  bool is_parked = false;
  // Whether nothing was kept right before a command has changed it: then others may have, too.
  bool is_unkept = false;
  // Whether a command may have changed it before the first edit, and nobody would know.
  bool may_have_more = false;
  std::string odd_mode = {};  // git's for a link or a submodule, if it was or is one
  // Files that held the same before this one was there, at the moment `moved_at`: it may be one of
  // them.
  std::vector<std::string> moved_from = {};
  std::size_t moved_at = 0;
  // If it has moved, or others have changed it since a command of theirs; not if they removed it.
  std::optional<Whereabouts> now = {};
};

// By their paths from the top of the workspace. The turns have changed a file if they have edited
// it, or if it differs between two moments and was last written while an unseen tool of theirs ran,
// such as a command. What another chat or the user has on record isn't their doing, unless the file
// was also written beside those edits while such a tool ran. Where somebody else's tool ran at that
// time as well nobody knows, and the file counts as changed by both.
std::map<std::string, RetiredFile> files_changed_by(const RetiredWork& work);

}  // namespace brask
