/*
 * Answers the commands with which a window draws a session: its whole view, the events it has
 * missed, or the turns around a given one. Stored turns come from SessionTurns, while the turn
 * that runs is played back from the session's journal, and restore_session_view joins the two. The
 * stream id and cursor in its answer are what load_session_event_backfill takes later to tell what
 * is new. Both first drop a journaled turn that was taken back.
 */
#include "base/json/first_member.h"
#include "base/text/in_quotes.h"
#include "chat/commands.h"
#include "chat/live/conversation.h"
#include "chat/live/live_sessions.h"
#include "chat/requests/interaction_snapshot.h"
#include "sessions/records/session_id.h"
#include "sessions/store/session_store.h"
#include "sessions/store/session_turns.h"

namespace brask {

namespace {

// As the application has heard them, with the questions that are still open. A turn of an external
// agent gets its place while it runs.
Json played_back(const std::vector<SharedEvent>& events, bool is_external,
                 std::vector<HostEvent> questions) {
  JsonArray played;
  for (const SharedEvent& event : events) {
    // The event is shared with the journal, so the index is cleared in a copy.
    Json payload = event->payload;
    if (is_external && event->name == "agentic://dialog-turn-started") {
      payload.set("turnIndex", nullptr);
    }
    played.push_back({{"eventName", event->name}, {"payload", std::move(payload)}});
  }
  // Open questions come after the events, so they are drawn on top of the turn that asks them.
  for (HostEvent& asked : questions) {
    played.push_back({{"eventName", asked.name}, {"payload", std::move(asked.payload)}});
  }
  return played;
}

// What was taken back in another window is drawn no more.
void forget_taken_back(SessionEventJournal& journal, const std::string& session_id,
                       const SessionScope& scope, SessionTurns& turns) {
  // Without a turn in the journal there is nothing to compare, and the store isn't asked.
  const auto turn = journal.snapshot(session_id).turn_id;
  if (turn && turns.was_taken_back(session_id, scope, *turn)) journal.forget(session_id);
}

Json restore_session_view(Call& call, LiveSessions& sessions, const FindConversation& find,
                          SessionTurns& turns) {
  const std::string id = call.deciding_text("sessionId", "session_id");
  // Without a count this is 0, for which load_window gives all turns.
  const std::uint64_t tail =
      first_natural(call.params(), {"tailTurnCount", "tail_turn_count"}).value_or(0);
  const auto journal = sessions.journals().get_or_create(id);
  // Has to come before the first snapshot, which would otherwise still hold the events of the turn
  // that was taken back.
  forget_taken_back(*journal, id, SessionScope::of(call), turns);
  std::optional<SessionViewWindow> window;
  SessionEventSnapshot running = journal->snapshot(id);
  // Reads the turns between two snapshots and repeats until both name the same turn. Say the first
  // names t4 and t5 begins during the read: the second names t5, and t4 may be in neither the
  // window nor the journal. The next pass reads the turns again, now with t5 on both sides.
  // `running` ends up as the snapshot taken after the turns.
  for (bool missed_one = true; missed_one;) {
    window = turns.load_window(id, SessionScope::of(call), LastTurns{tail});
    if (!window) throw Failure("Session metadata not found: " + id);
    // The journal redraws one turn only. If another has begun since, the one before it may
    // be stored by now, but was not when the turns were read.
    const SessionEventSnapshot before = std::exchange(running, journal->snapshot(id));
    missed_one = before.turn_id != running.turn_id;
  }
  // Counts the turns of the catalog, not those loaded. With 30 turns and a tail of 2 the view is
  // partial.
  const std::uint64_t total = window->catalog["totalTurnCount"].natural().value_or(0);
  Json header = session_view_header(window->metadata, total);
  header.set("compactionCount", window->compaction_count);
  const bool is_external = is_external_session(id, window->metadata);
  const auto conversation = find(id);
  // One that has told its end may still tidy up.
  const auto active = conversation->is_at_work() ? conversation->active_turn() : std::nullopt;
  // Otherwise the header keeps the state that session_view_header gave it.
  if (active) {
    header.set("state",
               "Processing { current_turn_id: " + in_quotes(*active) + ", phase: Starting }");
  }
  // `activeTurnId` is the journal's turn, and the conversation's only where the journal has none.
  // `cursor` and `events` come from one snapshot, so a backfill from that cursor neither skips nor
  // repeats an event.
  return {{"contextRestoreState", "pending"},
          {"currentContextUsage", window->metadata.current_context_usage},
          {"executionProjection", is_external ? Json("acp") : Json()},
          {"interactionSnapshot",
           interaction_snapshot(sessions.permissions(), sessions.questions(), id)},
          {"isPartial", window->turns.size() < total},
          {"loadedTurnCount", window->turns.size()},
          {"runtimeEventSnapshot",
           {{"sessionId", running.session_id},
            {"streamId", running.stream_id},
            {"cursor", running.sequence},
            {"activeTurnId", running.turn_id ? running.turn_id : active},
            {"events", played_back(running.events, is_external, conversation->open_questions())}}},
          {"session", std::move(header)},
          {"totalTurnCount", total},
          {"turnCatalog", window->catalog},
          {"turns", to_json(window->turns)}};
}

Json load_session_event_backfill(Call& call, LiveSessions& sessions, const FindConversation& find,
                                 SessionStore& store, SessionTurns& turns) {
  const std::string id = call.deciding_text("sessionId", "session_id");
  // Checked before anything is looked up, so such a session fails the same way whether it exists
  // or not.
  if (is_collab_session_id(id)) {
    throw Failure("collab-isolated sessions cannot be accessed via ordinary event backfill");
  }
  // Only looks for a journal and makes none, unlike restore_session_view. A session that has none
  // is answered below like a stream the journal can't continue: the window has to restore the
  // whole view.
  const auto journal = sessions.journals().find(id);
  if (journal) forget_taken_back(*journal, id, SessionScope::of(call), turns);
  const auto missed = journal
                          ? journal->events_since(
                                id, call.optional_filled_text("streamId", "stream_id").value_or(""),
                                call.value("cursor").natural().value_or(0))
                          : std::nullopt;
  if (!missed) return {{"kind", "snapshotRequired"}};
  // Being external changes only how events are played back, so without events the metadata needn't
  // be read.
  const bool is_external = !missed->events.empty() &&
                           is_external_session(id, store.find_metadata(id, SessionScope::of(call)));
  return {{"kind", "delta"},
          {"streamId", missed->stream_id},
          {"cursor", missed->sequence},
          {"events", played_back(missed->events, is_external, find(id)->open_questions())},
          {"interactionSnapshot",
           interaction_snapshot(sessions.permissions(), sessions.questions(), id)}};
}

Json load_session_turn_window(Call& call, SessionTurns& turns) {
  const std::string id = call.deciding_text("sessionId", "session_id");
  const Json& request = call.params();
  // A missing or unusable number falls back to its default. For turn 10 with 4 before and 12
  // after, the window holds turns 6 to 22, and `endOrdinalExclusive` is 23.
  const TurnsAround around{
      .turn_index = first_natural(request, {"targetStorageTurnIndex", "target_storage_turn_index"})
                        .value_or(0),
      .before = request["before"].natural().value_or(4),
      .after = request["after"].natural().value_or(12)};
  const auto expected =
      first_text(request, {"expectedCatalogRevision", "expected_catalog_revision"});
  // An unknown session gets an empty window instead of a failure, and so ends as "not-found"
  // below.
  const SessionViewWindow window = turns.load_window(id, SessionScope::of(call), around)
                                       .value_or(view_window({.session_id = id}, {}, around));
  const Json& revision = window.catalog["revision"];
  // Comes before the search for the turn: with another revision the index may mean another turn.
  // The catalog goes along so the caller can choose again.
  if (expected && revision != *expected) return {{"status", "stale"}, {"catalog", window.catalog}};
  // Searches by index, as the window may hold neighbours without the target. Of 30 turns the last
  // index is 29, so 30 is not found.
  const auto target =
      std::ranges::find(window.turns, around.turn_index, &DialogTurnData::turn_index);
  if (target == window.turns.end()) return {{"status", "not-found"}, {"catalog", window.catalog}};
  return {{"status", "ready"},
          {"catalogRevision", revision},
          {"compactionCount", window.compaction_count},
          {"startOrdinal", window.start},
          {"endOrdinalExclusive", window.start + window.turns.size()},
          {"targetTurnId", target->turn_id},
          {"totalTurnCount", window.catalog["totalTurnCount"]},
          {"turnCatalog", window.catalog},
          {"turns", to_json(window.turns)}};
}

}  // namespace

void add_session_view_commands(Router& router, LiveSessions& sessions, const FindConversation& find,
                               SessionStore& store, SessionTurns& turns) {
  // `find` is copied, since the caller may pass a temporary. The sessions, the store and the turns
  // are held by reference and have to outlive the router.
  router.add("restore_session_view", [&sessions, &turns, find](Call& call) {
    return restore_session_view(call, sessions, find, turns);
  });
  router.add("load_session_event_backfill", [&sessions, &store, &turns, find](Call& call) {
    return load_session_event_backfill(call, sessions, find, store, turns);
  });
  router.add("load_session_turn_window",
             [&](Call& call) { return load_session_turn_window(call, turns); });
}

}  // namespace brask
