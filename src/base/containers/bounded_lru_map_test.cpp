/*
 * Takes one map of capacity two past its limit twice, and checks which key had to go.
 */
#include "base/containers/bounded_lru_map.h"

#include <gtest/gtest.h>

#include <string>

namespace brask {
namespace {

TEST(BoundedLruMap, DropsWhatWasUsedLongestAgo) {
  BoundedLruMap<std::string, int> map(2);
  map.put("a", 1);
  map.put("b", 2);
  // Moves a behind b, so the next put finds b in front and drops it.
  map.put("a", 3);
  map.put("c", 4);
  EXPECT_EQ(map.find("b"), nullptr);
  ASSERT_NE(map.find("a"), nullptr);
  EXPECT_EQ(*map.find("a"), 3);  // which was no use
  map.touch("a");
  map.put("d", 5);
  EXPECT_EQ(map.find("c"), nullptr);
  EXPECT_EQ(map.size(), 2u);
  EXPECT_EQ(map.begin()->first, "a");
  EXPECT_TRUE(map.erase("a"));
  EXPECT_FALSE(map.erase("a"));
}

}  // namespace
}  // namespace brask
