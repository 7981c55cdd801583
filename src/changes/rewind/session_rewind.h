// SessionRewind: takes a chat back to the moment before one of its turns, and the files of its
// workspace as well, if the user likes.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/async/fair_mutex.h"
#include "base/rpc/router.h"
#include "changes/checkpoints/checkpoint_store.h"
#include "changes/review/review_store.h"
#include "changes/rewind/history_cut.h"
#include "changes/rewind/restore_plan.h"
#include "changes/rewind/rewind_target.h"
#include "changes/rewind/session_hold.h"
#include "changes/undo/rollback_journal.h"
#include "sessions/store/session_store.h"
#include "sessions/store/session_turns.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

enum class RewindWorkspaceScope { conversation, conversation_and_workspace };
constexpr auto words(RewindWorkspaceScope) {
  return std::array{"conversation", "conversationAndWorkspace"};
}

struct RewindSessionToTurnRequest {
  std::string session_id;
  std::optional<std::string> workspace_id;
  std::optional<std::string> workspace_path;
  // The first turn that goes, or the `undoSnapshotId` of what was taken back: then the files are
  // again as they were right before, and the conversation stays.
  std::string target_turn_id;
  RewindWorkspaceScope workspace_scope{};
  // What the caller believes. It's refused when that isn't so any more.
  std::optional<std::uint32_t> expected_storage_turn_index;
  std::optional<std::string> expected_catalog_revision;
  // All that the turns have done to files goes back, or nothing happens. Else what stays is named.
  bool is_strict = false;

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required);
    f("workspaceId", it.workspace_id);
    f("workspacePath", it.workspace_path);
    f("targetTurnId", it.target_turn_id, required);
    f("workspaceScope", it.workspace_scope, required);
    f("expectedStorageTurnIndex", it.expected_storage_turn_index);
    f("expectedCatalogRevision", it.expected_catalog_revision);
  }
};

// How a chat has gone back.
struct GoneBack {
  RewindTarget target = {};
  std::vector<std::string> replaced = {}, removed = {};
  // Files of these that the user may have written as well: commands have, or he meanwhile.
  std::vector<std::string> doubtful = {};
  Reasons left = {};  // files that may have changed, and stay
  std::optional<std::string> undo = {};
  std::optional<std::string> head_then = {};  // the commit, if the branch stands on another now
  std::optional<RecoveryRequired> stuck = {};

  std::vector<std::string> files() const;  // that have gone back
  // What all answers say when it's completed. The doubtful files are "perhapsYours".
  Json told(const std::string& session_id) const;
};

class SessionRewind {
 public:
  // All have to outlive it.
  SessionRewind(CheckpointStore& checkpoints, ReviewStore& reviews,
                const WorkspaceStore& workspaces, SessionStore& sessions, SessionTurns& turns,
                SessionHold& hold, const RollbackJournals& journals)
      : checkpoints_(checkpoints),
        reviews_(reviews),
        workspaces_(workspaces),
        sessions_(sessions),
        turns_(turns),
        hold_(hold),
        journals_(journals) {}

  // What the application hears of it. Throws Failure when nothing has changed.
  Json rewind(const RewindSessionToTurnRequest& request, const EventBus& events);
  // The same for whoever tells it in his own way.
  GoneBack go_back(const RewindSessionToTurnRequest& request, const EventBus& events);

 private:
  struct Way;
  struct Files;

  Json undo(const RewindSessionToTurnRequest& request, const EventBus& events);
  SessionScope find_scope(const RewindSessionToTurnRequest& request,
                          const TurnCheckpointRecord* checkpoint);
  Files plan_files(Way& way);
  std::set<std::filesystem::path> carry_out(RollbackPlan plan, Files files, bool is_strict,
                                            GoneBack& done);

  CheckpointStore& checkpoints_;
  ReviewStore& reviews_;
  const WorkspaceStore& workspaces_;
  SessionStore& sessions_;
  SessionTurns& turns_;
  SessionHold& hold_;
  const RollbackJournals& journals_;
  FairMutex one_at_a_time_;
};

void add_rewind_command(Router& router, SessionRewind& rewind);

}  // namespace brask
