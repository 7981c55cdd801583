// SessionRollback: takes a chat back to the moment before one of its turns, with what its agents
// have done to the workspace since. Unlike a rewind it leaves alone what anybody else has changed.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/rpc/router.h"
#include "changes/checkpoints/checkpoint_store.h"
#include "changes/review/review_store.h"
#include "changes/rewind/rollback_journal.h"
#include "changes/rewind/session_hold.h"
#include "sessions/store/session_store.h"
#include "sessions/store/session_turns.h"

namespace brask {

struct RollbackRequest {
  std::string session_id;
  std::string target_turn_id;  // the first turn that goes
  // What the caller believes. It's refused when that isn't so any more.
  std::optional<std::uint64_t> expected_storage_turn_index;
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
        turns_(turns),
        reviews_(reviews),
        checkpoints_(checkpoints),
        hold_(hold),
        journals_(journals) {}

  // The scope says where the session works, as far as the caller knows. Gives what the application
  // hears of it. Throws Failure when nothing has changed.
  Json roll_back(const RollbackRequest& request, SessionScope scope, const EventBus& events);

 private:
  struct Retired;
  struct Files;
  // Adds to the plan where the work was done, and where the engine's history goes on.
  Retired find_retired(const RollbackRequest& request, SessionScope scope, RollbackPlan& plan);
  Files plan_files(const Retired& retired, const std::shared_ptr<const ReviewStore::Hold>& records);
  void tidy_up(const std::string& session_id, const Retired& retired);
  static Json answer(const RollbackRequest& request, const Retired& retired, const Files& files,
                     const std::vector<std::string>& restored);

  SessionStore& sessions_;
  SessionTurns& turns_;
  ReviewStore& reviews_;
  CheckpointStore& checkpoints_;
  SessionHold& hold_;
  const RollbackJournals& journals_;
};

void add_rollback_command(Router& router, SessionRollback& rollback);

}  // namespace brask
