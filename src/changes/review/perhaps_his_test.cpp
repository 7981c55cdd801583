#include "changes/review/perhaps_his.h"

#include <gtest/gtest.h>

#include "base/text/joined.h"

namespace brask {
namespace {

// Seconds since the first command began, which ran for ten; another one came and went at 12. He has
// stopped a third one at 20. Of the fourth nobody knows when it has begun since 25.
TEST(PerhapsHis, TellsAHandFromAProgram) {
  constexpr std::uint64_t kBegin = 1'700'000'000'000;
  const std::vector<ToolSpan> tools = {
      {kBegin, kBegin + 10'000},
      {kBegin + 12'000, kBegin + 12'100},
      {.begin = kBegin + 15'000, .end = kBegin + 20'000, .was_stopped = true},
      {.begin = kBegin + 25'000, .end = kBegin + 27'000, .is_late = true}};
  using Changes = std::vector<std::pair<const char*, double>>;
  Changes formatter = {{"notes", 2}};
  for (int i = 0; i < 9; ++i) formatter.emplace_back("src/a.c", 5 + 0.3 * i);
  for (const auto& [changes, his] : std::vector<std::pair<Changes, std::string>>{
           {{{"tests/test_price.py", 3}}, "tests/test_price.py"},
           {{{"a", 3}, {"b", 3.1}, {"a", 8}}, "a b"},  // all that he has open
           {{{"started.log", 0.1}, {"notes", 9.7}, {"package-lock.json", 9.8}}, "notes"},
           {{{"a", 12.05}}, ""},
           {{{"1", 5}, {"2", 5}, {"3", 5.1}, {"4", 5.1}, {"notes", 5.6}}, "notes"},
           {{{"started.log", 15.1}, {"notes", 19.9}}, "notes"},
           {{{"1", 26.9}, {"2", 26.9}, {"3", 26.9}, {"4", 27}, {"later.log", 27.1}}, "1 2 3 4"},
           {formatter, "notes"}}) {
    std::vector<ChangeBeside> all;
    for (const auto& [path, second] : changes) {
      all.push_back({path, kBegin + static_cast<std::uint64_t>(second * 1000)});
    }
    EXPECT_EQ(joined(perhaps_his(all, tools), " "), his);
  }
}

}  // namespace
}  // namespace brask
