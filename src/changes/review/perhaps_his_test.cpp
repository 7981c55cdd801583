#include "changes/review/perhaps_his.h"

#include <gtest/gtest.h>

#include "base/text/joined.h"

namespace brask {
namespace {

// Seconds, in which commands of any length came and went.
TEST(PerhapsHis, TellsAHandFromAProgram) {
  using Changes = std::vector<std::pair<const char*, double>>;
  Changes formatter = {{"notes", 2}};
  for (int i = 0; i < 30; ++i) formatter.emplace_back("src/a.c", 5 + 0.3 * i);
  for (const auto& [changes, his] : std::vector<std::pair<Changes, std::string>>{
           {{{"tests/test_price.py", 3}}, "tests/test_price.py"},
           {{{"a", 3}, {"b", 3.1}, {"a", 8}}, "a b"},  // all that he has open
           {{{"package-lock.json", 9.8}, {"notes", 9.7}}, "notes package-lock.json"},
           // A function gets another name in his editor.
           {{{"1", 5}, {"2", 5}, {"3", 5.1}, {"4", 5.1}, {"notes", 5.6}}, "notes 1 2 3 4"},
           {formatter, "notes"}}) {
    std::vector<ChangeBeside> all;
    for (const auto& [path, second] : changes) {
      all.push_back({path, static_cast<std::uint64_t>(second * 1000)});
    }
    EXPECT_EQ(joined(perhaps_his(all), " "), his);
  }
}

}  // namespace
}  // namespace brask
