// Keeping the state of a git working tree as a commit that no branch has. The user's index, HEAD
// and files stay as they are.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

#include "changes/checkpoints/checkpoint_records.h"

namespace brask {

// What goes beyond is left out.
struct CaptureLimits {
  std::uint64_t untracked_file = 5 << 20;  // bytes, as the next two
  std::uint64_t tracked_file = 20 << 20;
  std::uint64_t all_files = 25 << 20;
  std::size_t files = 1000;
};

// A directory that is no whole working tree of git gives a snapshot that is unavailable, and says
// why. Throws Failure.
CheckpointSnapshot capture_workspace(const std::filesystem::path& workspace,
                                     const std::string& session_id,
                                     const std::string& checkpoint_id,
                                     const CaptureLimits& limits = {});

// These let git forget the commits in time, of some snapshots or of all of a session in a
// workspace or a repository. What can't be removed stays, and the log says so.
void release_snapshots(const std::vector<CheckpointSnapshot>& snapshots);
void release_snapshots(const std::string& place, const std::string& session_id);

}  // namespace brask
