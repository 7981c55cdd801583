/*
 * Feeds kernel events to a SessionProjection and checks the names, the order and some payload
 * members of the host events that come back. Each test starts with a fresh projection of session
 * "s", but within a test the order of calls matters, since the running round, the open commands
 * and the expected metadata carry over from one event to the next. names() gives the short names
 * and keeps one payload in `last`; direct calls of project() reach the payloads before it.
 */
#include "chat/events/session_projection.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace brask {
namespace {

using testing::ElementsAre;

struct SessionProjectionTest : testing::Test {
  SessionProjection projection{"s"};

  // The names of the host events, without what most begin with.
  std::vector<std::string> names(KernelEvent event) {
    // Each pass of the loop overwrites `last`, so only the final payload survives. An event that
    // gives no host events leaves the payload of an earlier call there.
    std::vector<std::string> all;
    for (HostEvent& it : projection.project(std::move(event))) {
      last = std::move(it.payload);
      all.push_back(it.name.starts_with("agentic://") ? it.name.substr(10) : it.name);
    }
    return all;
  }
  Json last;  // the payload of the last event
};

TEST_F(SessionProjectionTest, TellsATurnFromItsStartToItsEnd) {
  projection.expect("t1", {.user_input = "hi", .workspace_id = "w"});
  const auto started = projection.project(kernel::TurnStarted{"t1", 5});
  // The index is one less than the number in the kernel's event: 5 becomes 4.
  EXPECT_EQ(started[0].payload["turnIndex"], 4);
  EXPECT_EQ(started[0].payload["userInput"], "hi");
  EXPECT_EQ(started[0].payload["workspaceId"], "w");
  EXPECT_EQ(started[1].payload["newState"], "Processing");

  EXPECT_THAT(names(kernel::RoundStarted{"t1", "m", 1}), ElementsAre("model-round-started"));
  // The chunk itself names no turn or round. The projection adds them from what it remembers: turn
  // "t1" and round 1 give "t1_r1".
  EXPECT_THAT(names(StreamEvent{StreamEvent::Kind::text, "Hel"}), ElementsAre("text-chunk"));
  EXPECT_EQ(write_json(last), R"({"roundId":"t1_r1","sessionId":"s","subagentParentInfo":null,)"
                              R"("text":"Hel","turnId":"t1"})");
  EXPECT_THAT(names(kernel::AttemptSuperseded{{.kind = "request", .attempt = 1, .status = 503}}),
              ElementsAre("model-round-attempt-superseded"));
  // The category is built from the status, and the attempt's id extends that of the round: "t1_r1"
  // and attempt 1 give "t1_r1_a1".
  EXPECT_EQ(last["diagnostic"]["category"], "http_503");
  EXPECT_EQ(last["diagnostic"]["attemptId"], "t1_r1_a1");
  // No kernel event ends a round here. The start of the next one does, so the completion of round
  // 1 has to come before the start of round 2.
  EXPECT_THAT(names(kernel::RoundStarted{"t1", "m", 2}),
              ElementsAre("model-round-completed", "model-round-started"));
  EXPECT_THAT(names(kernel::SteeringInjected{"q", "Look left"}),
              ElementsAre("user-steering-injected"));
  EXPECT_EQ(last["roundIndex"], 2);
  // The end of the turn also closes round 2, which is still open, before the turn itself is
  // reported as completed.
  EXPECT_THAT(names(kernel::TurnFinished{"t1", "completed", "Hello"}),
              ElementsAre("model-round-completed", "dialog-turn-completed", "session-state-changed",
                          "session-history-changed"));
  EXPECT_EQ(last["settledTurnId"], "t1");
  EXPECT_EQ(projection.active_turn(), "");
}

TEST_F(SessionProjectionTest, FollowsShellCommands) {
  names(kernel::TurnStarted{"t", 1});
  const auto start = [&](const std::string& call) {
    return names(kernel::ToolStarted{call, "ExecCommand", {}, "", {{"command", " make "}}});
  };
  const std::string kCommand = "backend-event-backgroundcommandlifecycle";
  EXPECT_THAT(start("a"), ElementsAre("tool-event", kCommand));
  // The spaces around " make " are gone in what the application lists.
  EXPECT_EQ(last["command"], "make");
  EXPECT_EQ(last["status"], "running");

  using How = kernel::ToolFinished::How;
  struct Case {
    How how;
    Json result;
    std::string_view status;
  };
  // The result decides between the ways to fail: an exit code of 2 is "failed", a timeout is
  // "killed", and a cancellation wins over a timeout when both are set. A rejected call counts as
  // cancelled without a result.
  for (const Case& it : {Case{How::completed, {{"exit_code", 0}}, "completed"},
                         Case{How::failed, {{"exit_code", 2}}, "failed"},
                         Case{How::failed, {{"timed_out", true}}, "killed"},
                         Case{How::failed, {{"cancelled", true}, {"timed_out", true}}, "cancelled"},
                         Case{How::rejected, {}, "cancelled"}}) {
    // The command must run again for each case, because the finish before has ended it.
    start("b");
    EXPECT_THAT(names(kernel::ToolFinished{.call_id = "b", .how = it.how, .result = it.result}),
                ElementsAre("tool-event", kCommand));
    EXPECT_EQ(last["status"].text(), it.status);
  }
  // Nobody told the end of the first.
  EXPECT_EQ(names(kernel::TurnFinished{"t", "cancelled", ""})[0], kCommand);
}

TEST_F(SessionProjectionTest, ShowsDeferredCallsInOneForm) {
  const auto shown = [&](const char* tool, const char* arguments) {
    auto events = projection.project(
        kernel::ToolStarted{"c", "CallDeferredTool", tool, "", parse_json(arguments)});
    // The count tells whether a command event came along: 1 is the tool event alone, 2 is both.
    return std::pair(write_json(events[0].payload["toolEvent"]["params"]), events.size());
  };
  using Shown = std::pair<std::string, std::size_t>;
  // Arguments are wrapped with the trimmed tool name. Null becomes an empty object, a bare 5
  // becomes {"value":5}, and with a blank tool name the arguments stay as they came.
  EXPECT_EQ(shown(" box ", R"({"a":1})"), Shown(R"({"args":{"a":1},"tool_name":"box"})", 1));
  EXPECT_EQ(shown("box", "null"), Shown(R"({"args":{},"tool_name":"box"})", 1));
  EXPECT_EQ(shown("box", "5"), Shown(R"({"args":{"value":5},"tool_name":"box"})", 1));
  EXPECT_EQ(shown(" ", "5"), Shown("5", 1));
  // A command is one, whichever way the model has taken.
  const char* whole = R"({"args":{"cmd":"ls"},"tool_name":"ExecCommand"})";
  // Arguments that already have the wrapped form are not wrapped twice, and the command is found
  // inside them under "cmd".
  EXPECT_EQ(shown("ExecCommand", whole), Shown(whole, 2));
}

TEST_F(SessionProjectionTest, SaysWhatWasAskedWhenATurnFails) {
  // This turn fails without ever having started, so its input can only come from what expect() was
  // told.
  projection.expect("t", {.user_input = "hi"});
  const auto failed = projection.project(kernel::TurnFinished{"t", "error", "no model"});
  EXPECT_EQ(failed[0].name, "agentic://dialog-turn-failed");
  EXPECT_EQ(write_json(failed[0].payload),
            R"({"error":"no model","sessionId":"s","turnId":"t","userInput":"hi"})");
  names(kernel::TurnStarted{"t2", 1});
  EXPECT_THAT(names(kernel::RoundsUsedUp{"t2", 128}), ElementsAre("turn-budget-stopped"));
  EXPECT_EQ(last["reason"], "max_steps_reached");
  const auto stopped = projection.project(kernel::TurnFinished{"t2", "stopped_max_turns", ""});
  // The kernel's "stopped_max_turns" reaches the application as "max_rounds", and the empty final
  // text as no final response.
  EXPECT_EQ(stopped[0].payload["finishReason"], "max_rounds");
  EXPECT_EQ(stopped[0].payload["hasFinalResponse"], false);
}

TEST_F(SessionProjectionTest, TellsOfCompactions) {
  // The metadata belongs to another turn id, so "hi" must not show up in turn "t".
  projection.expect("other", {.user_input = "hi"});
  const auto started = projection.project(kernel::TurnStarted{"t", 1, true});
  EXPECT_EQ(started[0].payload["userInput"], "/compact");
  EXPECT_EQ(started[0].payload["userMessageMetadata"]["kind"], "manual_compaction");

  names(kernel::CompactionStarted{"c", CompactionTrigger::manual, 400, 8000});
  EXPECT_EQ(write_json(last), R"({"compressionId":"c","contextWindow":8000,"sessionId":"s",)"
                              R"("tokensBefore":400,"trigger":"manual","turnId":"t"})");
  EXPECT_THAT(
      names(kernel::CompactionCompleted{
          .receipt = {.id = "c", .tokens_after = 100}, .summary = "S", .tokens_before = 400}),
      ElementsAre("context-compression-completed"));
  // Tokens after by tokens before: 100 / 400 = 0.25.
  EXPECT_EQ(last["compressionRatio"], 0.25);
  EXPECT_EQ(last["applied"], true);
}

}  // namespace
}  // namespace brask
