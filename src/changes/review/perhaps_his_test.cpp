#include "changes/review/perhaps_his.h"

#include <gtest/gtest.h>

#include "base/text/joined.h"

namespace brask {
namespace {

// Seconds.
TEST(PerhapsHis, TellsAHandFromAProgram) {
  using Changes = std::vector<std::pair<const char*, double>>;
  Changes formatter = {{"notes", 2}};
  for (int i = 0; i < 30; ++i) formatter.emplace_back("src/a.c", 5 + 0.3 * i);
  for (const auto& [changes, his] : std::vector<std::pair<Changes, std::string>>{
           {{{"b", 3.1}, {"a", 3}, {"a", 8}}, "a b"},  // all that he has open
           {formatter, "notes src"}}) {
    std::vector<ChangeBeside> all;
    for (const auto& [path, second] : changes) {
      all.push_back({path, static_cast<std::uint64_t>(second * 1000)});
    }
    EXPECT_EQ(joined(perhaps_his(all), " "), his);
  }
}

}  // namespace
}  // namespace brask
