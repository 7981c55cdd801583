// Keeping the state of a git working tree. What the user has committed stays in his repository, and
// all else goes into one of ours. His index, HEAD, branches and files stay as they are.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

#include "agent/permission/losses.h"
#include "agent/tool.h"
#include "changes/checkpoints/checkpoint_records.h"

namespace brask {

// Files that go beyond these are left out of a snapshot. Links are left out as well.
struct CaptureLimits {
  std::uint64_t untracked_file = 10 << 20;  // bytes, as the next two
  std::uint64_t tracked_file = 20 << 20;
  std::uint64_t all_files = 25 << 20;
  std::size_t files = 5000;  // a busy machine looks at these in half a second
  // Of those that git ignores. Where there are more of one kind a program writes them.
  std::size_t ignored_files = 1000;
  // Of what git doesn't tell. Git needs long to write larger ones anew.
  std::uint64_t untold_file = UINT64_MAX;
  // What was written since then is taken all the same, links as links, as far as memory and the
  // disk go.
  std::optional<std::uint64_t> all_since = {};
  // Whether to note also those of files that are as the current commit has them.
  bool permissions = true;
};

// A directory that is no whole working tree of git gives a snapshot that is unavailable, and says
// why. `repositories` is where ours are. `hidden` are further files to take, which git wouldn't
// tell of. When all is as in the snapshot `last`, that one's commit serves once more: most turns
// change nothing. With `keeps_last` its name does as well. Throws Failure.
CheckpointSnapshot capture_workspace(
    const std::filesystem::path& workspace, const std::filesystem::path& repositories,
    const std::string& session_id, const std::string& checkpoint_id,
    const CaptureLimits& limits = {}, const std::vector<std::string>& hidden = {},
    const CheckpointSnapshot* last = nullptr, bool keeps_last = false);

// What neither a commit nor a checkpoint that is made now would have of a working tree, by its top.
struct Unkept {
  LeftOut all;
  LeftOut missed = {};  // of that, by somebody: no program makes it again
};
// Throws Failure.
Unkept unkept_by_checkpoints(const std::filesystem::path& top);

}  // namespace brask
