#include "sessions/store/turn_repair.h"

#include <gtest/gtest.h>

#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "sessions/store/session_write_lock.h"
#include "sessions/store/turn_writer.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

TEST(TurnRepair, EndsATurnAsItsReceiptSays) {
  const auto interrupted = from_json<DialogTurnData>(parse_json(R"({
      "status":"inprogress","error":"old","endTime":1,"modelRounds":[
        {"status":"streaming","toolItems":[{"status":"running"},{"status":"rejected"},{}],
         "textItems":[{"status":"streaming","isStreaming":true}]},
        {"status":"streaming","toolItems":[{"status":"pending_confirmation"}],
         "textItems":[{"status":"streaming","isStreaming":true}],
         "thinkingItems":[{"isStreaming":true}]}]})"));
  // The turn, its last round, and the text and thoughts in there.
  const auto summary = [](const DialogTurnData& turn) {
    const ModelRoundData& last = turn.model_rounds.back();
    return std::string(to_word(turn.status)) + " " + turn.finish_reason.value_or("-") + " " +
           (turn.has_final_response.value() ? "answered" : "-") + " " +
           std::to_string(turn.end_time.value()) + " " + turn.error.value_or("-") + ", " +
           last.status + " " + last.text_items[0].status.value_or("-") + " " +
           last.thinking_items[0].status.value_or("-");
  };
  const auto receipt = [](const char* status, std::optional<std::string> error = {}) {
    return TurnReceipt{
        .status = status, .has_final_response = true, .ended_at_ms = 9, .error = std::move(error)};
  };
  struct Case {
    std::optional<TurnReceipt> receipt;
    const char* result;
  };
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
    DialogTurnData turn = interrupted;
    settle_interrupted_turn(turn, receipt);
    EXPECT_EQ(summary(turn), result);
    EXPECT_TRUE(is_settled(turn));
    const auto& [first, last] = std::tie(turn.model_rounds[0], turn.model_rounds[1]);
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

// A session with one turn, which says that it is in progress.
struct Interrupted {
  TemporaryDirectory root;
  TurnWriter here;
  TurnWriter elsewhere;
  HistoryRepair repair{.sessions = root / "sessions",
                       .turn_writers = root / "turn-writers",
                       .engine_sessions = {root / "engine"},
                       .start = fs::file_time_type::clock::now() - std::chrono::hours(1),
                       .writer_id = here.id(),
                       .is_alive = [](const auto&, const auto&) { return false; }};

  void write(const std::string& more = "") {
    const fs::path path = session_turn_path(repair.sessions, "s", 3);
    fs::create_directories(path.parent_path());
    replace_file(path,
                 R"({"turnId":"t","turnIndex":3,"sessionId":"s","status":"inprogress","kept":1)" +
                     more + "}");
  }
  // What becomes of it, on disk and in memory.
  std::string settle(std::uint64_t current) {
    auto turns = read_session_turn_files(repair.sessions, "s");
    repair.end_interrupted("s", turns, current, try_lock_session(repair.sessions, "s").has_value());
    const auto stored = read_session_turn_files(repair.sessions, "s");
    EXPECT_EQ(to_json(turns[0].turn), to_json(stored[0].turn));
    EXPECT_TRUE(stored[0].turn.others.find("kept"));
    const DialogTurnData& turn = stored[0].turn;
    EXPECT_TRUE(turn.status == TurnStatus::inprogress || !stored[0].persistence_writer);
    return turn.finish_reason.value_or("left alone");
  }
};

TEST(TurnRepair, SettlesOnlyTurnsWhoseWriterIsGone) {
  Interrupted it;
  const auto writer = [](const TurnWriter& writer) {
    return R"(,"persistenceWriter":")" + writer.id() + '"';
  };
  struct Case {
    std::string more;
    const char* followed;  // by another turn
    const char* last;
  };
  const std::vector<Case> cases = {
      {"", "interrupted", "left alone"},
      {writer(it.here), "interrupted", "left alone"},
      {writer(it.elsewhere), "interrupted", "interrupted"},
      {writer(it.elsewhere) + R"(,"agentType":"acp:x")", "interrupted_by_restart",
       "interrupted_by_restart"},
      {R"(,"userMessage":{"metadata":{"acpRuntimeOwnsHistory":true}})", "interrupted_by_restart",
       "left alone"},
      {R"(,"recovery":{"status":"recovering"})", "left alone", "left alone"},
      {R"(,"schema_version":3)", "left alone", "left alone"},
  };
  for (const auto& [more, followed, last] : cases) {
    it.write(more);
    EXPECT_EQ(it.settle(3), last) << more;
    it.write(more);
    EXPECT_EQ(it.settle(4), followed) << more;
  }

  // A file without a writer that is older than this process.
  it.write();
  it.repair.start = fs::file_time_type::clock::now() + std::chrono::hours(1);
  EXPECT_EQ(it.settle(3), "interrupted");
  replace_file(it.repair.sessions / "s" / "session-revert.json", "{}");
  it.write(R"(,"agentType":"acp:x","modelRounds":[{"status":"streaming",
      "textItems":[{"content":"Half"}],"toolItems":[{"status":"running"},{"status":"completed"}]}])");
  EXPECT_EQ(it.settle(3), "interrupted_by_restart");
  const auto turn = read_session_turn_files(it.repair.sessions, "s")[0].turn;
  EXPECT_TRUE(turn.end_time && turn.duration_ms && turn.has_final_response.value());
  EXPECT_EQ(turn.model_rounds[0].tool_items[0].interruption_reason, "app_restart");
  EXPECT_EQ(turn.model_rounds[0].tool_items[1].interruption_reason, std::nullopt);
  fs::remove(it.repair.sessions / "s" / "session-revert.json");

  it.write(writer(it.elsewhere));
  it.elsewhere.sign_in(it.repair.turn_writers);
  EXPECT_EQ(it.settle(4), "left alone");
}

TEST(TurnRepair, LeavesTurnsAloneThatSomebodyIsAtWorkOn) {
  Interrupted it;
  it.write();
  it.repair.is_alive = [](const std::string& session, const std::string& turn) {
    return session == "s" && turn == "t";
  };
  EXPECT_EQ(it.settle(4), "left alone");
  it.repair.is_alive = [](const auto&, const auto&) { return false; };
  {
    const auto lock = try_lock_session(it.repair.sessions, "s");
    EXPECT_EQ(it.settle(4), "left alone");
  }
  const fs::path journal = it.repair.sessions / "s" / "session-revert.json";
  replace_file(journal, "{}");
  auto shown = read_session_turn_files(it.repair.sessions, "s");
  it.repair.end_interrupted("s", shown, 4, true);
  EXPECT_EQ(shown[0].turn.status, TurnStatus::cancelled);
  EXPECT_EQ(read_session_turn_files(it.repair.sessions, "s")[0].turn.status,
            TurnStatus::inprogress);
  fs::remove(journal);

  // The engine knows how it ended.
  const fs::path engine = it.repair.engine_sessions.of("s");
  TurnReceipt::of("s", "t", {TerminalStatus::completed, "Done."}).save(engine);
  EXPECT_EQ(it.settle(4), "complete");
  it.write();
  replace_file(TurnReceipt::path(engine, "t"), "{");
  EXPECT_EQ(it.settle(4), "interrupted");
}

TEST(TurnRepair, BringsTheMetadataInLine) {
  const auto turn = from_json<DialogTurnData>(parse_json(
      R"({"turnId":"t","turnIndex":3,"sessionId":"s","status":"error","finishReason":"error",
          "endTime":50})"));
  struct Case {
    const char* last_turn;
    bool changes;
  };
  for (const auto& [last_turn, changes] : std::vector<Case>{
           {R"({"turnId":"t","turnIndex":3,"status":"in_progress","more":1})", true},
           {R"({"turnId":"t","turnIndex":3,"status":"error","more":1})", true},
           {R"({"turnId":"t","turnIndex":3,"status":"error","endTime":40})", false},
           {R"({"turnId":"t","turnIndex":3,"status":"completed"})", false},
           {R"({"turnId":"t","turnIndex":3,"status":"inprogress","recoveryPending":true})", false},
           {R"({"turnId":"t","turnIndex":2,"status":"inprogress"})", false},
           {"null", false}}) {
    Json metadata = {
        {"sessionId", "s"}, {"lastFinishedAt", 60}, {"lastTurn", parse_json(last_turn)}};
    const Json before = metadata;
    EXPECT_EQ(settle_last_turn(metadata, turn), changes) << last_turn;
    const Json settled = parse_json(
        R"({"sessionId":"s","lastFinishedAt":60,"lastTurn":{"turnId":"t","turnIndex":3,
            "status":"error","endTime":50,"more":1}})");
    EXPECT_EQ(metadata, changes ? settled : before);
  }
}

}  // namespace
}  // namespace brask
