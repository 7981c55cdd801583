// Which files the turns that go have changed, and what each was before. Both ways of going back ask
// here.
//
// Whoever writes a file leaves traces: an edit on record says what it has found and what it has
// left, and each checkpoint has the file as it was. Where one of them doesn't go on from the last,
// somebody has written in between. When the file was last changed then tells who: a tool of the
// turns that was running, or somebody else. Where both ran, nobody knows, and the file stays.
#pragma once

#include <cstddef>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "changes/rewind/retired_work.h"

namespace brask {

struct RetiredFile {
  // What it was before: as the checkpoint of that moment has it, or as their first edit has found
  // it.
  std::optional<std::size_t> moment = {};
  const TurnStep* found = nullptr;
  // Whether somebody else has changed it as well, or may have.
  bool is_others_between = false;
  bool is_others_since = false;
  // Whether a command has, so that not all that the turns did to it is among the edits.
  bool is_changed_unseen = false;
  // Whether nobody but somebody else has, right after such a tool ran and before anything was kept:
  // he may have written around what the tool had done.
  bool is_doubtful = false;
  std::string odd_mode = {};  // git's for a link or a submodule, if it was or is one
  // Files that held the same before this one was there, at the moment `moved_at`: it may be one of
  // them.
  std::vector<std::string> moved_from = {};
  std::size_t moved_at = 0;
};

// By their paths from the top of the workspace.
std::map<std::string, RetiredFile> files_changed_by(const RetiredWork& work);

}  // namespace brask
