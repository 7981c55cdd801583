// DaemonEventBridge: tells the desktop application what an agent session does.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "chat/events/session_projection.h"
#include "sessions/events/session_event_journal.h"
#include "sessions/usage/token_usage.h"

namespace brask {

// A record for the ledger. The session, if there is one, is still to be filled in.
StoredTokenUsageRecord usage_record(ModelCallUsage usage);

// For one session and any thread. Events reach the application, and the journal, in the
// order in which the session emits them.
class DaemonEventBridge : public EventSinkPort {
 public:
  // `usage` has to outlive it. `is_busy` says whether another process has a turn there.
  DaemonEventBridge(
      std::string session_id, EventBus events, std::shared_ptr<SessionEventJournal> journal,
      TokenUsage& usage, std::function<bool()> is_busy = [] { return false; })
      : session_id_(session_id),
        events_(std::move(events)),
        journal_(std::move(journal)),
        usage_(usage),
        projection_(SessionProjection(std::move(session_id), std::move(is_busy))) {}

  void emit(KernelEvent event) override;
  void record_model_usage(ModelCallUsage usage) override;

  // Belongs to the turn of that id, which is about to start.
  void expect(std::string turn_id, TurnMetadata metadata);

  // What is known of a turn that begins.
  TurnMetadata metadata_of(const kernel::TurnStarted& turn) const {
    return projection_.lock()->metadata_of(turn);
  }

  // The turn was cancelled before it began.
  void turn_dropped(const std::string& turn_id);

  // The ids of the turn that runs and of its round; empty when none does.
  std::string active_turn() const { return projection_.lock()->active_turn(); }
  std::string active_round() const { return projection_.lock()->active_round(); }
  // Of how many turns the application has heard the end.
  std::uint64_t turns_ended() const { return projection_.lock()->turns_ended(); }

 private:
  void publish(std::vector<HostEvent> events);

  const std::string session_id_;
  const EventBus events_;
  const std::shared_ptr<SessionEventJournal> journal_;
  TokenUsage& usage_;
  FairMutex order_;
  Guarded<SessionProjection> projection_;
};

}  // namespace brask
