// Whereabouts: what has become of a file that a command of the turns that go has changed or moved.
#pragma once

#include <cstddef>
#include <map>
#include <string>
#include <vector>

#include "agent/tool.h"
#include "changes/rewind/retired_work.h"

namespace brask {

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

// What the doings have made of the texts, by the keys of the files. Has only those of which the
// checkpoints can tell. Throws GitError.
using DoneEdits = std::map<std::string, std::vector<FileMutation>>;
DoneEdits edits_by_doings(const std::map<std::string, Whereabouts>& files, const RetiredWork& work);

}  // namespace brask
