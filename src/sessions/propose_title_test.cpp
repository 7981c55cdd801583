/*
 * Feeds read_title_answer() replies with thoughts, labels, quotes and markdown around the title,
 * or with no title in them.
 */
#include "sessions/propose_title.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(ProposeTitle, TakesTheTitleOutOfWhatAModelSays) {
  const std::pair<const char*, const char*> cases[] = {
      {"Mend the build", "Mend the build"},
      {"<think>Title: x</think>\n\n**Title:** \"Mend  the build.\"", "Mend the build"},
      {"# 标题：《修复构建》。", "修复构建"},
      {"- 'Session title: Title: Build'", "Build"},
      {"A title that is far too long", "A title that is far"},
      {"<think>It never ends", ""},
      {" \n\"\"\n", ""},
  };
  for (const auto& [answer, title] : cases) {
    // "A title that is far" has exactly 19 characters. Nothing and an empty title look alike here.
    EXPECT_EQ(read_title_answer(answer, 19).value_or(""), title) << answer;
  }
}

}  // namespace
}  // namespace brask
