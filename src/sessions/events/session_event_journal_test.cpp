#include "sessions/events/session_event_journal.h"

#include <gtest/gtest.h>

#include "base/async/task.h"
#include "sessions/events/agentic_event.h"

namespace brask {
namespace {

using namespace events;

TextChunk text(const std::string& text, const std::string& session = "s") {
  return {.session_id = session, .turn_id = "t", .round_id = "r", .text = text};
}

ToolEvent step(ToolEventData data) {
  return {.session_id = "s", .turn_id = "t", .round_id = "r", .tool_event = std::move(data)};
}

// The kinds of the events, with the text of what was streamed.
std::string drawn(const std::vector<SharedEvent>& events) {
  std::string result;
  for (const SharedEvent& event : events) {
    if (!result.empty()) result += ", ";
    if (const auto* chunk = event->as<TextChunk>()) {
      result += "\"" + chunk->text + "\"";
    } else if (const auto* thought = event->as<ThinkingChunk>()) {
      result += "(" + thought->content + (thought->is_end ? ")" : "");
    } else if (const auto* said = event->as<UserSteeringInjected>()) {
      result += "> " + said->content;
    } else if (const auto* call = event->as<ToolEvent>()) {
      result +=
          std::visit([](const auto& it) { return std::string(it.tag) + " " + it.tool.tool_id; },
                     static_cast<const ToolEventData::variant&>(call->tool_event));
      if (const auto* params = call->tool_event.as<tool_events::ParamsPartial>()) {
        result += " " + params->params;
      }
    } else {
      result += std::visit([](const auto& it) { return std::string(it.tag); },
                           static_cast<const AgenticEvent::variant&>(*event));
    }
  }
  return result;
}

std::string drawn(SessionEventJournal& journal, const std::string& session = "s") {
  return drawn(journal.snapshot(session).events);
}

TEST(SessionEventJournal, DrawsATurnFromFewEvents) {
  SessionEventJournal journal;
  const auto record = [&](const AgenticEvent& event) { journal.record(event); };
  const auto thought = [](const std::string& content, bool is_end) {
    return ThinkingChunk{
        .session_id = "s", .turn_id = "t", .round_id = "r", .content = content, .is_end = is_end};
  };
  record(DialogTurnStarted{.session_id = "s", .turn_id = "before"});
  record(DialogTurnStarted{.session_id = "s", .turn_id = "t"});
  record(ModelRoundStarted{.session_id = "s", .turn_id = "t", .round_id = "r"});
  record(thought("Let me", false));
  record(thought(" see", false));
  record(thought("", true));
  record(text("I will "));
  record(TokenUsageUpdated{.session_id = "s", .turn_id = "t"});
  record(text("look"));
  const auto early = journal.snapshot("s").events;
  record(text(" here"));
  for (const std::string params : {"{\"a\"", ":1}"}) {
    record(step(tool_events::ParamsPartial{{.tool_id = "c"}, params}));
  }
  for (const std::string tool : {"c", "d", "c"}) {
    record(step(tool_events::Progress{{.tool_id = tool}, "Reading"}));
  }
  record(step(tool_events::StreamChunk{{.tool_id = "c"}, "output"}));
  record(TokenUsageUpdated{.session_id = "s", .turn_id = "t", .total_tokens = 9});
  record(SubagentWakeup{.session_id = "s", .turn_id = "before"});
  const auto snapshot = journal.snapshot("s");
  EXPECT_EQ(drawn(snapshot.events),
            "DialogTurnStarted, ModelRoundStarted, (Let me see), \"I will \", TokenUsageUpdated, "
            "\"look here\", ParamsPartial c {\"a\":1}, Progress c, Progress d");
  EXPECT_EQ(snapshot.events[4]->as<TokenUsageUpdated>()->total_tokens, 9U);
  EXPECT_EQ(snapshot.turn_id, "t");
  // What was given away stays as it was.
  EXPECT_EQ(drawn({early.back()}), "\"look\"");
}

// Some services begin anew with the ids of calls in every round.
TEST(SessionEventJournal, KeepsTheCallsOfEachRound) {
  SessionEventJournal journal;
  for (const std::string round : {"r1", "r2"}) {
    ToolEvent event = step(tool_events::ParamsPartial{{.tool_id = "call_0"}, "{}"});
    event.round_id = round;
    journal.record(event);
    event.tool_event = tool_events::Started{{.tool_id = "call_0"}};
    journal.record(event);
  }
  EXPECT_EQ(drawn(journal),
            "ParamsPartial call_0 {}, Started call_0, ParamsPartial call_0 {}, Started call_0");
}

TEST(SessionEventJournal, NumbersOnlyWhatIsPlayedBack) {
  SessionEventJournal journal;
  const auto number = [&](const AgenticEvent& event) {
    const auto cursor = journal.record(event);
    return cursor ? cursor->sequence : 0;
  };
  EXPECT_EQ(number(SessionDeleted{.session_id = "s"}), 0U);
  EXPECT_EQ(number(text("a")), 1U);
  EXPECT_EQ(number(SystemError{.error = "e"}), 0U);
  EXPECT_EQ(number(PromptSuggestionGenerated{.session_id = "s", .source_turn_id = "t"}), 0U);
  EXPECT_EQ(number(step(tool_events::StreamChunk{{.tool_id = "c"}, "output"})), 0U);
  EXPECT_EQ(number(SubagentSessionLinked{.session_id = "s", .subagent_dialog_turn_id = "t"}), 2U);
  EXPECT_EQ(number(text("a", "other")), 1U);
  EXPECT_EQ(number(SessionDeleted{.session_id = "s"}), 0U);
  const auto snapshot = journal.snapshot("s");
  EXPECT_TRUE(snapshot.events.empty());
  EXPECT_EQ(snapshot.sequence, 2U);
  EXPECT_EQ(number(text("b")), 3U);
}

TEST(SessionEventJournal, GivesWhatWasMissedUnlessItIsGone) {
  SessionEventJournal journal;
  std::string stream;
  for (int i = 1; i <= 1030; ++i) stream = journal.record(text(std::to_string(i)))->stream_id;
  // How many events there are since a number, and the first of them.
  const auto since = [&](std::uint64_t sequence, const std::string& stream_id) -> std::string {
    const auto tail = journal.events_since("s", stream_id, sequence);
    if (!tail) return "take a snapshot";
    EXPECT_EQ(tail->sequence, 1030U);
    return std::to_string(tail->events.size()) +
           (tail->events.empty() ? "" : " from " + drawn({tail->events.front()}));
  };
  EXPECT_EQ(since(5, stream), "take a snapshot");
  EXPECT_EQ(since(6, stream), "1024 from \"7\"");
  EXPECT_EQ(since(1029, stream), "1 from \"1030\"");
  EXPECT_EQ(since(1030, stream), "0");
  EXPECT_EQ(since(1031, stream), "take a snapshot");
  EXPECT_EQ(since(1030, SessionEventJournal().snapshot("s").stream_id), "take a snapshot");
  EXPECT_FALSE(journal.events_since("unknown", stream, 0));
}

TEST(SessionEventJournal, DropsPassingEventsFirstWhenATurnIsLong) {
  SessionEventJournal journal;
  const auto say = [&](const std::string& content) {
    journal.record(UserSteeringInjected{.session_id = "s", .turn_id = "t", .content = content});
  };
  const auto ends = [&] {
    const auto events = journal.snapshot("s").events;
    EXPECT_EQ(events.size(), 2048U);
    return drawn({events[0], events[1], events[2046], events[2047]});
  };
  journal.record(DialogTurnStarted{.session_id = "s", .turn_id = "t"});
  for (int i = 1; i < 2047; ++i) say(std::to_string(i));
  journal.record(step(tool_events::Progress{{.tool_id = "c"}, "Reading"}));
  EXPECT_EQ(ends(), "DialogTurnStarted, > 1, > 2046, Progress c");
  say("one more");
  EXPECT_EQ(ends(), "DialogTurnStarted, > 1, > 2046, > one more");
  say("and another");
  EXPECT_EQ(ends(), "DialogTurnStarted, > 2, > one more, > and another");
}

TEST(SessionEventJournal, ForgetsTheEndedTurnThatWasTouchedLongestAgo) {
  SessionEventJournal journal;
  const auto finish = [&](int session) {
    const std::string id = std::to_string(session);
    journal.record(text("a", id));
    journal.record(DialogTurnCompleted{.session_id = id, .turn_id = "t"});
  };
  journal.record(text("a", "running"));
  for (int session = 0; session < 64; ++session) finish(session);
  finish(0);
  EXPECT_EQ(drawn(journal, "1"), "\"a\", DialogTurnCompleted");
  finish(64);
  EXPECT_EQ(drawn(journal, "1"), "");
  EXPECT_EQ(journal.snapshot("1").sequence, 2U);
  // An end that comes once more counts again.
  journal.record(DialogTurnCompleted{.session_id = "1", .turn_id = "t"});
  EXPECT_EQ(drawn(journal, "2"), "");
  EXPECT_EQ(drawn(journal, "running"), "\"a\"");
  EXPECT_EQ(drawn(journal, "3"), "\"a\", DialogTurnCompleted");
}

// Several turns stream at once while windows read along.
TEST(SessionEventJournal, GivesEveryWriterItsNumberAndEveryReaderWholeEvents) {
  constexpr int kChunks = 500;
  SessionEventJournal journal;
  const std::string stream = journal.snapshot("s").stream_id;
  std::vector<Task<>> tasks;
  for (int writer = 0; writer < 4; ++writer) {
    tasks.push_back(spawn([&] {
      for (int i = 0; i < kChunks; ++i) journal.record(text("ab"));
    }));
  }
  tasks.push_back(spawn([&] {
    std::uint64_t seen = 0, length = 0;
    while (length < 4 * kChunks * 2) {
      const auto snapshot = journal.snapshot("s");
      length = snapshot.events.empty() ? 0 : snapshot.events[0]->as<TextChunk>()->text.size();
      EXPECT_EQ(length, snapshot.sequence * 2);
      if (const auto tail = journal.events_since("s", stream, seen)) {
        EXPECT_EQ(tail->events.size(), tail->sequence - seen);
        seen = tail->sequence;
      }
    }
  }));
  for (auto& task : tasks) task.join();
}

}  // namespace
}  // namespace brask
