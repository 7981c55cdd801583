/*
 * Holds the terms of documents and literals against slow but plain reckonings. One test rebuilds
 * the sparse n-grams straight from their definition, another puts random literals into random
 * documents and looks for their terms there, and the rest pin down small cases by hand. The random
 * numbers start from fixed seeds, so a failing round comes again on the next run.
 */
#include "search/index/terms.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <random>
#include <set>

#include "base/text/case_fold.h"
#include "base/text/utf8.h"
#include "search/index/crc32.h"

namespace brask::search {
namespace {

std::set<Term> document_terms(std::string_view text, TokenizerOptions options = {}) {
  DocumentTerms terms(options);
  terms.of("Something else that came before, and leaves no trace");
  const std::vector<Term>& found = terms.of(text);
  std::set<Term> each(found.begin(), found.end());
  EXPECT_EQ(each.size(), found.size()) << "a term comes twice";
  return each;
}

std::set<Term> sums_of(std::initializer_list<std::string_view> texts) {
  std::set<Term> sums;
  for (const std::string_view text : texts) sums.insert(crc32(text));
  return sums;
}

std::string random_text(std::mt19937& random, std::size_t length) {
  // Few characters, so that pairs repeat and weigh the same.
  static constexpr std::u32string_view kCharacters = U"abcABC_ 1\nxSsſKkKéÉΣσςßẞ中😀";
  std::string text;
  while (length-- > 0) append_utf8(text, kCharacters[random() % kCharacters.size()]);
  return text;
}

TEST(Terms, are_the_sparse_ngrams_of_their_definition) {
  std::mt19937 random(1);
  for (int round = 0; round < 300; ++round) {
    std::string folded;
    fold_case(random_text(random, random() % 40), folded);
    const TokenizerOptions options{.min_sparse_len = 3, .max_sparse_len = 3 + random() % 8};
    std::set<Term> expected;
    const std::size_t length = count_characters(folded);
    for (std::size_t start = 0; start < length; ++start) {
      // Three characters make two pairs, which are both ends with nothing between them, so each
      // piece of three is a term.
      for (std::size_t size = 3; size <= options.max_sparse_len && start + size <= length; ++size) {
        const std::string_view piece =
            first_characters(last_characters(folded, length - start), size);
        std::vector<std::uint32_t> weights;
        for (std::size_t pair = 0; pair + 2 <= size; ++pair) {
          weights.push_back(crc32(first_characters(last_characters(piece, size - pair), 2)));
        }
        const std::uint32_t ends = std::min(weights.front(), weights.back());
        // A pair inside that weighs just as much as the lighter end already rules the piece out.
        if (std::all_of(weights.begin() + 1, weights.end() - 1,
                        [&](std::uint32_t inner) { return inner < ends; })) {
          expected.insert(crc32(piece));
        }
      }
    }
    // The text is folded already; this holds only if folding it a second time changes nothing.
    EXPECT_EQ(document_terms(folded, options), expected) << folded;
  }
}

// What the index relies on: no document that has a literal is ever passed over.
TEST(Terms, of_a_literal_are_terms_of_every_document_that_has_it) {
  std::mt19937 random(2);
  for (int round = 0; round < 2000; ++round) {
    // The least length is 2 to 5 and the greatest 2 to 10, so the least can be above the greatest;
    // no document may be missed then either.
    const TokenizerOptions options{
        .min_sparse_len = 2 + random() % 4,
        .max_sparse_len = 2 + random() % 9,
        .mode = random() % 4 ? TokenizerMode::sparse_ngram : TokenizerMode::trigram};
    const std::string literal = random_text(random, random() % 12);
    // The byte before the literal is no UTF-8, so the literal must keep its terms behind a broken
    // character as well.
    const std::string document =
        random_text(random, random() % 20) + "\xFF" + literal + random_text(random, random() % 20);
    EXPECT_THAT(document_terms(document, options),
                testing::IsSupersetOf(all_query_posting_terms(literal, options)))
        << literal << " in " << document;
    EXPECT_THAT(all_query_posting_terms(literal, options),
                testing::IsSupersetOf(collect_query_posting_terms(literal, options)));
  }
}

TEST(Terms, of_a_literal_are_few) {
  const std::string literal = "a_rather_long_identifier_of_a_function";
  const auto asked = collect_query_posting_terms(literal, {});
  // The literal has 38 characters and an n-gram at most 8, so at least 38 / 8 = 4 terms are
  // wanted.
  EXPECT_GE(asked.size(), literal.size() / 8);
  EXPECT_LT(asked.size(), document_terms(literal).size() / 2);
  EXPECT_THAT(collect_query_posting_terms("ab", {}), testing::IsEmpty());
}

TEST(Terms, of_identifiers_without_an_ngram_are_trigrams) {
  const TokenizerOptions options{.min_sparse_len = 4, .max_sparse_len = 4};
  // The pair in the middle of "abcd" is heavier than one at its ends; not so in "able".
  const auto weight = [](std::string_view pair) { return crc32(pair); };
  ASSERT_GE(weight("bc"), std::min(weight("ab"), weight("cd")));
  EXPECT_EQ(document_terms("abcd", options), sums_of({"abc", "bcd"}));
  // Three characters are fewer than min_sparse_len, so not even the trigram "abc" is a term here.
  EXPECT_EQ(document_terms("abc", options), sums_of({}));
}

TEST(Terms, in_trigram_mode_are_the_bytes) {
  const TokenizerOptions options{.mode = TokenizerMode::trigram};
  // The first byte is the lowest: "abc" is 61 62 63 and gives 0x636261. The folded text has four
  // trigrams, but "abc" comes twice.
  EXPECT_EQ(document_terms("ABCabc", options), (std::set<Term>{0x636261, 0x616362, 0x626163}));
  EXPECT_EQ(document_terms("ab", options), std::set<Term>{});
}

TEST(FoldCase, makes_equal_what_a_search_without_case_takes_for_equal) {
  const auto fold = [](std::string_view text) {
    std::string folded;
    fold_case(text, folded);
    return folded;
  };
  // In the last case a lone \xC3 becomes U+FFFD without swallowing the "(" behind it, and the
  // three bytes of a cut-off character become a single U+FFFD.
  for (const auto& [text, folded] : std::vector<std::pair<std::string, std::string>>{
           {"AZ[az", "az[az"},
           {"\u212A\u017F", "ks"},                        // Kelvin and long s
           {"\u03A3\u03C2\u03C3", "\u03C3\u03C3\u03C3"},  // sigma, also at the end of a word
           {"\u1E9E\u00DF\u0130", "\u00DF\u00DF\u0130"},  // one character stays one
           {"\u13A0\uAB70\U0001E900", "\u13A0\u13A0\U0001E922"},
           {"a\xC3(\xF0\x9F\x98", "a\uFFFD(\uFFFD"},
       }) {
    EXPECT_EQ(fold(text), folded);
  }
}

}  // namespace
}  // namespace brask::search
