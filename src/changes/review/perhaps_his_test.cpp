#include "changes/review/perhaps_his.h"

#include <gtest/gtest.h>

#include "base/text/joined.h"

namespace brask {
namespace {

// Seconds. One command ran from 0 to 10, another one came and went at 12.
TEST(PerhapsHis, TellsAHandFromAProgram) {
  constexpr std::uint64_t kBegin = 1'700'000'000'000;
  const std::vector<ToolSpan> tools = {{kBegin, kBegin + 10'000},
                                       {kBegin + 12'000, kBegin + 12'100}};
  using Changes = std::vector<std::pair<const char*, double>>;
  Changes formatter = {{"notes", 2}};
  for (int i = 0; i < 30; ++i) formatter.emplace_back("src/a.c", 5 + 0.3 * i);
  for (const auto& [changes, his] : std::vector<std::pair<Changes, std::string>>{
           {{{"tests/test_price.py", 3}}, "tests/test_price.py"},
           {{{"a", 3}, {"b", 3.1}, {"a", 8}}, "a b"},  // all that he has open
           {{{"started.log", 0.1}, {"notes", 9.7}, {"package-lock.json", 9.9}}, "notes"},
           {{{"corrected", 9.9}}, "corrected"},
           {{{"corrected", 12}, {"out.csv", 12.1}}, ""},
           // A function gets another name in his editor.
           {{{"1", 5}, {"2", 5}, {"3", 5.1}, {"4", 5.1}, {"notes", 5.6}}, "notes 1 2 3 4"},
           {formatter, "notes"}}) {
    std::vector<ChangeBeside> all;
    for (const auto& [path, second] : changes) {
      all.push_back({path, kBegin + static_cast<std::uint64_t>(second * 1000),
                     std::string_view(path) == "corrected"});
    }
    EXPECT_EQ(joined(perhaps_his(all, tools), " "), his);
  }
}

}  // namespace
}  // namespace brask
