/*
 * Checks how open turns are closed and how the session's metadata follow. The first test runs one
 * unfinished turn through receipts of each kind and compares a one-line summary, then looks at the
 * parts that must come out the same each time. The second closes an external agent's turn, which
 * has no receipt. The third offers one failed turn to several versions of the last turn in the
 * metadata, and expects either an exact change or none at all.
 */
#include "sessions/store/turn_repair.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(TurnRepair, EndsATurnAsItsReceiptSays) {
  // The first round has a tool that is active, one that has ended and one without a status, to
  // tell the three treatments apart. The old error and the end time 1 show when a receipt leaves
  // them alone.
  const auto interrupted = from_json<DialogTurnData>(parse_json(R"({
      "status":"inprogress","error":"old","endTime":1,"modelRounds":[
        {"status":"streaming","toolItems":[{"status":"running"},{"status":"rejected"},{}],
         "textItems":[{"status":"streaming","isStreaming":true}]},
        {"status":"streaming","toolItems":[{"status":"pending_confirmation"}],
         "textItems":[{"status":"streaming","isStreaming":true}],
         "thinkingItems":[{"isStreaming":true}]}]})"));
  // The turn, its last round, and the text and thoughts in there.
  const auto summary = [](const DialogTurnData& turn) {
    // A "-" stands for a missing value, or for no final response.
    const ModelRoundData& last = turn.model_rounds.back();
    return std::string(to_word(turn.status)) + " " + turn.finish_reason.value_or("-") + " " +
           (turn.has_final_response.value() ? "answered" : "-") + " " +
           std::to_string(turn.end_time.value()) + " " + turn.error.value_or("-") + ", " +
           last.status + " " + last.text_items[0].status.value_or("-") + " " +
           last.thinking_items[0].status.value_or("-");
  };
  // Each receipt claims a final response, so a "-" in that place shows that the claim counts only
  // for completed turns.
  const auto receipt = [](const char* status, std::optional<std::string> error = {}) {
    return TurnReceipt{
        .status = status, .has_final_response = true, .ended_at_ms = 9, .error = std::move(error)};
  };
  struct Case {
    std::optional<TurnReceipt> receipt;
    const char* result;
  };
  // End 1 means the receipt's time was ignored, 9 that it was taken. The thought has no status of
  // its own, so it stays "-" until a completed turn gives it one.
  for (const auto& [receipt, result] : std::vector<Case>{
           {{}, "cancelled interrupted - 1 old, cancelled cancelled -"},
           {receipt("of next year"), "cancelled interrupted - 1 old, cancelled cancelled -"},
           {receipt("cancelled"), "cancelled cancelled - 9 old, cancelled cancelled -"},
           {receipt("error"), "error error - 9 old, error cancelled -"},
           {receipt("aborted", "new"), "error error - 9 new, error cancelled -"},
           {receipt("context_full", "new"), "error error - 9 new, error cancelled -"},
           {receipt("completed"), "completed complete answered 9 -, completed completed completed"},
           {receipt("stopped_max_turns"),
            "completed max_rounds answered 9 -, completed completed completed"},
           {receipt("stopped_max_cost"),
            "completed stopped_max_cost answered 9 -, completed completed completed"}}) {
    // Settling changes the turn in place, so each case needs a fresh copy.
    DialogTurnData turn = interrupted;
    settle_interrupted_turn(turn, receipt);
    EXPECT_EQ(summary(turn), result);
    EXPECT_TRUE(is_settled(turn));
    const auto& [first, last] = std::tie(turn.model_rounds[0], turn.model_rounds[1]);
    // These hold for each receipt, the completed ones included: what an earlier round left open is
    // cancelled, and so is the last round's waiting tool.
    EXPECT_EQ(first.status, "cancelled");
    EXPECT_EQ(first.text_items[0].status, "cancelled");
    EXPECT_EQ(first.tool_items[0].status, "cancelled");
    EXPECT_EQ(first.tool_items[1].status, "rejected");
    EXPECT_EQ(first.tool_items[2].status, std::nullopt);
    EXPECT_EQ(last.tool_items[0].status, "cancelled");
    EXPECT_FALSE(first.text_items[0].is_streaming || last.text_items[0].is_streaming ||
                 last.thinking_items[0].is_streaming);
  }
}

// No agent type is given, so the metadata flag alone must mark the turn as external.
TEST(TurnRepair, CutsShortWhatOtherProgramsAgentsDid) {
  auto turn = from_json<DialogTurnData>(parse_json(R"({"status":"inprogress",
      "userMessage":{"metadata":{"acpRuntimeOwnsHistory":true}},
      "modelRounds":[{"status":"streaming","textItems":[{"content":"Half"}],
                      "toolItems":[{"status":"running"},{"status":"completed"}]}]})"));
  EXPECT_TRUE(is_external_turn(turn));
  interrupt_external_turn(turn);
  EXPECT_EQ(turn.finish_reason, "interrupted_by_restart");
  // The text "Half" counts as a final response, although settling without a receipt had set that
  // to false.
  EXPECT_TRUE(turn.end_time && turn.duration_ms && turn.has_final_response.value());
  EXPECT_EQ(turn.model_rounds[0].tool_items[0].interruption_reason, "app_restart");
  // The tool that had completed before the interruption gets no reason.
  EXPECT_EQ(turn.model_rounds[0].tool_items[1].interruption_reason, std::nullopt);
}

TEST(TurnRepair, BringsTheMetadataInLine) {
  const auto turn = from_json<DialogTurnData>(parse_json(
      R"({"turnId":"t","turnIndex":3,"sessionId":"s","status":"error","finishReason":"error",
          "endTime":50})"));
  struct Case {
    const char* last_turn;
    bool changes;
  };
  // Two cases change: a last turn still in progress, and one with the same status but no end time.
  // The others have an end already, another status, a pending recovery, another index, or no last
  // turn.
  for (const auto& [last_turn, changes] : std::vector<Case>{
           {R"({"turnId":"t","turnIndex":3,"status":"in_progress","more":1})", true},
           {R"({"turnId":"t","turnIndex":3,"status":"error","more":1})", true},
           {R"({"turnId":"t","turnIndex":3,"status":"error","endTime":40})", false},
           {R"({"turnId":"t","turnIndex":3,"status":"completed"})", false},
           {R"({"turnId":"t","turnIndex":3,"status":"inprogress","recoveryPending":true})", false},
           {R"({"turnId":"t","turnIndex":2,"status":"inprogress"})", false},
           {"null", false}}) {
    auto session = from_json<SessionMetadata>(
        {{"sessionId", "s"}, {"lastFinishedAt", 60}, {"lastTurn", parse_json(last_turn)}});
    // The whole record is compared, so that a refusal can't leave a partial change behind.
    const Json before = to_json(session);
    EXPECT_EQ(settle_last_turn(session, turn), changes) << last_turn;
    if (!changes) {
      EXPECT_EQ(to_json(session), before);
      continue;
    }
    // The key "more" must survive the change, though the code has no use for it.
    EXPECT_EQ(to_json(*session.last_turn), parse_json(R"({"turnId":"t","turnIndex":3,
        "status":"error","endTime":50,"more":1})"));
    // The turn ended at 50, before the 60 that the session already has, so the later time stays.
    EXPECT_EQ(session.last_finished_at, 60);
  }
}

}  // namespace
}  // namespace brask
