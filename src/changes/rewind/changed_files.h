// Which files the turns that go have changed, and who else has.
#pragma once

#include <cstddef>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "changes/rewind/retired_work.h"

namespace brask {

// A file that the turns have changed.
struct RetiredFile {
  // What it was before: as the checkpoint of that moment has it, or as their first edit has found
  // it.
  std::optional<std::size_t> moment;
  const TurnStep* found = nullptr;
  // Whether somebody else has changed it as well.
  bool is_others_between = false;
  bool is_others_since = false;
  // Whether a command has, so that not all that the turns did to it is among the edits.
  bool is_changed_unseen = false;
  // Whether somebody else has written it since such a tool ran, and before anything was kept: he
  // may have written around what the tool had done.
  bool is_doubtful = false;
  std::string odd_mode = {};  // git's for a link or a submodule, if it was or is one
  // Files that held the same before this one was there, at the moment `moved_at`: it may be one of
  // them.
  std::vector<std::string> moved_from = {};
  std::size_t moved_at = 0;
};

// By their paths from the top of the workspace. An edit counts, and so does what has changed
// between two moments while a tool ran that tells of no file. What another chat or the user has on
// record is not theirs, unless the file was also changed beside those edits while such a tool ran;
// and neither is what was last changed while none ran: it is doubtful if one had run right before.
// Where somebody else's tool ran at that moment as well, nobody knows.
std::map<std::string, RetiredFile> files_changed_by(const RetiredWork& work);

}  // namespace brask
