// DaemonCheckpointPort: keeps a checkpoint of a session's workspace before and after each of its
// turns.
#pragma once

#include <filesystem>
#include <string>

#include "agent/tool.h"
#include "changes/checkpoints/checkpoint_store.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

// A checkpoint that can't be made is no reason to stop a turn: it is missing then, and the log says
// why.
class DaemonCheckpointPort : public CheckpointPort {
 public:
  // `root` is where the agent works; the id may be empty. Both stores have to outlive the port.
  DaemonCheckpointPort(CheckpointStore& checkpoints, const WorkspaceStore& workspaces,
                       std::string workspace_id, std::filesystem::path root);

  std::optional<std::string> capture_boundary(const std::string& session_id,
                                              const std::string& turn_id, std::uint64_t turn,
                                              Boundary boundary) override;

 private:
  CheckpointStore& checkpoints_;
  const WorkspaceStore& workspaces_;
  const std::string workspace_id_;
  const std::filesystem::path root_;
  std::string begun_;  // the turn whose checkpoint was made last
  bool takes_too_long_ = false;
};

}  // namespace brask
