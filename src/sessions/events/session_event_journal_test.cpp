/*
 * Tests the journal through its public calls only. The tell helpers fill in the usual ids, record
 * an event and return the payload with whatever cursor it got; drawn turns kept events into a
 * short line of text that the tests compare. Between them the tests cover how a turn is condensed,
 * how events are numbered, when a cursor is too old, which ended turns are dropped, and use from
 * several threads.
 */
#include "sessions/events/session_event_journal.h"

#include <gtest/gtest.h>

#include "base/async/task.h"
#include "base/json/text_of.h"

namespace brask {
namespace {

// The application is told that of a turn.
Json tell(SessionEventJournal& journal, const std::string& name, JsonObject members = {}) {
  for (const auto& [id, usual] : {std::pair("sessionId", "s"), {"turnId", "t"}, {"roundId", "r"}}) {
    // Only an id that isn't given gets its usual value. One given as null stays null, which lets a
    // test tell an event without a turn.
    if (!members.find(id)) members.set(id, usual);
  }
  Json payload = std::move(members);
  // Adds the cursor to payload if the event is kept, so the caller can read from the result
  // whether it was.
  journal.record("agentic://" + name, payload);
  return payload;
}

Json tell_text(SessionEventJournal& journal, const std::string& text,
               const std::string& session = "s") {
  return tell(journal, "text-chunk", {{"sessionId", session}, {"text", text}});
}

// The round is a member of the event, while the call's id is inside toolEvent. A test can thus use
// one call id in several rounds.
Json tell_step(SessionEventJournal& journal, const char* type, const std::string& call,
               const std::string& round = "r") {
  return tell(journal, "tool-event",
              {{"roundId", round}, {"toolEvent", {{"event_type", type}, {"tool_id", call}}}});
}

// The kinds of the events, with the text of what was streamed.
std::string drawn(const std::vector<SharedEvent>& events) {
  std::string result;
  for (const SharedEvent& event : events) {
    const Json& told = event->payload;
    if (!result.empty()) result += ", ";
    // Comes before the test of the name, because thinking is told as a text-chunk too. The closing
    // bracket is written only once isThinkingEnd is true, so "(Hm" is thinking that still goes on.
    if (told["contentType"] == "thinking") {
      result += "(" + text_or(told["text"]) + (told["isThinkingEnd"] == true ? ")" : "");
    } else if (event->name == "agentic://text-chunk") {
      result += "\"" + text_or(told["text"]) + "\"";
    } else if (event->name == "agentic://user-steering-injected") {
      result += "> " + text_or(told["content"]);
    } else if (event->name == "agentic://tool-event") {
      const Json& step = told["toolEvent"];
      result += text_or(step["event_type"]) + " " + text_or(step["tool_id"]);
    } else {
      result += event->name.substr(10);
    }
  }
  return result;
}

std::string drawn(SessionEventJournal& journal, const std::string& session = "s") {
  return drawn(journal.snapshot(session).events);
}

TEST(SessionEventJournal, DrawsATurnFromFewEvents) {
  SessionEventJournal journal;
  const auto thought = [&](const std::string& text, bool is_end) {
    tell(journal, "text-chunk",
         {{"text", text}, {"contentType", "thinking"}, {"isThinkingEnd", is_end}});
  };
  // A turn that came earlier: the start of the next one must replace it, so it doesn't show in the
  // result.
  tell(journal, "dialog-turn-started", {{"turnId", "before"}});
  tell(journal, "dialog-turn-started");
  tell(journal, "model-round-started");
  thought("Let me", false);
  thought(" see", false);
  // Has no text of its own, yet must close the thinking that came before.
  thought("", true);
  tell_text(journal, "I will ");
  // Stands between two pieces of text, which therefore are not joined. The second usage event
  // below replaces this one in its place instead of being added at the end.
  tell(journal, "token-usage-updated");
  tell_text(journal, "look");
  // Taken while the last piece is "look". The journal then joins " here" to that piece, and must
  // do so without changing the event handed out here.
  const auto early = journal.snapshot("s").events;
  tell_text(journal, " here");
  // Three reports give two events: the second one for c takes the place of the first, so c still
  // comes before d.
  for (const char* tool : {"c", "d", "c"}) tell_step(journal, "Progress", tool);
  tell_step(journal, "StreamChunk", "c");
  tell(journal, "token-usage-updated", {{"totalTokens", 9}});
  const auto snapshot = journal.snapshot("s");
  EXPECT_EQ(drawn(snapshot.events),
            "dialog-turn-started, model-round-started, (Let me see), \"I will \", "
            "token-usage-updated, \"look here\", Progress c, Progress d");
  // Index 4 is the place of the first usage event, but the total is that of the second.
  EXPECT_EQ(snapshot.events[4]->payload["totalTokens"], 9);
  EXPECT_EQ(snapshot.turn_id, "t");
  // What was given away stays as it was.
  EXPECT_EQ(drawn({early.back()}), "\"look\"");
}

// A message that waits may be taken back while the agent works on another.
TEST(SessionEventJournal, GoesOnDrawingTheTurnThatRuns) {
  SessionEventJournal journal;
  tell(journal, "dialog-turn-started");
  // Belongs to another turn, so it must neither end nor replace the one that runs.
  tell(journal, "dialog-turn-cancelled", {{"turnId", "waits"}});
  tell_text(journal, "a");
  EXPECT_EQ(drawn(journal), "dialog-turn-started, \"a\"");
  // From here on the turn has ended, so the failure of another one does replace it, even without a
  // start.
  tell(journal, "dialog-turn-completed");
  // Nobody has stored one that can't begin.
  tell(journal, "dialog-turn-failed", {{"turnId", "next"}});
  EXPECT_EQ(drawn(journal), "dialog-turn-failed");
}

// Some services begin anew with the ids of calls in every round.
TEST(SessionEventJournal, KeepsTheCallsOfEachRound) {
  SessionEventJournal journal;
  // Were calls told apart by their id alone, the second round's events would take the places of
  // the first's, and two would be left instead of four.
  for (const char* round : {"r1", "r2"}) {
    tell_step(journal, "Started", "call_0", round);
    tell_step(journal, "Completed", "call_0", round);
  }
  EXPECT_EQ(drawn(journal), "Started call_0, Completed call_0, Started call_0, Completed call_0");
}

TEST(SessionEventJournal, KeepsWhatWasToldAsItWasTold) {
  SessionEventJournal journal;
  // finalText and endTime are there to show that the journal keeps a payload's members as they
  // are.
  const Json told = {{"sessionId", "s"}, {"turnId", "t"}, {"finalText", "Done"}, {"endTime", 7}};
  Json payload = told;
  journal.record("agentic://dialog-turn-completed", payload);
  const auto snapshot = journal.snapshot("s");
  // Equal to told, so the stored event has no cursor, although the caller's payload got one.
  EXPECT_EQ(snapshot.events.at(0)->payload, told);
  EXPECT_EQ(payload["__marivexRuntimeStreamId"], Json(snapshot.stream_id));
  EXPECT_EQ(payload["__marivexRuntimeEventCursor"], 1);
}

TEST(SessionEventJournal, NumbersOnlyWhatIsPlayedBack) {
  SessionEventJournal journal;
  const auto number = [&](const Json& told) {
    // Numbers begin at 1, so 0 can stand for an event that got none.
    return told["__marivexRuntimeEventCursor"].natural().value_or(0);
  };
  // Forgetting a session that isn't known does nothing, and the first event still gets 1.
  journal.forget("s");
  EXPECT_EQ(number(tell_text(journal, "a")), 1U);
  // This and the next two are turned away for their name, their null turn and their StreamChunk.
  // They use up no number, so "b" gets 2.
  EXPECT_EQ(number(tell(journal, "session-state-changed")), 0U);
  EXPECT_EQ(number(tell(journal, "text-chunk", {{"turnId", nullptr}})), 0U);
  EXPECT_EQ(number(tell_step(journal, "StreamChunk", "c")), 0U);
  EXPECT_EQ(number(tell_text(journal, "b")), 2U);
  // Each session counts for itself.
  EXPECT_EQ(number(tell_text(journal, "a", "other")), 1U);
  const std::string stream = journal.snapshot("s").stream_id;
  journal.forget("s");
  const auto snapshot = journal.snapshot("s");
  EXPECT_TRUE(snapshot.events.empty());
  // Forgetting drops the events but not the count, so a cursor handed out before can't come to
  // mean another event.
  EXPECT_EQ(snapshot.sequence, 2U);
  // Cursor 1 is one event behind, and that event is gone. An empty tail would hide the loss.
  EXPECT_FALSE(journal.events_since("s", stream, 1));
  EXPECT_EQ(number(tell_text(journal, "b")), 3U);
}

TEST(SessionEventJournal, GivesWhatWasMissedUnlessItIsGone) {
  SessionEventJournal journal;
  const std::string stream = journal.snapshot("s").stream_id;
  // Six more than kMostRecent, so 1 to 6 are dropped and 7 to 1030 remain.
  for (int i = 1; i <= 1030; ++i) tell_text(journal, std::to_string(i));
  // How many events there are since a number, and the first of them.
  const auto since = [&](std::uint64_t sequence, const std::string& stream_id) -> std::string {
    const auto tail = journal.events_since("s", stream_id, sequence);
    if (!tail) return "take a snapshot";
    EXPECT_EQ(tail->sequence, 1030U);
    return std::to_string(tail->events.size()) +
           (tail->events.empty() ? "" : " from " + drawn({tail->events.front()}));
  };
  EXPECT_EQ(since(5, stream), "take a snapshot");
  // The oldest cursor that still works: the event after it, 7, is the first one kept.
  EXPECT_EQ(since(6, stream), "1024 from \"7\"");
  EXPECT_EQ(since(1029, stream), "1 from \"1030\"");
  // A reader that is up to date gets an empty tail, not nothing, and needs no snapshot.
  EXPECT_EQ(since(1030, stream), "0");
  EXPECT_EQ(since(1031, stream), "take a snapshot");
  // The number is right, but it comes with the stream id of another journal.
  EXPECT_EQ(since(1030, SessionEventJournal().snapshot("s").stream_id), "take a snapshot");
  EXPECT_FALSE(journal.events_since("unknown", stream, 0));
}

// A window that opens late saves the turn as it has drawn it.
TEST(SessionEventJournal, DrawsALongTurnFromItsBeginning) {
  // Five events a round make 7500, many times kMostRecent. The snapshot must not be cut to that
  // limit.
  constexpr int kRounds = 1500;
  SessionEventJournal journal;
  tell(journal, "dialog-turn-started");
  for (int round = 0; round < kRounds; ++round) {
    tell_text(journal, std::to_string(round));
    for (const char* type : {"Started", "Progress", "Progress", "Completed"}) {
      tell_step(journal, type, "call_0", std::to_string(round));
    }
  }
  const auto events = journal.snapshot("s").events;
  // The start, then four a round: the text, Started, one Progress for the two told, and Completed.
  // That is 6001.
  ASSERT_EQ(events.size(), 1U + 4 * kRounds);
  EXPECT_EQ(drawn({events.begin(), events.begin() + 6}),
            "dialog-turn-started, \"0\", Started call_0, Progress call_0, Completed call_0, \"1\"");
}

TEST(SessionEventJournal, ForgetsTheEndedTurnThatWasTouchedLongestAgo) {
  SessionEventJournal journal;
  const auto finish = [&](int session) {
    const std::string id = std::to_string(session);
    tell_text(journal, "a", id);
    tell(journal, "dialog-turn-completed", {{"sessionId", id}});
  };
  tell_text(journal, "a", "running");
  // Brings the ended turns to exactly kMostEnded, so nothing is dropped yet. The running one
  // doesn't count.
  for (int session = 0; session < 64; ++session) finish(session);
  // Touches session 0 again, which leaves session 1 as the one untouched for longest.
  finish(0);
  EXPECT_EQ(drawn(journal, "1"), "\"a\", dialog-turn-completed");
  // The 65th ended turn, so session 1 is cleared. Its number stays at 2, for its text and its end.
  finish(64);
  EXPECT_EQ(drawn(journal, "1"), "");
  EXPECT_EQ(journal.snapshot("1").sequence, 2U);
  // An end that comes once more counts again.
  tell(journal, "dialog-turn-completed", {{"sessionId", "1"}});
  // Session 1 has ended anew and makes 65 again. Session 2 is now the oldest and goes, while 3
  // stays.
  EXPECT_EQ(drawn(journal, "2"), "");
  EXPECT_EQ(drawn(journal, "running"), "\"a\"");
  EXPECT_EQ(drawn(journal, "3"), "\"a\", dialog-turn-completed");
}

// Several turns stream at once while windows read along.
TEST(SessionEventJournal, GivesEveryWriterItsNumberAndEveryReaderWholeEvents) {
  constexpr int kChunks = 500;
  SessionEventJournal journal;
  // Read before the writers start; the reader needs it for events_since.
  const std::string stream = journal.snapshot("s").stream_id;
  std::vector<Task<>> tasks;
  for (int writer = 0; writer < 4; ++writer) {
    tasks.push_back(spawn([&] {
      for (int i = 0; i < kChunks; ++i) tell_text(journal, "ab");
    }));
  }
  tasks.push_back(spawn([&] {
    std::uint64_t seen = 0, length = 0;
    // Four writers with 500 pieces of two characters make 4000, so the reader stops once it has
    // seen all the text.
    while (length < 4 * kChunks * 2) {
      const auto snapshot = journal.snapshot("s");
      length = snapshot.events.empty() ? 0 : snapshot.events[0]->payload["text"].text()->size();
      // Holds only if text and number are read together: after three events there must be six
      // characters.
      EXPECT_EQ(length, snapshot.sequence * 2);
      // A reader more than 1024 events behind gets nothing, and seen stays where it is. The loop
      // still ends, because it goes by the length in the snapshot.
      if (const auto tail = journal.events_since("s", stream, seen)) {
        EXPECT_EQ(tail->events.size(), tail->sequence - seen);
        seen = tail->sequence;
      }
    }
  }));
  // The tasks use the journal and the stream id by reference, so they must be done before these go
  // out of scope.
  for (auto& task : tasks) task.join();
}

}  // namespace
}  // namespace brask
