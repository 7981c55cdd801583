/*
 * Checks that versions parse strictly and sort by precedence: every pair from an ascending list
 * must compare as its two indices do.
 */
#include "base/text/semantic_version.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(SemanticVersion, ComesInOrder) {
  // 1.10.0 after 1.2.0 and beta.11 after beta.2 show that numbers compare by value, not as text.
  const char* ordered[] = {"1.0.0-alpha",  "1.0.0-alpha.1", "1.0.0-alpha.beta",
                           "1.0.0-beta.2", "1.0.0-beta.11", "1.0.0-rc.1",
                           "1.0.0",        "1.2.0",         "1.10.0"};
  for (std::size_t i = 0; i < std::size(ordered); ++i) {
    for (std::size_t j = 0; j < std::size(ordered); ++j) {
      EXPECT_EQ(*SemanticVersion::parse(ordered[i]) <=> *SemanticVersion::parse(ordered[j]),
                std::weak_ordering(i <=> j))
          << ordered[i] << " " << ordered[j];
    }
  }
  for (const char* other : {"", "1.2", "1.2.x", "v1.2.3", "1.2.3-", "1.2.3.4", "1.2.3 x"}) {
    EXPECT_FALSE(SemanticVersion::parse(other)) << other;
  }
}

}  // namespace
}  // namespace brask
