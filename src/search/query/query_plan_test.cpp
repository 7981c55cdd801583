#include "search/query/query_plan.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <random>

#include "search/query/verifier.h"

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
  EXPECT_THAT(plan("ab*cd"), ElementsAre(Literals{"acd"}, Literals{"ab", "cd"}));
  EXPECT_THAT(plan("ab?cd"), ElementsAre(Literals{"acd"}, Literals{"abcd"}));
  // Of two ways the one that asks for less is enough.
  EXPECT_THAT(plan("(abc)?abd"), ElementsAre(Literals{"abd"}));
  // Bytes that are no characters look different in an index.
  EXPECT_THAT(plan(R"((?-u)foo\xC3[\x80-\xFF]bar)"), ElementsAre(Literals{"foo", "bar"}));
}

TEST(QueryPlan, KnowsWhenAnyDocumentMayMatch) {
  std::string many = "w0";
  for (int i = 1; i < 128; ++i) many += "|w" + std::to_string(1000 + i);
  EXPECT_EQ(plan(many).size(), 128);
  for (const std::string& pattern :
       {many + "|x", std::string("foo|"), std::string("(foo)*"), std::string(R"(\w+)"),
        std::string("(ab|cd|ef|gh)(ij|kl|mn|op)(qr|st|uv|wx)(yz|za|zb|zc)")}) {
    EXPECT_THAT(plan(pattern), IsEmpty()) << pattern;
  }
}

// Makes patterns and texts of few pieces, so that many match.
class Random {
 public:
  std::string pattern(int depth = 3) {
    std::string pattern;
    for (int parts = 1 + pick(3); parts > 0; --parts) {
      std::string part;
      switch (depth > 0 ? pick(8) : 0) {
        case 1:
          part = one_of({".", R"(\w)", "[a-c]", R"(\b)", "[^x]", "(?-u:[\\x80-\\xFF])", R"(\s?)"});
          break;
        case 2:
          part = "(" + this->pattern(depth - 1) + "|" + this->pattern(depth - 1) + ")";
          break;
        case 3:
          part = "(?i:" + this->pattern(depth - 1) + ")";
          break;
        case 4:
          part = "(?:" + this->pattern(depth - 1) + ")" + one_of({"?", "*", "+", "{2}", "{0,2}"});
          break;
        default:
          part = text(1);
      }
      pattern += part;
    }
    return pattern;
  }

  std::string text(int words) {
    std::string text;
    for (; words > 0; --words) {
      text += one_of({"foo", "Foo", "bar", "a", "b", "abc", "_", " ", "1", "K", "\u212a", "ſ", "é",
                      "É", "σς", "ΣΑ", "日本", "İ", "ß"});
    }
    return text;
  }

  int pick(int count) { return std::uniform_int_distribution(0, count - 1)(engine_); }
  std::string one_of(const std::vector<std::string>& choices) {
    return choices[static_cast<std::size_t>(pick(static_cast<int>(choices.size())))];
  }

 private:
  std::mt19937 engine_{1};
};

TEST(QueryPlan, NeverMissesADocumentThatMatches) {
  Random random;
  int matches = 0, selective = 0;
  for (int round = 0; round < 400; ++round) {
    QueryConfig query{.pattern = random.pattern(), .case_insensitive = random.pick(3) == 0};
    if (random.pick(5) == 0) query.patterns = {random.pattern(2), random.pattern(2)};
    if (random.pick(8) == 0) query.fixed_strings = true;
    const RegexTree tree = tree_of(query);
    const TokenizerOptions options{.min_sparse_len = random.pick(2) ? 3u : 4u,
                                   .mode = TokenizerMode(random.pick(4) != 0)};
    const QueryPlan plan = QueryPlan::build(tree, options);
    Verifier verifier(query, tree);
    DocumentTerms document(options);
    for (int texts = 0; texts < 20; ++texts) {
      std::string text = random.text(12);
      if (random.pick(4) == 0) text.insert(text.size() / 2, "\xE2\x82");
      if (verifier.verify(text).matched_lines == 0) continue;
      ++matches;
      selective += !plan.branches.empty();
      auto terms = document.of(text);
      std::ranges::sort(terms);
      EXPECT_TRUE(plan.may_match(text)) << query.pattern << "\n" << text;
      EXPECT_TRUE(plan.branches.empty() ||
                  std::ranges::any_of(plan.branches,
                                      [&](const QueryPlan::Branch& branch) {
                                        return std::ranges::includes(terms, branch.terms);
                                      }))
          << query.pattern << "\n"
          << text;
    }
  }
  // The test would be worth nothing without them.
  EXPECT_GT(matches, 1000);
  EXPECT_GT(selective, 200);
}

}  // namespace
}  // namespace brask::search
