/*
 * Checks what is stored of large results, and what the application is shown and gives back.
 * turn_with() puts each result into a round of its own, and results_of() collects them in the same
 * order, so an index means the same result before and after. Sizes are taken from written records,
 * as the limits are.
 */
#include "sessions/store/tool_result_limits.h"

#include <gtest/gtest.h>

#include "base/text/utf8.h"

namespace brask {
namespace {

constexpr std::size_t kKiB = 1024;

DialogTurnData turn_with(std::vector<ToolResultData> results) {
  DialogTurnData turn;
  for (auto& result : results) {
    turn.model_rounds.emplace_back().tool_items = {{.tool_result = std::move(result)}};
  }
  return turn;
}

std::vector<ToolResultData> results_of(const DialogTurnData& turn) {
  std::vector<ToolResultData> results;
  for (const auto& round : turn.model_rounds) {
    for (const auto& item : round.tool_items) {
      if (item.tool_result) results.push_back(*item.tool_result);
    }
  }
  return results;
}

// The function of this name in the store is in an unnamed namespace and can't be reached from
// here.
std::size_t size_of(const ToolResultData& result) { return write_record(result).size(); }

TEST(ToolResultLimits, LeaveWhatFitsAndCutTheMiddleOutOfTheRest) {
  ToolResultData fits{.result = std::string(100 * kKiB, 'a')};
  ToolResultData large{.result = {{"text", "first" + std::string(128 * kKiB, 'a') + "last"}},
                       .error = "short"};
  // Taken before the cut, since this is what originalBytes has to say.
  const std::size_t before = size_of(large);
  DialogTurnData turn = turn_with({fits, large});
  cap_turn_tool_results(turn);
  const auto results = results_of(turn);
  EXPECT_EQ(results[0].result, fits.result);
  EXPECT_TRUE(results[0].others.empty());
  const std::string_view text = results[1].result["text"].text().value();
  EXPECT_TRUE(text.starts_with("firsta") && text.ends_with("alast"));
  EXPECT_NE(text.find("a\n… [truncated on disk] …\na"), text.npos);
  // Each end keeps (12288 - 29) / 2 = 6129 bytes, which makes 2 * 6129 + 29 = 12,287 with the
  // mark.
  EXPECT_LE(text.size(), 12 * kKiB);
  EXPECT_EQ(results[1].error, "short");
  EXPECT_EQ(results[1].others,
            JsonObject({{"persistedTruncated", true}, {"originalBytes", before}}));

  // Once more changes nothing.
  const Json once = to_json(turn);
  // The result is now below 128 KiB, so it isn't shrunk again and originalBytes stays.
  cap_turn_tool_results(turn);
  EXPECT_EQ(to_json(turn), once);
}

TEST(ToolResultLimits, KeepPicturesWholeOrNotAtAll) {
  const std::string data(200 * kKiB, 'A');
  // Its four bytes are far below the 12 KiB above which a picture goes.
  const Json small = {{"mime_type", "image/png"}, {"data_base64", "AAAA"}};
  const Json large = {{"mime_type", "image/png"}, {"data_base64", data}};
  ToolResultData attached{.result = "Done"};
  attached.others = {{"imageAttachments", JsonArray{large, small}}};
  const ToolResultData inside{
      .result = {
          {"content", JsonArray{{{"type", "image"}, {"mimeType", "image/png"}, {"data", data}}}},
          {"shown", "data:image/png;base64," + data}}};
  DialogTurnData turn = turn_with({attached, inside});
  // What was shown without them is stored with them.
  std::vector<DialogTurnData> view = {turn_with({inside})};
  compact_tool_results_for_session_view(view);
  // No round or item has an id here, so the single result is found under a pair of empty ones. Its
  // notes are accepted in place of the pictures.
  restore_shown_results(view[0], turn_with({inside}));
  EXPECT_TRUE(results_of(view[0])[0].result == inside.result);

  cap_turn_tool_results(turn);
  const auto results = results_of(turn);
  EXPECT_EQ(*results[0].others.find("imageAttachments"), JsonArray{small});
  const std::string note = "[A picture was here, too large to be kept]";
  EXPECT_EQ(results[0].result, "Done\n" + note);
  EXPECT_EQ(results[1].result["content"], (JsonArray{{{"type", "text"}, {"text", note}}}));
  EXPECT_EQ(results[1].result["shown"], note);
}

TEST(ToolResultLimits, KeepBothEndsOfAResultWithManyTexts) {
  // No text is above 12 KiB, so cutting them one by one changes nothing and some 300 KiB remain.
  // The list is then written as one text and cut to 5,448 bytes.
  ToolResultData many{.result = JsonArray(300, std::string(kKiB, 'b'))};
  // An earlier cut has noted a larger size than the record has now, and the larger one must win.
  many.others = {{"persistedTruncated", true}, {"originalBytes", 9'000'000}, {"more", "kept"}};
  DialogTurnData turn = turn_with({many});
  cap_turn_tool_results(turn);
  const ToolResultData result = results_of(turn)[0];
  EXPECT_LT(size_of(result), 8 * kKiB);
  EXPECT_TRUE(result.result.text()->starts_with(R"(["bbb)"));
  EXPECT_EQ(result.others, JsonObject({{"persistedTruncated", true},
                                       {"originalBytes", 9'000'000},
                                       {"persistedExtraPreview", R"({"more":"kept"})"}}));
}

TEST(ToolResultLimits, LetTheLargestResultsOfATurnGiveWay) {
  // Each fits alone. Cuts fall within characters of three bytes.
  std::string text;
  while (text.size() < 10 * kKiB) text += "語";
  // A list has 12 * 10,242 bytes of text and stays below 128 KiB, but 39 of them exceed 2 MiB.
  // Each gets a share of about 53,770 bytes, which only the preview of some 2,200 bytes can meet.
  std::vector<ToolResultData> results(40, {.result = JsonArray(12, text)});
  results[7].result = "small";
  DialogTurnData turn = turn_with(results);
  cap_turn_tool_results(turn);
  std::size_t total = 0;
  for (const auto& result : results_of(turn)) {
    EXPECT_TRUE(result.result == "small" || result.others.find("persistedTruncated"));
    total += size_of(result);
    EXPECT_EQ(write_record(result).find("\uFFFD"), std::string::npos);
  }
  EXPECT_LE(total, 2 * kKiB * kKiB);
}

TEST(ToolResultLimits, ShowTheFirstResultsOfAHistory) {
  std::string text;
  for (int i = 0; i < 20'000; ++i) text += "語";
  // Together they leave 100 characters of the budget to the last one.
  std::vector<ToolResultData> results(31, {.result = {{"a", text}, {"b", 7}}});
  // Before this one, 31 * 16,384 = 507,904 of 524,288 characters are gone. It takes 100 + 16,184
  // of the 16,384 left.
  results.push_back({.result = {{"z", std::string(100, 'z')}, {"a", std::string(16'184, 'a')}}});
  results.push_back(
      {.result = JsonArray{std::string(59, 'c'), std::string(42, 'd'), "", "six...", "e"},
       .result_for_assistant = "told"});
  std::vector<DialogTurnData> turns;
  for (auto& result : results) turns.push_back(turn_with({result}));
  // An item without a result must be passed over.
  turns[0].model_rounds[0].tool_items.push_back({.id = "no result"});
  compact_tool_results_for_session_view(turns);

  const std::string_view cut = "\n... Output truncated for session preview";
  const Json first = results_of(turns[30])[0].result;
  const std::string_view shown = first["a"].text().value();
  EXPECT_EQ(count_characters(shown), 16'384);
  EXPECT_TRUE(shown.ends_with("語" + std::string(cut)));
  EXPECT_EQ(first["b"], 7);
  EXPECT_EQ(results_of(turns[31])[0].result, results[31].result);
  const ToolResultData last = results_of(turns[32])[0];
  const std::string omitted = "Output omitted from session preview";
  // The c's take 59 of 100 characters. The 42 d's exceed the 41 left, which kCut alone would fill,
  // so the note of 35 replaces them. The last six go to the fourth text, and nothing is left for
  // the fifth.
  EXPECT_EQ(last.result, Json(JsonArray{std::string(59, 'c'), omitted, "", "six...", omitted}));
  EXPECT_EQ(last.result_for_assistant, std::nullopt);
}

}  // namespace
}  // namespace brask
