// CheckpointStore: the checkpoints of every session, at the boundaries of its turns.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

#include "base/async/fair_mutex.h"
#include "base/async/task.h"
#include "base/async/watched.h"
#include "changes/checkpoints/capture.h"
#include "changes/checkpoints/checkpoint_records.h"
#include "settings/project_move.h"
#include "settings/storage_roots.h"

namespace brask {

// For any number of tasks and processes. Every call may throw Failure.
class CheckpointStore {
 public:
  // The oldest go when a session has more.
  static constexpr std::size_t kMostCheckpoints = 512;

  explicit CheckpointStore(const StorageRoots& roots)
      : directory_(roots.user_root / "turn_checkpoints"),
        repositories_(roots.user_root / "checkpoint_repositories") {}

  // Files that are kept though git ignores them, by their paths from the workspace. Set before the
  // daemon starts.
  std::function<std::vector<std::string>(const std::filesystem::path& workspace)> also_keeps =
      [](const auto&) { return std::vector<std::string>(); };

  // Captures the workspace as it is now. A checkpoint of the same moment is replaced.
  TurnCheckpointRecord create(const CheckpointMoment& moment,
                              const std::filesystem::path& workspace);

  // Captures the workspace in the middle of a turn, right before or after a tool that may change
  // files, if anything has changed since the last one. These are no checkpoints that a chat could
  // go back to: they tell what others have done in the turn. `is_other` stands for a working tree
  // in which the session isn't at work, such as a worker's.
  void capture_in_turn(const CheckpointMoment& moment, const std::filesystem::path& workspace,
                       bool is_other = false);
  // Of each working tree by their times; one that held for a while is there twice.
  std::vector<TurnCheckpointRecord> list_in_turns(const std::string& session_id) const;
  // Lets git forget the files of checkpoints that are in no list any more.
  void release(std::vector<CheckpointSnapshot> snapshots) const;

  // Another checkpoint is on its way: list() waits until the result is dropped.
  using Coming = KeyedMutex<std::string>::Held;
  [[nodiscard]] Coming announce(const std::string& session_id) { return coming_.lock(session_id); }

  // The checkpoints of a session, in the order of their moments.
  std::vector<TurnCheckpointRecord> list(const std::string& session_id) const;

  // What the workspace was like right before or after a turn, with its files. Nothing when nobody
  // knows.
  std::optional<CheckpointSnapshot> at_turn(const std::string& session_id,
                                            const std::string& turn_id,
                                            TurnCheckpointBoundary boundary) const;

  // Removes the checkpoints of a turn and of all later ones, and gives them.
  std::vector<TurnCheckpointRecord> truncate(const std::string& session_id,
                                             std::uint32_t turn_index);

  // Brings the checkpoints of a project up to date whose folder was renamed.
  void follow(const ProjectMove& move);

  // These sessions are deleted. What can't be removed stays. Git is asked for all of them at once.
  void forget(const std::vector<std::string>& session_ids);

  // Captures the workspace right before it goes back to the checkpoint `target`.
  TurnCheckpointRecord create_safety_snapshot(const TurnCheckpointRecord& target,
                                              const std::filesystem::path& workspace);

  // Has what the files of removed checkpoints held removed as well, until stop_upkeep(): a
  // minute after their session is deleted, else in the course of some days. Forgets what a session
  // has got while another daemon deleted it. Whoever needs to know what is left comes `then`.
  void start_upkeep(std::function<bool(const std::string& session_id)> is_deleted,
                    std::function<void()> then);
  void stop_upkeep() { upkeep_ = {}; }

  // The file that lists the checkpoints of a session, as a CheckpointIndex.
  std::filesystem::path index_path(const std::string& session_id) const;

 private:
  // The data directory may have moved since a checkpoint was made, and our repositories with it.
  std::string found_now(const std::string& repository) const;
  CheckpointIndex settled(CheckpointIndex index) const;
  CheckpointIndex read_index(const std::string& session_id) const;
  std::optional<TurnCheckpointRecord> read_in_turn(const std::filesystem::path& file) const;

  const std::filesystem::path directory_;
  const std::filesystem::path repositories_;
  mutable KeyedMutex<std::string> coming_;
  Watched<bool> has_forgotten_{false};
  Task<> upkeep_;
};

// Whether both name the same directory.
bool same_workspace_path(const std::string& a, const std::string& b);

}  // namespace brask
