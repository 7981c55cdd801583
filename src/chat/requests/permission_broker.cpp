/*
 * Holds a tool call until the user answers, and keeps the modes and grants that he has given to
 * sessions. ask() stores a waiter, announces it and sleeps on its decision; settle() and
 * cancel_session() take the waiter out of the map and set that decision. Taking it out decides who
 * ends a request, so it ends once even when an answer and a cancellation meet. All data is behind
 * `state_`, while `telling_` keeps the events in the order of what happened. Code that needs both
 * takes `telling_` first.
 */
#include "chat/requests/permission_broker.h"

#include <algorithm>

#include "agent/working_time.h"
#include "base/async/wait.h"
#include "base/crypto/random.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/made_visible.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"

namespace brask {

template struct RecordCode<SessionPermissionGrant>;

namespace {

template <class Value>
struct Word {
  std::string_view word;
  Value value;
};

// The words of a table have to be in lower case, as only the wanted one is converted: "
// Full-Access " finds "full-access". An unknown word gives nothing, and the caller decides what
// that means.
template <class Value, std::size_t Size>
std::optional<Value> find_word(const Word<Value> (&words)[Size], std::string_view word) {
  const std::string wanted = to_lower(trim(word));
  const auto* found = std::ranges::find(words, wanted, &Word<Value>::word);
  return found == std::end(words) ? std::nullopt : std::optional(found->value);
}

// Whoever is asked sees all that he allows. What runs stays as it is.
void show_all_of(DaemonPermissionBroker::Pending& request) {
  // This changes the request's own texts, so ask() calls it before anyone else can see the
  // request. `patterns` and `meant` are left alone, because grant_shown() stores them as grants.
  const auto show = [](std::string& text) { text = made_visible(text); };
  const auto show_member = [&](std::string_view, std::string& text) { show(text); };
  show(request.description);
  std::ranges::for_each(request.resources, show);
  for (PermissionIntent& intent : request.intents) {
    // The cast gives std::visit the variant from which PermissionIntent is derived. `fields` then
    // hands over the texts of whichever intent it holds.
    std::visit([&](auto& it) { it.fields(show_member, it); },
               static_cast<PermissionIntent::variant&>(intent));
  }
}

// Called for a new request and again by replay(), so a listener can hear of one request twice and
// has to know it by its requestId.
void announce(const DaemonPermissionBroker::Pending& request, const EventBus& events) {
  const Json resources = JsonArray(request.resources.begin(), request.resources.end());
  const Json payload = {{"sessionId", request.session_id},
                        {"callId", request.call_id},
                        {"requestId", request.request_id},
                        {"toolName", request.tool_name},
                        {"description", request.description},
                        {"intents", to_json(request.intents)},
                        {"resources", resources}};
  events.emit("brask://kernel-permission-requested", payload);
  events.emit("brask-kernel://permission-request", payload);
  events.emit("agentic://tool-confirmation-required", {{"sessionId", request.session_id},
                                                       {"requestId", request.request_id},
                                                       {"callId", request.call_id},
                                                       {"toolCallId", request.tool_call_id},
                                                       {"toolName", request.tool_name},
                                                       {"description", request.description},
                                                       {"resources", resources}});
  events.emit("permission://event", {{"event", "asked"}, {"request", request.to_flowchat_value()}});
}

void announce_end(const std::string& request_id, const std::string& reason,
                  const EventBus& events) {
  events.emit("permission://event",
              {{"event", "cancelled"}, {"requestId", request_id}, {"reason", reason}});
}

}  // namespace

std::optional<DaemonPermissionMode> parse_permission_mode(std::string_view word) {
  using enum DaemonPermissionMode;
  // Similar words differ in what they allow: "auto_approve" and "smart" are auto_approve, but
  // "auto" and "auto_allow" are full_access.
  static constexpr Word<DaemonPermissionMode> kWords[] = {{"ask", ask},
                                                          {"always_ask", ask},
                                                          {"always-ask", ask},
                                                          {"auto_approve", auto_approve},
                                                          {"auto-approve", auto_approve},
                                                          {"smart", auto_approve},
                                                          {"full_access", full_access},
                                                          {"full-access", full_access},
                                                          {"auto", full_access},
                                                          {"allow", full_access},
                                                          {"auto_allow", full_access},
                                                          {"auto-allow", full_access},
                                                          {"read_only", read_only},
                                                          {"read-only", read_only},
                                                          {"readonly", read_only}};
  return find_word(kWords, word);
}

std::optional<PermissionReply> parse_permission_reply(std::string_view word) {
  using enum PermissionReply;
  // Only "always" leaves grants behind. "allow", "approve" and "true" let just this one call
  // through.
  static constexpr Word<PermissionReply> kWords[] = {
      {"once", once},    {"true", once},     {"allow", once},
      {"approve", once}, {"always", always}, {"reject", reject},
      {"false", reject}, {"deny", reject},   {"denied", reject}};
  return find_word(kWords, word);
}

Json DaemonPermissionBroker::Pending::to_flowchat_value() const {
  return {{"requestId", request_id},
          {"callId", call_id},
          {"roundId", round_id},
          {"order", order},
          {"toolCallId", tool_call_id},
          {"projectId", project_id},
          {"sessionId", session_id},
          {"agentId", "brask-kernel"},
          {"action", tool_name},
          {"toolName", tool_name},
          {"description", description},
          {"resources", JsonArray(resources.begin(), resources.end())},
          {"saveResources", JsonArray()},
          {"source", {{"kind", "tool_call"}, {"identity", "brask_kernel"}}},
          {"displayMetadata", {{"description", description}, {"toolName", tool_name}}},
          {"createdAtMs", created_at_ms}};
}

std::optional<DaemonPermissionMode> DaemonPermissionBroker::session_mode(
    const std::string& session) const {
  const auto state = state_.lock();
  const auto found = state->session_modes.find(session);
  return found == state->session_modes.end() ? std::nullopt : std::optional(found->second);
}

// No mode removes the entry, so that effective_mode() falls through to what stands below it.
// Storing some default instead would hide a given mode and the policy.
void DaemonPermissionBroker::set_session_mode(const std::string& session,
                                              std::optional<DaemonPermissionMode> mode) {
  const auto state = state_.lock();
  if (mode) {
    state->session_modes[session] = *mode;
  } else {
    state->session_modes.erase(session);
  }
}

std::optional<DaemonPermissionMode> DaemonPermissionBroker::turn_mode(
    const std::string& session, const std::string& turn) const {
  const auto state = state_.lock();
  const auto found = state->turn_modes.find({session, turn});
  return found == state->turn_modes.end() ? std::nullopt : std::optional(found->second);
}

void DaemonPermissionBroker::set_turn_mode(const std::string& session, const std::string& turn,
                                           std::optional<DaemonPermissionMode> mode) {
  const auto state = state_.lock();
  if (mode) {
    state->turn_modes[{session, turn}] = *mode;
  } else {
    state->turn_modes.erase({session, turn});
  }
}

// Only modes set by set_turn_mode() go. Given ones stay until end_turn(), so a turn that was given
// read_only remains so.
void DaemonPermissionBroker::clear_turn_modes(const std::string& session) {
  std::erase_if(state_.lock()->turn_modes,
                [&](const auto& mode) { return mode.first.first == session; });
}

// A given mode is kept apart from the chosen ones because it ranks differently: below the choices
// for turn and session, except for read_only, which stands above them.
void DaemonPermissionBroker::give_turn_mode(const std::string& session, const std::string& turn,
                                            DaemonPermissionMode mode) {
  state_.lock()->given_modes[{session, turn}] = mode;
}

void DaemonPermissionBroker::leave_alone(const std::string& session, const std::string& turn) {
  state_.lock()->alone.emplace(session, turn);
}

bool DaemonPermissionBroker::is_alone(const std::string& session, const std::string& turn) const {
  return state_.lock()->alone.contains({session, turn});
}

// Forgets all that is kept under the turn's key, or the entries would pile up with every turn. The
// session's mode and its grants outlive the turn.
void DaemonPermissionBroker::end_turn(const std::string& session, const std::string& turn) {
  const auto state = state_.lock();
  state->alone.erase({session, turn});
  state->turn_modes.erase({session, turn});
  state->given_modes.erase({session, turn});
}

// The first that is there wins: a given read_only, the choice for the turn, the choice for the
// session, any other given mode, the policy. With full_access given and ask chosen for the session
// the result is ask; with read_only given, full_access chosen for the turn changes nothing.
DaemonPermissionMode DaemonPermissionBroker::effective_mode(const std::string& session,
                                                            const std::string& turn,
                                                            BashPermissionPolicy policy) const {
  const auto of_policy = [&] {
    // The names are shifted between the two types: the policy auto_approve means the mode
    // full_access, and the policy smart means the mode auto_approve.
    switch (policy) {
      case BashPermissionPolicy::smart:
        return DaemonPermissionMode::auto_approve;
      case BashPermissionPolicy::always_ask:
        return DaemonPermissionMode::ask;
      case BashPermissionPolicy::auto_approve:
        return DaemonPermissionMode::full_access;
    }
    // Reached only by a value that is none of the above; then the user is asked.
    return DaemonPermissionMode::ask;
  };
  // One lock for all the lookups, so that they show the same moment.
  const auto state = state_.lock();
  const auto find = [](const auto& modes, const auto& key) {
    const auto found = modes.find(key);
    return found == modes.end() ? std::nullopt : std::optional(found->second);
  };
  const auto given = find(state->given_modes, TurnKey(session, turn));
  if (given == DaemonPermissionMode::read_only) return *given;
  if (const auto chosen = find(state->turn_modes, TurnKey(session, turn))) return *chosen;
  if (const auto chosen = find(state->session_modes, session)) return *chosen;
  return given ? *given : of_policy();
}

SessionPermissionGrant DaemonPermissionBroker::grant(const std::string& session,
                                                     std::string_view tool,
                                                     std::string_view pattern, bool allow,
                                                     std::optional<PermissionIntent> shown) {
  std::string id = new_uuid();
  std::erase(id, '-');
  SessionPermissionGrant grant{.id = "grant_" + id,
                               .session_id = session,
                               .tool_name = std::string(trim(tool)),
                               .allow = allow,
                               .granted_at_ms = static_cast<std::uint64_t>(unix_milliseconds()),
                               .shown = std::move(shown)};
  // A blank pattern leaves the member unset instead of storing an empty text, which revoke() would
  // compare as a pattern.
  if (!is_blank(pattern)) grant.resource_pattern = trim(pattern);
  // The lock ends with this statement, before the revision goes up. Whoever wakes up by the new
  // revision finds the grant and need not wait for the lock. An equal grant is not looked for, so
  // the same one can be stored twice under two ids.
  state_.lock()->grants[session].push_back(grant);
  changed();
  return grant;
}

std::size_t DaemonPermissionBroker::revoke(const std::string& session, std::string_view id,
                                           std::string_view tool, std::string_view pattern) {
  id = trim(id);
  tool = trim(tool);
  pattern = trim(pattern);
  const auto goes = [&](const SessionPermissionGrant& grant) {
    if (!id.empty()) return grant.id == id;
    if (tool.empty()) return true;
    return equal_ignoring_case(grant.tool_name, tool) &&
           (pattern.empty() || grant.resource_pattern == pattern);
  };
  const std::size_t revoked = std::erase_if(state_.lock()->grants[session], goes);
  if (revoked > 0) changed();
  return revoked;
}

std::vector<SessionPermissionGrant> DaemonPermissionBroker::grants(
    const std::string& session) const {
  const auto state = state_.lock();
  const auto found = state->grants.find(session);
  return found == state->grants.end() ? std::vector<SessionPermissionGrant>() : found->second;
}

// Blocks until somebody decides. The waiter is shared with the map, so that settle() can still
// read the request after this call has returned.
ApprovalDecision DaemonPermissionBroker::ask(Pending request, const EventBus& events) {
  const auto waiter = std::make_shared<Waiter>(std::move(request), events);
  Pending& mine = waiter->request;
  mine.created_at_ms = static_cast<std::uint64_t>(unix_milliseconds());
  // All texts are final before the waiter enters the map, since from then on other tasks copy the
  // request.
  show_all_of(mine);
  const QuestionName name = names_.give(mine.session_id, mine.call_id);
  mine.request_id = name.id;
  mine.tool_call_id = name.call;
  {
    // Held over both storing and announcing: settle() needs it too, so no "replied" can go out
    // before its "asked".
    const auto in_order = tell_in_order();
    {
      const auto state = state_.lock();
      // The map is sorted by request id, which says nothing about age; pending() sorts by this
      // number.
      mine.order = state->order++;
      state->waiters.emplace(mine.request_id, waiter);
    }
    // `state_` is free again here, so those who hear of the change or the event can call pending()
    // at once.
    changed();
    announce(mine, events);
  }
  const auto answered = [](const auto& decision) { return decision.has_value(); };
  try {
    const WaitingForUser waiting;
    return *wait_for(waiter->decision.until(answered));
  } catch (const Cancelled&) {
    const auto in_order = tell_in_order();
    // Nothing to take means that an answer or cancel_session() came first and has already told the
    // end. The cancellation goes on in either case, and a decision made meanwhile is dropped.
    if (take(mine.request_id)) {
      announce_end(mine.request_id, "Permission request ended", events);
    }
    throw;
  }
}

// Works on a copy of what is pending, so the request found may be gone by the time the caller uses
// its id. settle() then returns false.
std::optional<std::string> DaemonPermissionBroker::find(const AnsweredQuestion& answered) const {
  std::vector<OpenQuestion> open;
  for (const Pending& it : pending()) {
    open.push_back({{it.request_id, it.tool_call_id}, {it.session_id}});
  }
  return find_question(open, answered);
}

bool DaemonPermissionBroker::may_be_asked(const AnsweredQuestion& request) const try {
  return find(request).has_value();
} catch (const Failure&) {
  return true;  // whoever answers is told so
}

// Whoever gets the waiter has to set its decision, or, as ask() itself does, stop waiting for it.
// For the same id everybody else gets null and must announce nothing.
std::shared_ptr<DaemonPermissionBroker::Waiter> DaemonPermissionBroker::take(
    const std::string& request_id) {
  // Extracting finds and removes under one lock; with a lookup and an erase apart, two callers
  // could both get the waiter.
  const auto taken = state_.lock()->waiters.extract(request_id);
  if (taken.empty()) return nullptr;
  changed();
  return taken.mapped();
}

bool DaemonPermissionBroker::resolve(const AnsweredQuestion& answered, PermissionReply reply,
                                     std::string_view reason) {
  const auto id = find(answered);
  return id && settle(*id, reply, reason);
}

// Returns false when the request has already ended, with no event and no grant.
bool DaemonPermissionBroker::settle(const std::string& request_id, PermissionReply reply,
                                    std::string_view reason) {
  const auto in_order = tell_in_order();
  const auto waiter = take(request_id);
  if (!waiter) return false;
  const Pending& request = waiter->request;
  // Before the decision: the agent may go on at once, and its next call should already find the
  // grants.
  if (reply == PermissionReply::always) grant_shown(request);
  const auto denied = [&] {
    return ApprovalDecision::deny(reason.empty() ? "denied by user" : std::string(reason));
  };
  // This wakes ask(). An empty reason becomes "denied by user", so that a refusal has a text to
  // show.
  waiter->decision.set(reply == PermissionReply::reject ? denied() : ApprovalDecision::approve());
  waiter->events.emit("permission://event", {{"event", "replied"},
                                             {"requestId", request.request_id},
                                             {"reply", {{"reply", to_word(reply)}}},
                                             {"source", "brask_kernel"}});
  return true;
}

// What the user has seen, and nothing else of that tool.
void DaemonPermissionBroker::grant_shown(const Pending& request) {
  // A request without patterns is granted for the whole tool, as there is nothing narrower to
  // store.
  if (request.patterns.empty()) grant(request.session_id, request.tool_name);
  for (std::size_t i = 0; i < request.patterns.size(); ++i) {
    // Each pattern becomes a grant of its own, which can be revoked alone. `meant` runs parallel
    // to `patterns` and needs an entry for each.
    grant(request.session_id, request.tool_name, request.patterns[i], true, request.meant[i]);
  }
}

// Answers the named request and then those that go with it: the rest of its round and, for
// "always", requests of the session with the same tool and patterns. Returns the ids that this
// call has settled, the named one first.
std::vector<std::string> DaemonPermissionBroker::resolve_batch(const AnsweredQuestion& request,
                                                               PermissionReply reply,
                                                               std::string_view reason) {
  const auto id = find(request);
  const auto all = pending();
  // An empty `id` equals no request_id, so something found also means that `id` has a value. If
  // the named request was settled by somebody else meanwhile, the others are left waiting.
  const auto named = std::ranges::find(all, id, &Pending::request_id);
  if (named == all.end() || !settle(*id, reply, reason)) return {};
  std::vector<std::string> answered = {named->request_id};
  for (const Pending& other : all) {
    // Requests without a round all have the same empty id and must not count as one round.
    const bool same_round = !named->round_id.empty() && other.round_id == named->round_id;
    const bool same_thing = reply == PermissionReply::always &&
                            equal_ignoring_case(other.tool_name, named->tool_name) &&
                            other.patterns == named->patterns;
    if (&other == &*named || other.session_id != named->session_id || !(same_round || same_thing)) {
      continue;
    }
    if (settle(other.request_id, same_thing ? PermissionReply::once : reply, reason)) {
      answered.push_back(other.request_id);
    }
  }
  return answered;
}

// A blank session ends the requests of all sessions, because pending() reads it so.
std::size_t DaemonPermissionBroker::cancel_session(const std::string& session,
                                                   const std::string& reason) {
  std::size_t cancelled = 0;
  const auto in_order = tell_in_order();
  // The loop runs over a copy, as take() changes the map. A request that its own ask() has taken
  // in between is not counted.
  for (const Pending& request : pending(session)) {
    const auto waiter = take(request.request_id);
    if (!waiter) continue;
    announce_end(request.request_id, reason, waiter->events);
    // ask() returns this as a normal refusal with the reason, unlike a cancelled task, where it
    // throws.
    waiter->decision.set(ApprovalDecision::deny(reason));
    ++cancelled;
  }
  return cancelled;
}

std::vector<DaemonPermissionBroker::Pending> DaemonPermissionBroker::pending(
    std::string_view session) const {
  session = trim(session);
  std::vector<Pending> requests;
  {
    const auto state = state_.lock();
    for (const auto& [id, waiter] : state->waiters) {
      // The session is trimmed only on this side, so a request stored with blanks around its
      // session id would not be found by it.
      if (session.empty() || waiter->request.session_id == session) {
        requests.push_back(waiter->request);
      }
    }
  }
  std::ranges::sort(requests, {}, &Pending::order);
  return requests;
}

std::size_t DaemonPermissionBroker::replay(std::string_view session, const EventBus& events) {
  // Taken before the list is made: otherwise a request could be settled in between, and its
  // "asked" would follow its "replied" and look open again.
  const auto in_order = tell_in_order();
  const auto requests = pending(session);
  for (const Pending& request : requests) announce(request, events);
  return requests.size();
}

// The shield lets a cancelled task still get the lock, which ask() needs to announce its own end.
// The caller keeps what is returned until its events are out. resolve_batch() holds nothing,
// because settle() takes the lock for each request.
FairMutex::Held DaemonPermissionBroker::tell_in_order() {
  const CancelShield shield;
  return telling_.lock();
}

// Called after the change is in `state_`, for requests and grants alike. Changes of modes do not
// count, so nobody learns of them by the revision.
void DaemonPermissionBroker::changed() {
  revision_.update([](std::uint64_t& revision) { ++revision; });
}

}  // namespace brask
