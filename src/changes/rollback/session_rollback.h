// SessionRollback: takes a chat back to the moment before one of its turns, with what its agents
// have done to the workspace since. Unlike a rewind it leaves alone what anybody else has changed.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "changes/rewind/session_rewind.h"

namespace brask {

struct RollbackRequest {
  std::string session_id;
  std::string target_turn_id;  // the first turn that goes
  // What the caller believes. It's refused when that isn't so any more.
  std::optional<std::uint32_t> expected_storage_turn_index;
  std::optional<std::string> expected_catalog_revision;

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required, alias("session_id"));
    f("targetTurnId", it.target_turn_id, required, alias("target_turn_id"));
    f("expectedStorageTurnIndex", it.expected_storage_turn_index,
      alias("expected_storage_turn_index"), alias("turnIndex"), alias("turn_index"),
      alias("storageIndex"));
    f("expectedCatalogRevision", it.expected_catalog_revision, alias("expected_catalog_revision"),
      alias("revision"));
  }
};

class SessionRollback {
 public:
  // All have to outlive it.
  SessionRollback(SessionStore& sessions, SessionTurns& turns, ReviewStore& reviews,
                  CheckpointStore& checkpoints, SessionHold& hold, const RollbackJournals& journals)
      : sessions_(sessions),
        rewind_(checkpoints, reviews, sessions.workspaces(), sessions, turns, hold, journals) {}

  // The scope says where the session works, as far as the caller knows. Gives what the application
  // hears of it. Throws Failure when nothing has changed.
  Json roll_back(const RollbackRequest& request, SessionScope scope, const EventBus& events);

 private:
  SessionStore& sessions_;
  SessionRewind rewind_;
};

void add_rollback_command(Router& router, SessionRollback& rollback);

}  // namespace brask
