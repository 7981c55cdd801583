/*
 * Numbers events, sends them to the subscribers and keeps the latest ones so that a phone that was
 * away can catch up. It also holds the approvals that wait for an answer and a short list of
 * resolved ones, and each change to them is published as an event in turn. All of this lies in one
 * locked state: the public methods take the lock, and the private ones expect the caller to hold
 * it. No event is numbered until begin_epoch has run, though approvals can be stored before that.
 */
#include "phones/event_hub.h"

#include <algorithm>

#include "base/json/record_code.h"
#include "base/time/wall_clock.h"

template struct brask::RecordCode<brask::MobileEventEnvelope>;

namespace brask {

namespace {

constexpr std::size_t kMostUnread = 512;
constexpr std::size_t kMostEvents = 2048;
constexpr std::size_t kMostBytes = 4 * 1024 * 1024;
constexpr std::size_t kMostLive = 256;
constexpr std::size_t kMostResolved = 64;

}  // namespace

MobileEventHub::MobileEventHub() : events_(kMostUnread) {}

// Drops the kept events but not the latest number, so numbers go on rising across epochs. Waiting
// and resolved approvals stay too.
void MobileEventHub::begin_epoch() {
  const auto state = state_.lock();
  state->epoch = unix_seconds();
  state->events.clear();
  state->size = 0;
}

std::uint64_t MobileEventHub::publish(MobileEventKind kind, Json payload, MobileEventTopic topic) {
  const auto state = state_.lock();
  return publish(*state, kind, std::move(payload), std::move(topic));
}

// Phones get the events in the order of their numbers, so both are given out under one lock.
std::uint64_t MobileEventHub::publish(State& state, MobileEventKind kind, Json payload,
                                      MobileEventTopic topic) {
  // The counter stays untouched here, so the first numbered event gets 1 and 0 is free to mean
  // none.
  if (state.epoch == 0) return 0;
  const std::uint64_t seq = ++state.latest_seq;
  // Written once and used twice: inside the notification for subscribers and as the text kept for
  // sync.
  std::string envelope =
      write_record(MobileEventEnvelope{seq, state.epoch, kind, std::move(payload)});
  if (events_.has_receivers()) {
    events_.send({seq, std::move(topic), kind,
                  R"({"jsonrpc":"2.0","method":"mobile.event","params":)" + envelope + "}"});
  }
  state.size += envelope.size();
  state.events.push_back({seq, std::move(envelope)});
  // Drops the oldest until both limits hold: the 2049th event pushes out the first. The newest
  // always stays, so a single event of 5 MiB is kept until the next one arrives.
  while (state.events.size() > kMostEvents ||
         (state.size > kMostBytes && state.events.size() > 1)) {
    state.size -= state.events.front().envelope.size();
    state.events.pop_front();
  }
  return seq;
}

// The payload names the number that the heartbeat itself is about to get: after event 41 it says
// 42 and is number 42. This holds only because one lock covers both the reading and the
// publishing.
void MobileEventHub::publish_heartbeat(const std::string& host_id) {
  const auto state = state_.lock();
  publish(*state, MobileEventKind::heartbeat,
          {{"hostId", host_id},
           {"epoch", state->epoch},
           {"latestSeq", state->latest_seq + 1},
           {"ts", unix_seconds()}},
          {});
}

Json MobileEventHub::sync(const MobileEventsSyncParams& from) const {
  const std::size_t limit = std::clamp(from.limit.value_or(200), 1U, 1000U);
  const auto state = state_.lock();
  // Numbers from another epoch say nothing about the events kept here, so such a phone gets them
  // from the oldest on and is told that it missed some.
  const bool is_other_epoch = from.epoch != 0 && from.epoch != state->epoch;
  const std::uint64_t after = is_other_epoch ? 0 : from.after_seq;
  const auto& events = state->events;
  // A binary search, which works because events are appended in the order of their numbers.
  const auto first = std::ranges::upper_bound(events, after, {}, &KeptEvent::seq);
  // With 15 to 20 kept, a phone that has seen 10 lacks 11 to 14: 14 is more than 10, a gap. One
  // that has seen 14 lacks nothing. An `after` of 0 is not counted as a gap.
  const bool is_gap = after != 0 && !events.empty() && events.front().seq - 1 > after;
  const auto count = std::min<std::size_t>(limit, static_cast<std::size_t>(events.end() - first));
  const auto last = first + static_cast<std::ptrdiff_t>(count);
  JsonArray given;
  for (const KeptEvent& event : std::ranges::subrange(first, last)) {
    given.push_back(parse_json(event.envelope));
  }
  // When the limit cuts the answer, "truncated" is set too. With 1 to 500 kept, `after` 100 and a
  // limit of 200, the phone gets 101 to 300 and can go on from 300.
  Json answer = {{"epoch", state->epoch},
                 {"latestSeq", state->latest_seq},
                 {"truncated", is_other_epoch || is_gap || last != events.end()}};
  answer.set("events", std::move(given));
  return answer;
}

// The count is taken after the change, so callers must update `live` first: a new approval is
// included in it, a resolved one no longer.
std::uint64_t MobileEventHub::publish_change(State& state, std::string_view action,
                                             const MobileApprovalItem& approval) {
  return publish(
      state, MobileEventKind::approval_changed,
      {{"action", action}, {"approval", to_json(approval)}, {"pendingCount", state.live.size()}},
      {approval.session_id, approval.assistant_id});
}

std::uint64_t MobileEventHub::insert_live_approval(LiveApprovalEntry approval) {
  const auto state = state_.lock();
  auto& live = state->live;
  // When full, the one created longest ago makes room. Replacing an entry of the same id needs no
  // room. Entries are added one at a time under the lock, so comparing for equality is enough.
  if (live.size() == kMostLive && !live.contains(approval.item.approval_id)) {
    live.erase(std::ranges::min_element(
        live, {}, [](const auto& entry) { return entry.second.item.created_at; }));
  }
  // Copied first, because the approval that holds it is moved away in the call below.
  const std::string id = approval.item.approval_id;
  return publish_change(*state, "created",
                        live.insert_or_assign(id, std::move(approval)).first->second.item);
}

bool MobileEventHub::mark_live_approval_resolved(const std::string& id, PhoneDecision decision,
                                                 const std::optional<std::string>& note) {
  const auto state = state_.lock();
  // Taking the entry out under the lock lets only the first answer count; a second finds nothing
  // and gets false. The route goes with it, so whoever needs that must look it up before.
  auto entry = state->live.extract(id);
  if (!entry) return false;
  MobileApprovalItem item = std::move(entry.mapped().item);
  // Every decision other than deny counts as approved.
  item.status = decision == PhoneDecision::deny ? "rejected" : "approved";
  item.decision = decision;
  item.note = note;
  item.resolved_at = unix_seconds();
  if (state->resolved.size() == kMostResolved) state->resolved.pop_front();
  state->resolved.push_back(std::move(item));
  publish_change(*state, "resolved", state->resolved.back());
  return true;
}

void MobileEventHub::end_questions(const std::string& session, const std::string& call_id,
                                   PhoneDecision decision) {
  // The ids are collected first, because mark_live_approval_resolved takes the lock itself and
  // removes from the map walked here. If a phone answers one in between, that answer stands and
  // the call below does nothing for it.
  std::vector<std::string> ended;
  {
    const auto state = state_.lock();
    for (const auto& [id, entry] : state->live) {
      const ApprovalRoute& route = entry.route;
      if (route.kind == ApprovalRoute::question && entry.item.session_id == session &&
          (call_id.empty() || route.call_id == call_id)) {
        ended.push_back(id);
      }
    }
  }
  for (const std::string& id : ended) mark_live_approval_resolved(id, decision);
}

std::optional<LiveApprovalEntry> MobileEventHub::lookup_live_approval(const std::string& id) const {
  const auto state = state_.lock();
  const auto found = state->live.find(id);
  return found == state->live.end() ? std::nullopt : std::optional(found->second);
}

std::vector<MobileApprovalItem> MobileEventHub::pending_live_approvals() const {
  std::vector<MobileApprovalItem> pending;
  const auto state = state_.lock();
  for (const auto& [id, entry] : state->live) pending.push_back(entry.item);
  return pending;
}

std::vector<MobileApprovalItem> MobileEventHub::recent_resolved_approvals() const {
  const auto state = state_.lock();
  return {state->resolved.begin(), state->resolved.end()};
}

}  // namespace brask
