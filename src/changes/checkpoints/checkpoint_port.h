// DaemonCheckpointPort: keeps a checkpoint of a session's workspace before and after each of its
// turns.
#pragma once

#include <filesystem>
#include <string>

#include "agent/tool.h"
#include "base/async/deadline.h"
#include "base/async/fair_guarded.h"
#include "base/async/guarded.h"
#include "base/async/task.h"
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
  // Keeps the workspace as it is before or after a tool of the running turn, unless that is never
  // done in time. The second goes on beside the model's next words, and serves as the first of the
  // next tool, which waits for it, if nothing has changed since. A command may also change other
  // working trees that lie there, such as those of workers: these are kept before it, unless that
  // takes long. False when nothing is kept.
  bool capture_beside_tool(const TurnOfTool& tool, bool has_ended);
  // Until when all files were kept around turns; 0 where none are, as without git.
  std::uint64_t kept_until() const { return *kept_until_.lock(); }
  std::shared_ptr<void> announce(const std::string& session_id) override;

 private:
  std::string workspace_of(const std::string& root) const;
  CheckpointMoment moment_of(const TurnOfTool& tool) const;
  bool keep_in_turn(const TurnOfTool& tool);
  void keep_other_trees(const TurnOfTool& tool);

  CheckpointStore& checkpoints_;
  const WorkspaceStore& workspaces_;
  const std::string workspace_id_;
  const std::filesystem::path root_;
  // The turn whose checkpoint was made last. A helper may still ask for it while the next one
  // begins.
  Guarded<std::string> begun_;
  Guarded<std::uint64_t> kept_until_{0};
  bool takes_too_long_ = false;
  // These are only for who has `after_tool_`, and for that task.
  Deadline next_beside_tool_ = {};
  Deadline next_of_other_trees_ = {};
  FairGuarded<Task<>> after_tool_;
};

}  // namespace brask
