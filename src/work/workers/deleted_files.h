// Files that a command has deleted in a working tree while it went through the project around it.
// They don't tell when they went, but what was kept beside tools does.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "changes/checkpoints/checkpoint_records.h"

namespace brask {

struct DeletedFile {
  // When it went: between these two moments.
  std::uint64_t begin = 0;
  std::uint64_t end = 0;
  // Whether git knew it. Else nobody but those who work in the tree has had it.
  bool is_known = false;
  // Whether the command has deleted the one of the project as well.
  bool is_gone_around = false;
};

// By their paths from the top, of all that aren't there now and may have gone while the command
// ran. `missing` are those that git knows. `before` is what was kept of the tree right before it,
// `kept` all that was kept since, and `around` what the session of the command has kept of the
// project; all in order.
std::map<std::string, DeletedFile> deleted_while(std::uint64_t begin, std::uint64_t end,
                                                 const std::vector<std::string>& missing,
                                                 const CheckpointSnapshot& before,
                                                 const std::vector<CheckpointSnapshot>& kept,
                                                 const std::vector<CheckpointSnapshot>& around);

}  // namespace brask
