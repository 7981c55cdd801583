// CheckpointStore: the checkpoints of every session, at the boundaries of its turns.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "changes/checkpoints/capture.h"
#include "changes/checkpoints/checkpoint_records.h"
#include "settings/storage_roots.h"

namespace brask {

// For any number of tasks and processes. Every call may throw Failure.
class CheckpointStore {
 public:
  // The oldest go when a session has more.
  static constexpr std::size_t kMostCheckpoints = 512;

  explicit CheckpointStore(const StorageRoots& roots)
      : directory_(roots.user_root / "turn_checkpoints") {}

  // Captures the workspace as it is now. A checkpoint of the same moment is replaced.
  TurnCheckpointRecord create(const CheckpointMoment& moment,
                              const std::filesystem::path& workspace);

  // In the order of their moments.
  std::vector<TurnCheckpointRecord> list(const std::string& session_id) const;

  // Removes those of a turn and all later ones, and gives them.
  std::vector<TurnCheckpointRecord> truncate(const std::string& session_id,
                                             std::uint32_t turn_index);

  // The session is deleted. What can't be removed stays.
  void forget(const std::string& session_id);

  // Captures the workspace right before it goes back to the checkpoint `target`.
  TurnCheckpointRecord create_safety_snapshot(const TurnCheckpointRecord& target,
                                              const std::filesystem::path& workspace);

  // Where those of the session are listed, as a CheckpointIndex.
  std::filesystem::path index_path(const std::string& session_id) const;

 private:
  const std::filesystem::path directory_;
};

// Whether both name the same directory.
bool same_workspace_path(const std::string& a, const std::string& b);

}  // namespace brask
