// Which files the turns that go have changed, and who else has.
#pragma once

#include <cstddef>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "changes/rewind/retired_work.h"

namespace brask {

// What has become of a file that a command of the turns has changed or moved.
struct Whereabouts {
  std::string path;  // where its text stands now, or has stood last
  bool is_moved_by_turns = false;
  bool is_moved_by_others = false;
  bool is_changed_by_others = false;
  bool is_removed_by_others = false;
  // What commands of the turns have done to it: between a moment and the next, by its paths then.
  struct Doing {
    std::size_t moment;
    std::string before, after;
  };
  std::vector<Doing> doings = {};
  // Whether that is all, and nobody else's.
  bool is_clear = true;

  // Whether the turns are the last who have had a hand in it.
  bool is_as_left() const {
    return !is_moved_by_others && !is_changed_by_others && !is_removed_by_others;
  }
};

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
  // Why some of it stays where somebody else has written or parked it right after a command of the
  // turns, before a checkpoint was made: what the command had done is around that. All of it stays
  // if nothing else is known.
  const char* doubt = nullptr;
  // Whether nothing was kept right before a command has changed it: then others may have, too.
  bool is_unkept = false;
  // Whether a command may have changed it before the first edit, and nobody would know.
  bool may_have_more = false;
  std::string odd_mode = {};  // git's for a link or a submodule, if it was or is one
  // Files that held the same before this one was there: it may be one of them.
  std::vector<std::string> moved_from = {};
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
