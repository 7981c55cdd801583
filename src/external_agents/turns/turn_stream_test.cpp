/*
 * Feeds TurnStream with updates as an agent would send them, then looks at the stored turn, at
 * what the callback got, or at the number of events. The first two tests go far beyond the limits
 * for text and tools. The others cover questions about tools and inputs that change very often.
 */
#include "external_agents/turns/turn_stream.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "base/json/memory_of.h"

namespace brask {
namespace {

TEST(TurnStream, KeepsALimitedAmountOfText) {
  TurnStream stream({.turn_id = "turn", .session_id = "chat"}, "agent",
                    std::make_shared<SessionEventJournal>(), EventBus(32), nullptr);
  // 40 chunks of 1 MiB are well over the limit of 16 MiB. Thoughts and messages take turns, as
  // both count towards the same limit.
  const std::string much(std::size_t{1} << 20, 'a');
  for (int i = 0; i < 40; ++i) {
    const acp::ContentBlock content = acp::TextContent{.text = much};
    if (i % 2) {
      stream.take(acp::MessageChunk{.content = content});
    } else {
      stream.take(acp::ThoughtChunk{.content = content});
    }
  }
  stream.complete();
  const std::string stored = write_json(to_json(stream.turn()));
  // The spare MiB is for the notice and for the JSON around the text.
  EXPECT_LT(stored.size(), 17U << 20);
  EXPECT_NE(stored.find("The rest is left out."), std::string::npos);
}

TEST(TurnStream, KeepsALimitedAmountOfWhatToolsSay) {
  std::size_t seen = 0;
  TurnStream stream({.turn_id = "turn", .session_id = "chat"}, "agent",
                    std::make_shared<SessionEventJournal>(), EventBus(32),
                    [&](ToolStep& step, const auto&) {
                      // Counts results as the callback gets them, which is before the stream
                      // shortens any.
                      if (step.kind == ToolStep::Kind::completed) seen += memory_of(step.said);
                    });
  // 30 results of 8 MiB make 240 MiB, while tools may keep about 128 MiB in full.
  const std::string much(std::size_t{8} << 20, 'a');
  for (int i = 0; i < 30; ++i) {
    const std::string id = "call" + std::to_string(i);
    stream.take(acp::ToolCall{.id = id, .title = "Bash", .raw_input = Json{{"cmd", "ls"}}});
    stream.take(acp::ToolCallUpdate{
        .id = id, .status = acp::ToolStatus::completed, .raw_output = Json{{"output", much}}});
  }
  stream.complete();
  EXPECT_GT(seen, 30 * much.size());  // whoever records edits needs all of it
  std::size_t kept = 0;
  std::size_t ended = 0;
  for (const ModelRoundData& round : stream.turn().model_rounds) {
    for (const ToolItemData& item : round.tool_items) {
      // Short inputs have to survive the limit, so every call still shows its command.
      ended += item.status == "completed" && item.tool_call.input["cmd"] == "ls";
      kept += memory_of(item.tool_result->result);
    }
  }
  EXPECT_EQ(ended, 30u);
  // 16 full results already pass 128 MiB, so later ones keep just their beginnings. The bound of
  // 18 leaves room for these.
  EXPECT_LT(kept, 18 * much.size());
}

// Some agents first name a tool when they ask whether it may run, and not again if it may not.
TEST(TurnStream, KnowsWhatAnAgentHasAskedAbout) {
  std::vector<std::string> named;
  TurnStream stream({.turn_id = "turn", .session_id = "chat"}, "agent",
                    std::make_shared<SessionEventJournal>(), EventBus(32),
                    [&](const ToolStep&, const ToldWith& told) {
                      named.insert(named.end(), told.files.begin(), told.files.end());
                    });
  const auto ask = [&](const char* id) {
    stream.take_question({.id = id,
                          .title = "May I?",
                          .kind = acp::ToolKind::edit,
                          .content = {{acp::ToolDiff{.path = "f", .new_text = "new"}}}});
  };
  ask("done");
  stream.take(acp::ToolCallUpdate{.id = "done", .status = acp::ToolStatus::completed});
  ask("refused");
  stream.refuse("refused");
  ask("again");
  stream.refuse("again");
  // The call has ended with the refusal, so this question starts it anew, on the card it already
  // has.
  ask("again");
  stream.take(acp::ToolCall{.id = "told", .title = "cat f", .kind = acp::ToolKind::read});
  // This call is known as reading, and the question must not turn it into an edit. Its diff is
  // new, though, and is taken.
  ask("told");
  stream.complete();
  // One for each of the five questions. The other updates name no files.
  EXPECT_EQ(named, std::vector<std::string>(5, "f"));
  std::string cards;
  for (const ModelRoundData& round : stream.turn().model_rounds) {
    for (const ToolItemData& item : round.tool_items) {
      cards += item.tool_name + ' ' + item.status.value_or("") + '\n';
    }
  }
  // Four cards for five questions, as both about "again" share one. complete() has ended that one
  // and "told", which were still open.
  EXPECT_EQ(cards, "Edit completed\nEdit error\nEdit completed\nRead completed\n");
}

// Some agents tell all that a tool gets again with each character that they add.
TEST(TurnStream, TellsWhatACardHoldsAFewTimesASecond) {
  const EventBus events(1024);
  // Subscribes before the stream tells anything, so that the count below includes the first
  // events.
  auto heard = events.subscribe();
  TurnStream stream({.turn_id = "turn", .session_id = "chat"}, "agent",
                    std::make_shared<SessionEventJournal>(), events, nullptr);
  std::string text(1000, 'a');
  const auto tell = [&](acp::ToolStatus status) {
    stream.take(
        acp::ToolCallUpdate{.id = "call", .status = status, .raw_input = Json{{"cmd", text}}});
  };
  // The first state is told at once. Those that follow within 250 ms replace each other while they
  // wait.
  for (int i = 0; i < 300; ++i) {
    text += 'b';
    tell(acp::ToolStatus::in_progress);
  }
  const auto shown = [&] {
    return stream.turn().model_rounds.at(0).tool_items.at(0).tool_call.input["cmd"];
  };
  // Nothing more comes for a while: the card shows the last state all the same.
  ASSERT_NE(stream.next_change(), kNever);
  wait_for(at(stream.next_change()));
  stream.tell_changes();
  // Nothing is held any more, so there is no moment to wait for.
  EXPECT_EQ(stream.next_change(), kNever);
  EXPECT_EQ(shown(), text);
  text += 'c';
  tell(acp::ToolStatus::in_progress);
  // Comes while the state with the 'c' may still be waiting, and brings no input itself. The card
  // must show that state all the same.
  stream.take(acp::ToolCallUpdate{.id = "call", .status = acp::ToolStatus::completed});
  stream.complete();
  EXPECT_EQ(shown(), text);
  int told = 0;
  while (heard.try_take()) ++told;
  // Far fewer than the 300 states sent, with some room for a slow machine.
  EXPECT_LT(told, 30);
}

}  // namespace
}  // namespace brask
