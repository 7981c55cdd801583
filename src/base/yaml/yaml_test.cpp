/*
 * Checks how scalars get their types, that a small text can't unfold into a huge value, and where
 * front matter ends and the body begins.
 */
#include "base/yaml/yaml.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(Yaml, ReadsScalarsAsWhatTheyLookLike) {
  // Compared as written JSON, where the types can be seen: 1 differs from "1", and 1e3 appears as
  // 1000.0. The tag !!str and the block behind "|" keep 12 a text.
  EXPECT_EQ(write_json(parse_yaml("a: 1\nb: '1'\nc: [true, ~, no, -7, 1.5, 1e3, x1, .5, \"\"]\n"
                                  "d:\n  - e: f g\nh: 18446744073709551615\ni: nan\nj: 2024-01-02\n"
                                  "k: [0x1F, 0o17, 0xG, !!str 12]\nl: |\n  12\n")),
            R"({"a":1,"b":"1","c":[true,null,"no",-7,1.5,1000.0,"x1",0.5,""],)"
            R"("d":[{"e":"f g"}],"h":18446744073709551615,"i":"nan","j":"2024-01-02",)"
            R"("k":[31,15,"0xG","12"],"l":"12\n"})");
}

// Each list names the one before it ten times, so the last would unfold into 10^12 texts. The
// lists a0 to a3 and the root take 12,345 nodes; a4 alone needs 111,111 and passes the limit.
TEST(Yaml, DoesNotGrowWithoutEnd) {
  std::string text = "a0: &a0 [x,x,x,x,x,x,x,x,x,x]\n";
  for (int i = 1; i < 12; ++i) {
    const std::string last = "*a" + std::to_string(i - 1);
    text += "a" + std::to_string(i) + ": &a" + std::to_string(i) + " [";
    for (int j = 0; j < 10; ++j) text += last + " ,";
    text += "]\n";
  }
  EXPECT_THROW(parse_yaml(text), Failure);
}

TEST(FrontMatter, StandsBetweenTwoLines) {
  const std::vector<std::pair<std::string, std::string>> cases = {
      {"---\nname: x\n---\n\n  Body \n", R"({"name":"x"}|Body )"
                                         "\n"},
      {"\uFEFF---\r\nname: x\r\n---\r\nBody", R"({"name":"x"}|Body)"},
      {"---\nname: x\n--- more", R"({"name":"x"}|more)"},
      {"\n---\nname: x\n---\n", "Failed to capture content"},
      {"---\nname: x\n", "Failed to capture content"},
      {"---\na: [\n---\n", "Failed to parse YAML: "},
  };
  // Results and failures go into the same string, so one table serves for both.
  for (const auto& [text, expected] : cases) {
    std::string found;
    try {
      const auto [values, body] = split_front_matter(text);
      found = write_json(values) + "|" + body;
    } catch (const Failure& failure) {
      found = failure.what();
    }
    // Only the beginning is compared, because the library's own words follow the last message.
    EXPECT_THAT(found, testing::StartsWith(expected)) << text;
  }
}

}  // namespace
}  // namespace brask
