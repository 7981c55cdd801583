#include "changes/review/perhaps_his.h"

#include <gtest/gtest.h>

#include "base/text/joined.h"

namespace brask {
namespace {

// Seconds. One command ran from 0 to 20, another one began at 22.
TEST(PerhapsHis, TellsAHandFromAProgram) {
  constexpr std::uint64_t kBegin = 1'700'000'000'000;
  const std::vector<ToolSpan> tools = {{kBegin, kBegin + 20'000},
                                       {kBegin + 22'000, kBegin + 22'300}};
  using Changes = std::vector<std::pair<const char*, double>>;
  Changes formatter = {{"notes", 2}};
  for (int i = 0; i < 30; ++i) formatter.emplace_back("src/a.c", 5 + 0.3 * i);
  for (const auto& [changes, his] : std::vector<std::pair<Changes, std::string>>{
           {{{"b", 3.1}, {"a", 3}, {"a", 8}}, "a b"},  // all that he has open
           {{{"started.log", 0.1}, {"notes", 9}, {"out.csv", 22.2}, {"after it", 22.4}},
            "notes after it"},
           // A function gets another name in his editor.
           {{{"1", 5}, {"2", 5}, {"3", 5.1}, {"notes", 5.6}}, "notes 1 2 3"},
           {formatter, "notes src"}}) {
    std::vector<ChangeBeside> all;
    for (const auto& [path, second] : changes) {
      all.push_back({path, kBegin + static_cast<std::uint64_t>(second * 1000)});
    }
    EXPECT_EQ(joined(perhaps_his(all, tools), " "), his);
  }
}

}  // namespace
}  // namespace brask
