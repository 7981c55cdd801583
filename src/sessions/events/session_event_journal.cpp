#include "sessions/events/session_event_journal.h"

#include <algorithm>

#include "base/crypto/random.h"
#include "sessions/events/agentic_event.h"

namespace brask {

namespace {

bool is_played_back(const AgenticEvent& event) {
  const auto* call = event.as<events::ToolEvent>();
  return drawn_turn(event) && !(call && call->tool_event.as<tool_events::StreamChunk>());
}

}  // namespace

SessionEventJournal::SessionEventJournal() : stream_id_(new_uuid()) {}

std::optional<SessionEventCursor> SessionEventJournal::record(AgenticEvent event) {
  if (const auto* deleted = event.as<events::SessionDeleted>()) {
    const auto state = state_.lock();
    const auto found = state->sessions.find(deleted->session_id);
    if (found != state->sessions.end()) found->second.clear();
    return std::nullopt;
  }
  if (!is_played_back(event)) return std::nullopt;

  const auto shared = std::make_shared<const AgenticEvent>(std::move(event));
  const std::string_view session_id = *shared->session_id();
  const auto state = state_.lock();
  auto found = state->sessions.find(session_id);
  if (found == state->sessions.end()) found = state->sessions.emplace(session_id, Session()).first;
  Session& session = found->second;
  const bool had_ended = session.turn.ended();
  session.turn.add(shared);
  session.recent.push_back(shared);
  if (session.recent.size() > kMostRecent) session.recent.pop_front();
  session.last_touched = ++state->touches;
  const SessionEventCursor cursor{stream_id_, ++session.sequence};
  if (session.turn.ended() && !had_ended) state->clear_oldest_ended();
  return cursor;
}

void SessionEventJournal::Session::clear() {
  turn.clear();
  recent.clear();
}

void SessionEventJournal::State::clear_oldest_ended() {
  std::vector<Session*> ended;
  for (auto& [id, session] : sessions) {
    if (session.turn.ended()) ended.push_back(&session);
  }
  if (ended.size() > kMostEnded) {
    (*std::ranges::min_element(ended, {}, &Session::last_touched))->clear();
  }
}

std::optional<SessionEventTail> SessionEventJournal::events_since(std::string_view session_id,
                                                                  std::string_view stream_id,
                                                                  std::uint64_t sequence) const {
  if (stream_id != stream_id_) return std::nullopt;
  const auto state = state_.lock();
  const auto found = state->sessions.find(session_id);
  if (found == state->sessions.end()) return std::nullopt;
  const Session& session = found->second;
  if (sequence > session.sequence) return std::nullopt;
  const std::uint64_t missed = session.sequence - sequence;
  if (missed > session.recent.size()) return std::nullopt;
  const auto first = session.recent.end() - static_cast<std::ptrdiff_t>(missed);
  return SessionEventTail{stream_id_, {first, session.recent.end()}, session.sequence};
}

SessionEventSnapshot SessionEventJournal::snapshot(std::string_view session_id) {
  SessionEventSnapshot snapshot{.session_id = std::string(session_id), .stream_id = stream_id_};
  const auto state = state_.lock();
  const auto found = state->sessions.find(session_id);
  if (found != state->sessions.end()) {
    Session& session = found->second;
    snapshot.events = session.turn.events();
    snapshot.turn_id = session.turn.turn_id();
    snapshot.sequence = session.sequence;
  }
  return snapshot;
}

bool attach_session_event_cursor(Json& payload, const SessionEventCursor& cursor) {
  JsonObject* const members = payload.object();
  if (!members) return false;
  members->set("__marivexRuntimeStreamId", cursor.stream_id);
  members->set("__marivexRuntimeEventCursor", cursor.sequence);
  return true;
}

}  // namespace brask
