// MobileEventHub: what has happened here, as phones see it: numbered events, of which the latest
// are kept for phones that were away, and the questions that a phone may answer.
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/async/broadcast.h"
#include "phones/method_records.h"
#include "phones/running_chats.h"

namespace brask {

enum class MobileEventKind { chat_delta, turn_state, approval_changed, cockpit_updated, heartbeat };
constexpr auto words(MobileEventKind) {
  return std::array{"mobile.chat.delta", "mobile.chat.turn_state", "mobile.approval.changed",
                    "mobile.cockpit.updated", "mobile.host.heartbeat"};
}

struct MobileEventsSyncResult {
  std::int64_t epoch = 0;
  std::uint64_t latest_seq = 0;
  bool truncated = false;  // there is more than these
  JsonArray events;

  static void fields(auto& f, auto& it) {
    f("epoch", it.epoch);
    f("latestSeq", it.latest_seq);
    f("truncated", it.truncated);
    f("events", it.events);
  }
};

// What an event is about. Phones that follow something else get no text of it.
struct MobileEventTopic {
  std::optional<std::string> session_id;
  std::optional<std::string> assistant_id;
};

// An event on its way to the phones.
struct SequencedMobileEvent {
  std::uint64_t seq = 0;
  MobileEventTopic topic;
  MobileEventKind kind = MobileEventKind::chat_delta;
  std::string notification;  // as a phone gets it, but for the encryption
};

// Who is told the answer of a phone.
struct ApprovalRoute {
  enum Kind { turn, external_agent, question } kind = turn;
  // What the agent of another program has offered.
  std::optional<std::string> allow_once_option_id = {};
  std::optional<std::string> allow_always_option_id = {};
  std::optional<std::string> reject_option_id = {};
  // What the user is to say, and the call that asks it.
  Json questions = {};
  std::string call_id = {};
};

struct LiveApprovalEntry {
  MobileApprovalItem item;
  ApprovalRoute route;
};

// For any number of tasks. Nothing here waits.
class MobileEventHub {
 public:
  using Receiver = Broadcast<SequencedMobileEvent>::Receiver;

  MobileEventHub();

  // Tells these numbers from earlier ones, and from those of another daemon: it is the moment when
  // this one got the phones. Before that they hear from the other one, so no event is numbered
  // here; the questions that wait are kept.
  std::int64_t epoch() const { return state_.lock()->epoch; }
  void begin_epoch();
  std::uint64_t latest_seq() const { return state_.lock()->latest_seq; }

  RunningChats& chats() { return chats_; }

  Receiver subscribe() const { return events_.subscribe(); }
  // These give the number; 0 as long as no event is numbered here.
  std::uint64_t publish(MobileEventKind kind, Json payload, MobileEventTopic topic = {});
  void publish_heartbeat(const std::string& host_id);

  // What came after that number. An epoch of 0 is unknown.
  MobileEventsSyncResult sync(const MobileEventsSyncParams& from) const;

  // Takes the place of one with the same id.
  std::uint64_t insert_live_approval(LiveApprovalEntry approval);
  // False when none of that id waits.
  bool mark_live_approval_resolved(const std::string& id, PhoneDecision decision,
                                   const std::optional<std::string>& note = {});
  // The call has its answer, or its turn has ended: then `call_id` is empty.
  void end_questions(const std::string& session, const std::string& call_id,
                     PhoneDecision decision);
  std::optional<LiveApprovalEntry> lookup_live_approval(const std::string& id) const;
  std::size_t live_approvals() const { return state_.lock()->live.size(); }
  // In no order of time.
  std::vector<MobileApprovalItem> pending_live_approvals() const;
  // The oldest first.
  std::vector<MobileApprovalItem> recent_resolved_approvals() const;

 private:
  struct KeptEvent {
    std::uint64_t seq;
    std::string envelope;
  };
  struct State {
    std::int64_t epoch = 0;  // none yet
    std::uint64_t latest_seq = 0;
    std::deque<KeptEvent> events;
    std::size_t size = 0;  // of their texts
    std::map<std::string, LiveApprovalEntry> live;
    std::deque<MobileApprovalItem> resolved;
  };
  std::uint64_t publish(State& state, MobileEventKind kind, Json payload, MobileEventTopic topic);
  std::uint64_t publish_change(State& state, std::string_view action,
                               const MobileApprovalItem& approval);

  const Broadcast<SequencedMobileEvent> events_;
  RunningChats chats_;
  Guarded<State> state_;
};

}  // namespace brask
