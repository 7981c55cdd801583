/*
 * Checks that folding changes old tool outputs in four item formats, and nothing else. One test
 * builds the same output in each format and compares items and sums; the other collects texts that
 * must stay, and expects the items to equal their copy.
 */
#include "agent/history/fold_outputs.h"

#include <gtest/gtest.h>

#include "agent/truncate_middle.h"
#include "base/text/utf8.h"

namespace brask {
namespace {

TEST(FoldAgedToolOutputs, LeavesAnExcerptInEveryFormat) {
  // 5 + 5000 + 3 = 5008 characters, the number that the remark below names.
  const std::string kOutput = "start" + std::string(5000, 'x') + "end";
  const std::string kFolded =
      "[epistemic-decay: aged tool output folded from 5008 chars; full history preserved in "
      "session log]\n" +
      truncate_middle_smart(kOutput, 1200);
  const std::function<Json(const std::string&)> kFormats[] = {
      [](const std::string& output) {
        return Json{{"type", "function_call_output"}, {"call_id", "c"}, {"output", output}};
      },
      [](const std::string& output) {
        return Json{{"role", "tool"}, {"tool_call_id", "c"}, {"content", output}};
      },
      [](const std::string& output) {
        const Json result{{"type", "tool_result"}, {"tool_use_id", "c"}, {"content", output}};
        return Json{{"role", "user"}, {"content", JsonArray{result}}};
      },
      [](const std::string& output) {
        const Json result{{"name", "t"}, {"response", {{"output", output}}}};
        return Json{{"role", "user"}, {"parts", JsonArray{Json{{"functionResponse", result}}}}};
      }};
  for (const auto& item : kFormats) {
    WireItems items = {item(kOutput), item(kOutput)};
    // The limit of 1 leaves the second, equal item untouched: age goes by position.
    const FoldedOutputs folded = fold_aged_tool_outputs(items, 1);
    EXPECT_EQ(items[0], item(kFolded));
    EXPECT_EQ(items[1], item(kOutput));
    EXPECT_EQ(folded.outputs, 1u);
    EXPECT_EQ(folded.characters, kOutput.size() - count_characters(kFolded));
    EXPECT_EQ(fold_aged_tool_outputs(items, 1).outputs, 0u) << "folded twice";
  }
}

TEST(FoldAgedToolOutputs, LeavesWhatIsShortOrNoOutput) {
  std::string wide;
  // 3999 characters of two bytes each in UTF-8 make 7998 bytes: enough for the test of bytes in
  // fold, but one short of 4000 in characters.
  for (int i = 0; i < 3999; ++i) wide += "é";
  const std::string long_text(9000, 'x');
  // The long texts here belong to the user or the assistant, and the 7 and the string among
  // `parts` aren't even objects.
  const WireItems original = {Json{{"role", "tool"}, {"content", wide}},
                              Json{{"role", "user"}, {"content", long_text}},
                              Json{{"role", "assistant"}, {"content", long_text}},
                              Json{{"role", "tool"}, {"content", nullptr}},
                              Json{{"role", "user"}, {"parts", JsonArray{7, long_text}}}};
  WireItems items = original;
  EXPECT_EQ(fold_aged_tool_outputs(items, 100).outputs, 0u);
  EXPECT_EQ(items, original);
}

}  // namespace
}  // namespace brask
