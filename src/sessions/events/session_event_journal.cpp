/*
 * Keeps the events needed to draw a session's current turn and numbers them per session. record
 * filters an event, stores a shared copy in both the turn and the recent list, then stamps the
 * caller's payload with stream id and cursor. A reader starts with snapshot, which is served from
 * the turn, and goes on with events_since, served from the recent list. All state but the stream
 * id is guarded by one lock.
 */
#include "sessions/events/session_event_journal.h"

#include <algorithm>

#include "base/crypto/random.h"

namespace brask {

namespace {

// All it takes to draw a turn.
constexpr std::string_view kPlayedBack[] = {"agentic://context-compression-completed",
                                            "agentic://context-compression-failed",
                                            "agentic://context-compression-progress",
                                            "agentic://context-compression-started",
                                            "agentic://dialog-turn-cancelled",
                                            "agentic://dialog-turn-completed",
                                            "agentic://dialog-turn-failed",
                                            "agentic://dialog-turn-started",
                                            "agentic://model-round-attempt-superseded",
                                            "agentic://model-round-completed",
                                            "agentic://model-round-started",
                                            "agentic://text-chunk",
                                            "agentic://token-usage-updated",
                                            "agentic://tool-event",
                                            "agentic://user-steering-injected"};

// Both ids must be text, so a missing or null one keeps the event out. An event without a
// toolEvent passes the last test, as nothing there equals "StreamChunk".
bool is_played_back(std::string_view name, const Json& payload) {
  return std::ranges::find(kPlayedBack, name) != std::end(kPlayedBack) &&
         payload["sessionId"].text() && payload["turnId"].text() &&
         payload["toolEvent"]["event_type"] != "StreamChunk";
}

}  // namespace

// A new id for each journal makes cursors from an earlier one recognizable, though their numbers
// may look valid.
SessionEventJournal::SessionEventJournal() : stream_id_(new_uuid()) {}

void SessionEventJournal::record(std::string_view name, Json& payload) {
  if (!is_played_back(name, payload)) return;
  // Copied before the cursor is added, so the stored payload stays as it was told, and before the
  // lock is taken, so that others don't wait for the copy.
  const auto event = std::make_shared<const HostEvent>(HostEvent{std::string(name), payload});
  // Points into the stored event, which lives to the end of this function. The text is there
  // because is_played_back has checked it.
  const std::string_view session_id = *event->payload["sessionId"].text();
  std::uint64_t sequence;
  {
    const auto state = state_.lock();
    auto found = state->sessions.find(session_id);
    if (found == state->sessions.end()) {
      found = state->sessions.emplace(session_id, Session()).first;
    }
    Session& session = found->second;
    // Must be read before add, which may end the turn. Only a change to ended can raise the number
    // of ended turns here.
    const bool had_ended = session.turn.ended();
    session.turn.add(event);
    session.recent.push_back(event);
    if (session.recent.size() > kMostRecent) session.recent.pop_front();
    // A counter instead of a clock, so no two sessions tie. Set before clear_oldest_ended, it
    // makes this session the newest, and so not the one cleared.
    session.last_touched = ++state->touches;
    sequence = ++session.sequence;
    if (session.turn.ended() && !had_ended) state->clear_oldest_ended();
  }
  payload.set("__marivexRuntimeStreamId", stream_id_);
  payload.set("__marivexRuntimeEventCursor", sequence);
}

void SessionEventJournal::forget(std::string_view session_id) {
  const auto state = state_.lock();
  const auto found = state->sessions.find(session_id);
  // The entry itself stays, because it holds the sequence from which later cursors go on.
  if (found != state->sessions.end()) found->second.clear();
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
  // One is enough, since this runs whenever a turn becomes ended: at 65 the one touched longest
  // ago goes, and 64 are left.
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
  // A cursor ahead of the session can't be from here. This also keeps the subtraction below from
  // wrapping around.
  if (sequence > session.sequence) return std::nullopt;
  const std::uint64_t missed = session.sequence - sequence;
  // With sequence 1030 and 1024 recent events, cursor 6 has missed 1024 and is served, while
  // cursor 5 has missed 1025. After forget the list is empty, so only the newest cursor still gets
  // an answer.
  if (missed > session.recent.size()) return std::nullopt;
  const auto first = session.recent.end() - static_cast<std::ptrdiff_t>(missed);
  return SessionEventTail{stream_id_, {first, session.recent.end()}, session.sequence};
}

SessionEventSnapshot SessionEventJournal::snapshot(std::string_view session_id) {
  SessionEventSnapshot snapshot{.session_id = std::string(session_id), .stream_id = stream_id_};
  // Events and number are read under one lock, so events_since can go on from the number without a
  // gap or a repeat. An unknown session gives no events and the number 0.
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

}  // namespace brask
