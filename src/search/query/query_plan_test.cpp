/*
 * Tests plans with fixed patterns whose literals are known, with patterns that allow no plan, and
 * with random ones. For the random ones Matcher is the judge: where it finds a line, the text must
 * pass may_match() and have all terms of at least one branch. The opposite isn't tested, because a
 * plan may let through documents that don't match.
 */
#include "search/query/query_plan.h"

#include <gmock/gmock.h>

#include <algorithm>

#include "search/query/random_texts.h"
#include "search/text/matcher.h"

namespace brask::search {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Literals = RequiredLiterals;

std::vector<Literals> plan(const std::string& pattern) {
  return plan_literals(parse_regex(pattern));
}

TEST(QueryPlan, DemandsWhatEveryMatchHolds) {
  EXPECT_THAT(plan("foo|BAR|qux"), ElementsAre(Literals{"foo"}, Literals{"bar"}, Literals{"qux"}));
  EXPECT_THAT(plan(R"(foo\d+\bbar)"), ElementsAre(Literals{"foo", "bar"}));
  EXPECT_THAT(plan("(?i)straße"), ElementsAre(Literals{"straße"}));
  EXPECT_THAT(plan("a(bc|de)f"), ElementsAre(Literals{"abcf"}, Literals{"adef"}));
  // What may be repeated can stand between its neighbours more than once.
  EXPECT_THAT(plan("fo+bar"), ElementsAre(Literals{"fo", "bar"}));
  // Without a "b" its neighbours touch, and after the first "b" there is a gap for more of them.
  EXPECT_THAT(plan("ab*cd"), ElementsAre(Literals{"acd"}, Literals{"ab", "cd"}));
  // There can't be a second "b" here, so no gap follows the first and the text stays whole.
  EXPECT_THAT(plan("ab?cd"), ElementsAre(Literals{"acd"}, Literals{"abcd"}));
  // Of two ways the one that asks for less is enough.
  EXPECT_THAT(plan("(abc)?abd"), ElementsAre(Literals{"abd"}));
  // Bytes that are no characters look different in an index.
  EXPECT_THAT(plan(R"((?-u)foo\xC3[\x80-\xFF]bar)"), ElementsAre(Literals{"foo", "bar"}));
}

TEST(QueryPlan, KnowsWhenAnyDocumentMayMatch) {
  // With "w0" these are 128 ways, just as many as a plan may have. No literal is part of another,
  // as the others all start with "w1" and are of one length, so none is dropped.
  std::string many = "w0";
  for (int i = 1; i < 128; ++i) many += "|w" + std::to_string(1000 + i);
  EXPECT_EQ(plan(many).size(), 128);
  // The first has one way too many, the next three have a way without any literal, and the last
  // has 4 * 4 * 4 * 4 = 256 ways.
  for (const std::string& pattern :
       {many + "|x", std::string("foo|"), std::string("(foo)*"), std::string(R"(\w+)"),
        std::string("(ab|cd|ef|gh)(ij|kl|mn|op)(qr|st|uv|wx)(yz|za|zb|zc)")}) {
    EXPECT_THAT(plan(pattern), IsEmpty()) << pattern;
  }
}

TEST(QueryPlan, CombinesClassesWithTheCaseThatCounts) {
  // If case counted while the classes are combined, the second one would hold only "X", and the
  // plan would demand "xoo", which "boo" doesn't have.
  for (const char* pattern : {"[A-Z&&[a-c]]oo", "[A-X&&[a-cX]]oo"}) {
    const QueryConfig query{.pattern = pattern, .case_insensitive = true};
    EXPECT_TRUE(QueryPlan::build(tree_of(query), {}).may_match("boo")) << pattern;
  }
}

TEST(QueryPlan, NeverMissesADocumentThatMatches) {
  RandomTexts random;
  int matches = 0, selective = 0;
  for (int round = 0; round < 200; ++round) {
    QueryConfig query{.pattern = random.pattern(), .case_insensitive = random.one_in(3)};
    if (random.one_in(5)) query.patterns = {random.pattern(2), random.pattern(2)};
    if (random.one_in(8)) query.fixed_strings = true;
    const TokenizerOptions options{.min_sparse_len = random.one_in(2) ? 3u : 4u,
                                   .mode = TokenizerMode(!random.one_in(4))};
    const QueryPlan plan = QueryPlan::build(tree_of(query), options);
    Matcher matcher(query.patterns.empty() ? std::vector{query.pattern} : query.patterns,
                    {.ignore_case = query.case_insensitive, .fixed_strings = query.fixed_strings});
    DocumentTerms document(options);
    for (int texts = 0; texts < 20; ++texts) {
      std::string text = random.text(12);
      // The first two bytes of a character of three, so that the text isn't valid UTF-8. They may
      // also split a character in the middle of the text.
      if (random.one_in(4)) text.insert(text.size() / 2, "\xE2\x82");
      if (!matcher.next_line(text, 0)) continue;
      ++matches;
      selective += !plan.branches.empty();
      auto terms = document.of(text);
      // std::includes() needs both sides in ascending order, and those of the branches already
      // are.
      std::ranges::sort(terms);
      EXPECT_TRUE(plan.may_match(text)) << query.pattern << "\n" << text;
      EXPECT_TRUE(plan.branches.empty() ||
                  std::ranges::any_of(plan.branches,
                                      [&](const QueryPlan::Branch& branch) {
                                        // A branch whose literals are too short for terms passes
                                        // here with any text.
                                        return std::ranges::includes(terms, branch.terms) &&
                                               std::ranges::includes(terms, branch.more_terms);
                                      }))
          << query.pattern << "\n"
          << text;
    }
  }
  // The test would be worth nothing without them.
  EXPECT_GT(matches, 500);
  // Counts the matches for which the plan did demand something. A plan that is always empty would
  // pass all the checks above.
  EXPECT_GT(selective, 100);
}

}  // namespace
}  // namespace brask::search
