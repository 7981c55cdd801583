/*
 * Splits text into words and compares texts by them, cuts texts to a length, and makes titles,
 * slugs and masked secrets. Two kinds of splitting feed the rest: `tokens_in_order` gives
 * lower-case words for comparing, which `tokens_of` sorts and makes unique, while `pieces_of`
 * keeps what stands between spaces, for queries. The comparisons that take Tokens walk both lists
 * in step, so they need them as `tokens_of` returns them. `says_it_already` also needs the order
 * in the text, and splits again for it.
 */
#include "memory/records/words.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "base/crypto/hash.h"
#include "base/text/ascii.h"
#include "base/text/composed.h"
#include "base/text/contains_any.h"
#include "base/text/device_name.h"
#include "base/text/first_bytes.h"
#include "base/text/lower_case.h"
#include "base/text/shortened.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/text/word_character.h"

namespace brask {

namespace {

// Whether a word may make the opposite of what is said without it.
bool turns_meaning(std::string_view token) {
  constexpr std::array<std::string_view, 16> kWords{
      "no",  "not",    "never",   "none", "neither", "nor",  "without", "except",
      "don", "cannot", "instead", "only", "unless",  "stop", "avoid",   "former"};
  constexpr std::array<std::string_view, 7> kSigns{"不", "没", "别", "勿", "非", "无", "未"};
  // Words must match as a whole, so "notable" is harmless, but a sign counts anywhere in a token,
  // as a Chinese token can be a whole run of characters.
  return std::ranges::find(kWords, token) != kWords.end() || contains_any(token, kSigns);
}

std::string to_text(std::u32string_view characters) {
  std::string text;
  for (const char32_t c : characters) append_utf8(text, c);
  return text;
}

void add_once(std::vector<std::string>& all, std::string text) {
  if (std::ranges::find(all, text) == all.end()) all.push_back(std::move(text));
}

// Pieces between white space, without the punctuation around them.
std::vector<std::string> pieces_of(std::string_view query) {
  std::vector<std::string> pieces;
  const std::string line = composed(one_line(query));
  for (std::size_t at = 0; at < line.size();) {
    const std::size_t end = std::min(line.find(' ', at), line.size());
    // Only the ends are stripped: "(foo.bar)," becomes "foo.bar". A piece of nothing but
    // punctuation ends up empty and is left out.
    std::u32string piece = characters_of(std::string_view(line).substr(at, end - at));
    while (!piece.empty() && !is_in_word(piece.back())) piece.pop_back();
    const auto first = std::ranges::find_if(piece, is_in_word);
    if (first != piece.end()) pieces.push_back(to_text(piece.substr(first - piece.begin())));
    at = end + 1;
  }
  return pieces;
}

// As they stand in the text.
std::vector<std::string> tokens_in_order(std::string_view text) {
  std::vector<std::string> tokens;
  std::u32string word, run;
  const auto end_word = [&] {
    if (!word.empty()) tokens.push_back(lower_case(to_text(word)));
    word.clear();
  };
  const auto end_run = [&] {
    if (!run.empty()) tokens.push_back(to_text(run));
    // Chinese has no spaces between words, so overlapping pairs stand in for them: "东京都" gives
    // itself, "东京" and "京都". That way a shorter word is found inside a longer run.
    for (std::size_t at = 0; at + 1 < run.size(); ++at) {
      tokens.push_back(to_text(std::u32string_view(run).substr(at, 2)));
    }
    run.clear();
  };
  for (const char32_t c : characters_of(composed(text))) {
    if (is_cjk(c)) {
      end_word();
      run += c;
    } else {
      end_run();
      // Hyphen and underscore hold a word together, so "auto-digest" is one token.
      if (is_in_word(c) || c == '-' || c == '_') {
        word += c;
      } else {
        end_word();
      }
    }
  }
  end_word();
  end_run();
  return tokens;
}

}  // namespace

Tokens tokens_of(std::string_view text) {
  Tokens tokens = tokens_in_order(text);
  std::ranges::sort(tokens);
  tokens.erase(std::ranges::unique(tokens).begin(), tokens.end());
  return tokens;
}

float token_similarity(const Tokens& a, const Tokens& b) {
  if (a.empty() || b.empty()) return 0;
  std::size_t shared = 0;
  for (auto left = a.begin(), right = b.begin(); left != a.end() && right != b.end();) {
    if (const int order = left->compare(*right); order == 0) {
      // Both lists are sorted, so one pass finds what they share: on a match both move on,
      // otherwise the one with the smaller token.
      ++shared, ++left, ++right;
    } else {
      ++(order < 0 ? left : right);
    }
  }
  const auto common = static_cast<float>(shared);
  // The braces matter: with a list, minmax returns values; with two plain arguments it would
  // return references to temporaries that are already gone.
  const auto [smaller, larger] = std::minmax({a.size(), b.size()});
  const float jaccard = common / static_cast<float>(a.size() + b.size() - shared);
  // One that says the same and a little more counts as the same.
  constexpr std::size_t kFewest = 3;
  // With 4 and 6 tokens and 4 shared, Jaccard is 4/6, but the overlap is 4/4, so the result is 1.
  // Fewer than three shared words, or one text more than twice as long, leave only Jaccard, lest a
  // short phrase equal any text that contains it.
  const bool comparable = shared >= kFewest && 2 * smaller >= larger;
  const float overlap = comparable ? common / static_cast<float>(smaller) : 0;
  return std::min(std::max(jaccard, overlap), 1.0F);
}

bool has_all_words(const Tokens& known, const Tokens& text, float least) {
  // Not symmetric: `known` may say more than `text`, but not less. A `least` of 0 switches the
  // threshold off, since the similarity is never below it.
  if (token_similarity(known, text) < least || !std::ranges::includes(known, text)) return false;
  // "Never push to main" has all of "push to main".
  std::vector<std::string> more;
  std::ranges::set_difference(known, text, std::back_inserter(more));
  return std::ranges::none_of(more, turns_meaning);
}

bool says_it_already(std::string_view known, std::string_view text, float least) {
  if (!has_all_words(tokens_of(known), tokens_of(text), least)) return false;
  const auto there = tokens_in_order(known);
  auto at = there.begin();
  return std::ranges::all_of(tokens_in_order(text), [&](const std::string& token) {
    // Each search starts behind the last match, so the words must come in the same order, with
    // others between them allowed. "Spaces beat tabs" doesn't say "tabs beat spaces": after "tabs"
    // nothing is left in which to find "beat".
    at = std::find(at, there.end(), token);
    return at != there.end() && (++at, true);
  });
}

float cosine_similarity(std::span<const float> a, std::span<const float> b) {
  if (a.size() != b.size() || a.empty()) return 0;
  float product = 0, a_squares = 0, b_squares = 0;
  for (std::size_t at = 0; at < a.size(); ++at) {
    product += a[at] * b[at];
    a_squares += a[at] * a[at];
    b_squares += b[at] * b[at];
  }
  constexpr float kNothing = std::numeric_limits<float>::epsilon();
  // A vector of almost no length has no direction, and dividing by it would give nonsense. The
  // clamp below catches rounding that goes slightly past 1.
  if (a_squares <= kNothing || b_squares <= kNothing) return 0;
  return std::clamp(product / (std::sqrt(a_squares) * std::sqrt(b_squares)), -1.0F, 1.0F);
}

std::vector<std::string> query_terms(std::string_view query) {
  std::vector<std::string> terms;
  // Terms keep their case and the order in which they first appear.
  for (std::string& piece : pieces_of(query)) add_once(terms, std::move(piece));
  return terms;
}

std::vector<std::string> query_tokens(std::string_view query) {
  std::vector<std::string> tokens;
  for (const std::string& piece : pieces_of(query)) {
    for (std::string& token : tokens_of(piece)) {
      if (std::ranges::any_of(characters_of(token), is_in_word)) {
        add_once(tokens, std::move(token));
      }
    }
  }
  // A query of signs alone, such as "--", has no pieces; its raw tokens are better than nothing to
  // search for.
  return tokens.empty() ? tokens_of(query) : tokens;
}

std::string cut_characters(std::string_view text, std::size_t most) {
  // `most` has to be at least 1 for a text that isn't empty, as 0 - 1 would wrap to a huge length.
  return count_characters(text) <= most ? std::string(text) : shortened(text, most - 1);
}

std::string cut_bytes(std::string_view text, std::size_t most, std::string_view end) {
  if (text.size() <= most) return std::string(text);
  // `end` counts towards the limit: with 10 bytes and a 3-byte end, at most 7 of the text remain.
  // If the end alone is too long, it is cut itself, and the empty end stops the recursion there.
  if (end.size() > most) return cut_bytes(end, most, "");
  return std::string(first_bytes(text, most - end.size())) + std::string(end);
}

std::string title_of(std::string_view text) {
  constexpr std::size_t kLongest = 72;
  const std::string line = one_line(text);
  if (line.empty()) return "Memory";
  std::size_t end = line.size();
  for (const std::string_view stop : {".", "!", "?", "。", "！", "？"}) {
    // The earliest of all stops wins, whichever it is, and stays in the title. Its size is added
    // because the full-width ones take several bytes.
    if (const std::size_t at = line.find(stop); at != line.npos)
      end = std::min(end, at + stop.size());
  }
  return cut_characters(trim(std::string_view(line).substr(0, end)), kLongest);
}

std::string slug_of(std::string_view text) {
  constexpr std::size_t kLongest = 64, kHash = 8;
  std::string slug;
  std::size_t characters = 0;
  bool apart = false;
  for (const char32_t c : characters_of(text)) {
    if (!is_cjk(c) && (c >= 0x80 || !is_in_word(c))) {
      apart = true;
      continue;
    }
    // The hyphen is written only when another usable character follows, so a run of signs gives
    // one, and none leads: "Plan B: next" becomes "plan-b-next".
    if (apart && !slug.empty()) slug += '-', ++characters;
    apart = false;
    // Checked after the hyphen, which counts as well, so the slug can end in one here; the loop
    // below takes it off.
    if (characters >= kLongest) break;
    append_utf8(slug, c < 0x80 ? static_cast<char32_t>(to_lower(static_cast<char>(c))) : c);
    ++characters;
  }
  while (slug.ends_with('-')) slug.pop_back();
  // The hash of the whole text keeps apart texts that have no usable character. It also sets apart
  // names reserved for devices, such as "con" on Windows, which can't serve as file names.
  if (slug.empty()) return "topic-" + sha256_hex(text, kHash);
  if (is_device_name(slug)) return "topic-" + slug + "-" + sha256_hex(text, kHash);
  return slug;
}

std::string masked(std::string_view secret) {
  constexpr std::size_t kHiddenWhole = 8;
  if (secret.empty()) return "";
  // Always eight dots, so not even the length of a short secret shows. From nine characters on,
  // six are shown: "abcdefghi" becomes "ab…fghi".
  if (count_characters(secret) <= kHiddenWhole) return "••••••••";
  return std::string(first_characters(secret, 2)) + "…" + std::string(last_characters(secret, 4));
}

}  // namespace brask
