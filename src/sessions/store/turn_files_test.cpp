/*
 * Runs against real files in temporary directories. One test writes a turn and compares the text,
 * the file read back and the turn in memory. The other puts files with old, equal, broken and
 * foreign names side by side, then changes them step by step, so each expectation builds on the
 * files left by the steps before it.
 */
#include "sessions/store/turn_files.h"

#include <gmock/gmock.h>

#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

using testing::ElementsAre;

TEST(TurnFiles, WriteATurnForOthersToRead) {
  const TemporaryDirectory sessions;
  DialogTurnData turn{.turn_id = "t", .turn_index = 7, .session_id = "s"};
  // The first two belong to the file and have to give way to its own values; only the third may
  // stay.
  turn.others = {{"schemaVersion", 1}, {"persistenceWriter", "old"}, {"kept", true}};
  turn.model_rounds.resize(1);
  turn.model_rounds[0].tool_items = {
      {.tool_name = "ExecCommand",
       .tool_call = {.input = {{"command", "ls"}}},
       .tool_result = ToolResultData{.success = true, .duration_ms = 9},
       .duration_ms = 1}};
  write_session_turn(sessions.path(), turn, "writer-1");

  const auto path = sessions / "s" / "turns" / "turn-0007.json";
  const std::string text = read_file(path).value();
  EXPECT_EQ(text.find(R"({"schema_version":2,"persistenceWriter":"writer-1","turnId":"t",)"), 0);
  EXPECT_EQ(text.back(), '\n');
  const auto file = read_turn_file(path).value();
  // The caller's turn must have gone through the same changes as the file.
  EXPECT_EQ(to_json(file.turn), to_json(turn));
  EXPECT_EQ(file.turn.others, JsonObject({{"kept", true}}));
  const ToolItemData& item = file.turn.model_rounds[0].tool_items[0];
  EXPECT_EQ(item.tool_call.input, Json({{"cmd", "ls"}}));
  EXPECT_EQ(item.duration_ms, 9);

  // Five digits need no zeros. The turn can be used again, though it was moved into the file and
  // back.
  turn.turn_index = 12345;
  write_session_turn(sessions.path(), turn);
  EXPECT_EQ(read_turn_file(sessions / "s" / "turns" / "turn-12345.json")->persistence_writer,
            std::nullopt);
}

TEST(TurnFiles, AreReadInTheOrderOfTurnsWhateverTheirNames) {
  const TemporaryDirectory sessions;
  const auto session = sessions / "s";
  const auto ids = [&] {
    std::vector<std::string> ids;
    for (const auto& turn : read_all_session_turns(sessions.path(), "s")) {
      ids.push_back(turn.turn_id);
    }
    return ids;
  };
  EXPECT_THAT(ids(), ElementsAre());
  std::filesystem::create_directories(session / "turns");
  const auto put = [&](const char* name, const char* text) {
    replace_file(session / "turns" / name, text);
  };
  put("turn-10.json", R"({"turnId":"d","turnIndex":10,"sessionId":"s"})");
  // This and the next file share index 2, so the timestamps decide: 8 comes before 9.
  put("turn-0002.json", R"({"turnId":"c","turnIndex":2,"timestamp":9})");
  put("turn_2.json", R"({"turnId":"b","turnIndex":2,"timestamp":8,"sessionId":"s"})");
  put("turn_0001.json", R"({"turnId":"a","turnIndex":1})");
  put("turn-0003.json", R"({"turnId":"cut off")");
  put("turn-4.JSON", "{}");
  put("notes.json", "{}");
  EXPECT_THAT(ids(), ElementsAre("a", "b", "c", "d"));

  EXPECT_EQ(find_stored_turn(sessions.path(), "s", "d", 10)->file, session / "turns/turn-10.json");
  // The usual name for index 2 holds "c", so the search has to go on to the other file.
  EXPECT_EQ(find_stored_turn(sessions.path(), "s", "b", 2)->file, session / "turns/turn_2.json");
  EXPECT_FALSE(find_stored_turn(sessions.path(), "s", "a", 1));  // of no session

  // What an older version has stored is replaced, and not told twice.
  DialogTurnData older{.turn_id = "b", .turn_index = 2, .session_id = "s"};
  // With the usual name free, writing "b" has to find "turn_2.json" and remove it afterwards.
  std::filesystem::remove(session / "turns/turn-0002.json");
  write_session_turn(sessions.path(), older);
  EXPECT_THAT(ids(), ElementsAre("a", "b", "d"));
  // Brings the count back to four for the checks below.
  put("turn-0005.json", R"({"turnId":"c","turnIndex":5,"timestamp":9})");

  // The user is taking back turns; what the journal means has to be certain.
  const auto journal = session / "session-revert.json";
  // The phase is matched in any case, and boundary 2 hides the indices 2, 5 and 10.
  replace_file(journal, R"({"schemaVersion":1,"phase":"Staged","boundaryTurn":2})");
  EXPECT_THAT(ids(), ElementsAre("a"));
  // Another version, another phase, no boundary and broken JSON: none of them may hide a turn.
  for (const char* other : {R"({"schemaVersion":2,"phase":"staged","boundaryTurn":2})",
                            R"({"phase":"done","boundaryTurn":2})", R"({"phase":"staged"})", "{"}) {
    replace_file(journal, other);
    EXPECT_EQ(ids().size(), 4) << other;
  }
}

}  // namespace
}  // namespace brask
