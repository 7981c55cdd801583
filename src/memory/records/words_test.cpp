/*
 * Pins down the word helpers with fixed texts: when one text makes another superfluous, how a text
 * falls into tokens, and how texts are cut and named.
 */
#include "memory/records/words.h"

#include <gmock/gmock.h>

namespace brask {
namespace {

using testing::ElementsAre;

TEST(Words, SayAllThatAnotherTextSays) {
  // The pairs marked false share at least four fifths of their words. What differs is one word, a
  // number, a missing "Never" or, with the two ports, only the order.
  const std::tuple<const char*, const char*, bool> cases[] = {
      {"Money is always stored in whole cents", "Money is stored in whole cents", true},
      {"The long nightly job of the shop copies all orders to staging",
       "The long nightly job of the shop copies all orders to production", false},
      {"The service allows 250 requests per minute", "The service allows 100 requests per minute",
       false},
      {"Never push to the main branch", "Push to the main branch", false},
      {"The API listens on port 8080 and the UI on port 3000",
       "The API listens on port 3000 and the UI on port 8080", false},
  };
  for (const auto& [known, text, says] : cases) {
    EXPECT_EQ(says_it_already(known, text, 0.8F), says) << text;
  }
}

TEST(Tokens, AreWordsAndPairsOfCharacters) {
  EXPECT_THAT(tokens_of("Hello, World! hello Foo-bar_baz"),
              ElementsAre("foo-bar_baz", "hello", "world"));
  // The run of three characters gives itself and its two pairs, in sorted order.
  EXPECT_THAT(tokens_of("AI数据库"), ElementsAre("ai", "据库", "数据", "数据库"));
  EXPECT_THAT(tokens_of("हिन्दी भाषा"), ElementsAre("भाषा", "हिन्दी"));
  EXPECT_FLOAT_EQ(token_similarity({"a", "b", "c"}, {"a", "b", "c", "d"}), 1);
  // Three shared words count in full against four, but only as 3 of 7 here.
  EXPECT_FLOAT_EQ(token_similarity({"a", "b", "c"}, {"a", "b", "c", "d", "e", "f", "g"}), 3.0F / 7);
}

TEST(Words, AreCutAndNamedAlike) {
  EXPECT_EQ(title_of("Fix the build.  Then deploy."), "Fix the build.");
  // "é" takes two bytes, so a cut after two would split it.
  EXPECT_EQ(cut_bytes("aé", 2, ""), "a");
  EXPECT_EQ(cut_bytes("abcdef", 5, "..."), "ab...");
  EXPECT_EQ(cut_characters("abcdef", 4), "abc…");
  EXPECT_EQ(slug_of("Café au lait!"), "caf-au-lait");
  EXPECT_EQ(slug_of("con").substr(0, 10), "topic-con-");
  EXPECT_EQ(slug_of("???").size(), 14U);
  EXPECT_THAT(query_terms("Cache, cache (Cache)"), ElementsAre("Cache", "cache"));
}

}  // namespace
}  // namespace brask
