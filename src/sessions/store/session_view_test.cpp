/*
 * Checks the catalog and the compaction count on turns made in memory, without files. Fields that
 * a test doesn't set keep their defaults.
 */
#include "sessions/store/session_view.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

DialogTurnData turn(std::string id, std::string said = "") {
  DialogTurnData turn{.turn_id = std::move(id)};
  turn.user_message.content = std::move(said);
  return turn;
}

std::string repeated(const char* text, int times) {
  std::string all;
  while (times-- > 0) all += text;
  return all;
}

// Windows that are older than the daemon hold such revisions.
TEST(TurnCatalog, ChangesItsRevisionWithTheTurns) {
  const auto revision = [](const std::vector<DialogTurnData>& turns) {
    return build_turn_catalog("abc", turns)["revision"];
  };
  // The hashed texts are "abc:0:", "abc:1:t1" and "abc:2:t2". The results are written out so that
  // a change of the format or the hash shows up here.
  EXPECT_EQ(revision({}), "14de324102e8f8c9");
  EXPECT_EQ(revision({turn("t1")}), "337fdec745a52c73");
  EXPECT_EQ(revision({turn("t1"), turn("t2")}), "d39b83c0c6e2dcdd");
}

TEST(TurnCatalog, ShowsTheBeginningOfWhatTheUserSaid) {
  // Each of these characters takes two bytes, so a limit counted in bytes would show. The first
  // text has exactly 320 once it is trimmed and isn't truncated; the second has one more.
  const Json catalog = build_turn_catalog(
      "s", {turn("a", "  " + repeated("ü", 320) + "\n"), turn("b", repeated("ü", 321))});
  for (const Json& entry : *catalog["entries"].array()) {
    EXPECT_EQ(entry["preview"], repeated("ü", 320));
    EXPECT_EQ(entry["previewTruncated"], entry["turnId"] == "b");
  }
}

TEST(SessionView, CountsEachCompactionOnce) {
  const auto compaction = [](std::string id, bool success, Json result) {
    return ToolItemData{
        .id = std::move(id),
        .tool_name = "ContextCompression",
        .tool_result = ToolResultData{.result = std::move(result), .success = success}};
  };
  DialogTurnData busy = turn("a");
  busy.model_rounds = {
      {.tool_items = {compaction("1", true, {}), compaction("1", true, {}),
                      compaction("2", false, {}), compaction("3", true, {{"applied", false}}),
                      compaction("4", true, {{"applied", true}})}}};
  DialogTurnData by_hand = turn("b");
  by_hand.kind = DialogTurnKind::manual_compaction;
  // The three are call 1, counted once for its two cards, call 4, and turn b, which has no card.
  // Call 2 failed and call 3 wasn't applied. The window holds turn c alone, yet the count covers
  // all turns.
  EXPECT_EQ(view_window({}, {busy, by_hand, turn("c")}, LastTurns{1}).compaction_count, 3u);
}

}  // namespace
}  // namespace brask
