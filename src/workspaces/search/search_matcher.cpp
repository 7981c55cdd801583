/*
 * Reads a pattern once and then finds its first match in one line after another. A plain text is
 * looked for byte by byte where case matters or all is ASCII, and otherwise by folded characters.
 * An expression becomes branches of tokens, which are matched from the last token to the first.
 * The constructor also derives landmarks from a looser form of the pattern, by which callers and
 * find() pass over text that can't match. Folding and expressions count in characters, so their
 * results are turned back into bytes.
 */
#include "workspaces/search/search_matcher.h"

#include <algorithm>
#include <utility>

#include "base/failure.h"
#include "base/text/ascii.h"
#include "base/text/case_fold.h"
#include "base/text/utf8.h"
#include "search/text/regex_parser.h"

namespace brask {

namespace {

using search::CharacterSet;
using search::RegexTree;

// Marks a place from which there is no match. It is larger than any place in a line.
constexpr std::size_t kNone = static_cast<std::size_t>(-1);

// The bytes of longer UTF-8 characters have their top bit set, which makes them negative as signed
// char.
bool is_ascii(std::string_view text) {
  return std::ranges::all_of(text, [](char c) { return c >= 0; });
}

// The one letter that has two characters in lower case.
constexpr char32_t kDottedI = 0x130;

char32_t lower_ascii(char32_t c) {
  return c < 0x80 ? static_cast<char32_t>(to_lower(static_cast<char>(c))) : c;
}

// May add two characters for one: U+0130 followed by "S" becomes "i", U+0307, "s". Pattern and
// line both have to go through here to be comparable.
void append_folded(std::u32string& out, char32_t c) {
  if (c == kDottedI) {
    out += U"i\u0307";
  } else {
    out += fold_case(c);
  }
}

const CharacterSet& word_characters() {
  static const CharacterSet all = [] {
    CharacterSet set = *search::unicode_property("alphabetic");
    set.add(*search::unicode_property("number"));
    set.add({{'_', '_'}});
    return set;
  }();
  return all;
}

// ASCII is decided without the set, as this is asked for many characters of a line.
bool is_word(char32_t c) {
  if (c >= 0x80) return word_characters().contains(c);
  const char32_t small = lower_ascii(c);
  return (small >= 'a' && small <= 'z') || (c >= '0' && c <= '9') || c == '_';
}

// Skips the bytes of the form 10xxxxxx, which continue a character: from 0 in "é" it gets to 2.
// `at` has to be within the text.
std::size_t next_character(std::string_view text, std::size_t at) {
  do ++at;
  while (at < text.size() && (text[at] & 0xC0) == 0x80);
  return at;
}

std::size_t bytes_of(char32_t c) { return c < 0x80 ? 1 : c < 0x800 ? 2 : c < 0x10000 ? 3 : 4; }

// The text must not be empty; callers check that first.
char32_t take(std::u32string_view& text) {
  const char32_t c = text.front();
  text.remove_prefix(1);
  return c;
}

}  // namespace

SearchMatcher::SearchMatcher(std::string_view pattern, MatchRules rules)
    : rules_(rules), plain_(pattern), is_ascii_(is_ascii(pattern)) {
  const std::u32string characters = characters_of(pattern);
  if (rules.is_regex) {
    for (const std::u32string& branch : split(characters)) {
      branches_.push_back(read_branch(branch));
    }
    std::vector<RegexTree> trees;
    for (Branch& branch : branches_) {
      trees.push_back(tree_of(branch));
      // A single branch would have the same landmarks as the whole pattern, so find() would ask
      // the same thing twice.
      if (branches_.size() > 1) branch.landmarks = search::Landmarks::of(trees.back());
    }
    landmarks_ = search::Landmarks::of(RegexTree::of_choice(std::move(trees)));
    return;
  }
  if (!rules.case_sensitive) {
    for (const char32_t c : characters) append_folded(folded_, c);
    // Only ASCII letters change here, so the pattern keeps its length in bytes and find_plain can
    // use that for the end of a match.
    if (is_ascii_) plain_ = to_lower(plain_);
    // Two of its characters may be one of the text.
    if (folded_.find(U'\u0307') != folded_.npos) return;
  }
  landmarks_ = search::Landmarks::of(search::literal_tree(pattern, !rules.case_sensitive));
}

// Matches all that the branch does, and more.
RegexTree SearchMatcher::tree_of(const Branch& branch) const {
  // Word boundaries, "^" and "$" are left out, since they only narrow down what matches. "^\bcat$"
  // gives just c, a, t. Landmarks from a tree that is too strict would hide real matches.
  std::vector<RegexTree> parts;
  for (const Token& token : branch.tokens) {
    if (token.is_word_boundary) continue;
    CharacterSet accepted = token.characters, ranges = token.ranges;
    if (!rules_.case_sensitive) {
      // Mirrors accepts(): single characters match in all their cases, ranges only in those of
      // ASCII letters.
      accepted.add_other_cases();
      ranges.add_other_ascii_cases();
    }
    accepted.add(ranges);
    // A negated set is widened to every character. So is an empty one, which a class such as [z-a]
    // leaves.
    if (token.is_negated || accepted.empty()) accepted = {{0, CharacterSet::kLastCharacter}};
    RegexTree part = RegexTree::of_set(std::move(accepted));
    if (token.quantifier != Quantifier::one) {
      RegexTree repeat{.kind = RegexTree::Kind::repeat};
      repeat.min = token.quantifier == Quantifier::one_or_more ? 1 : 0;
      repeat.parts.push_back(std::move(part));
      part = std::move(repeat);
    }
    parts.push_back(std::move(part));
  }
  return RegexTree::of_sequence(std::move(parts));
}

// At each "|" that is neither escaped nor between brackets.
std::vector<std::u32string> SearchMatcher::split(const std::u32string& pattern) {
  // Starts with one branch, so an empty pattern has an empty branch, and "x|" has "x" and an empty
  // one.
  std::vector<std::u32string> branches(1);
  bool in_brackets = false;
  for (std::size_t at = 0; at < pattern.size(); ++at) {
    const char32_t c = pattern[at];
    if (c == '|' && !in_brackets) {
      branches.emplace_back();
      continue;
    }
    if (c == '[') in_brackets = true;
    if (c == ']') in_brackets = false;
    branches.back() += c;
    // The escaped character is copied unseen, so "\|" doesn't split and "\]" doesn't end the
    // brackets. A backslash at the very end stays, for read_branch to refuse.
    if (c == '\\' && at + 1 < pattern.size()) branches.back() += pattern[++at];
  }
  return branches;
}

SearchMatcher::Branch SearchMatcher::read_branch(std::u32string_view text) const {
  Branch branch;
  if (text.starts_with(U'^')) {
    branch.at_start = true;
    text.remove_prefix(1);
  }
  if (text.ends_with(U'$')) {
    const std::u32string_view before = text.substr(0, text.size() - 1);
    // Counts the backslashes right before "$". In "ab\$" there is one, which escapes it, so it
    // stays in the text as a character. In "ab\\$" the two are a pair of their own, and "$" means
    // the end.
    const std::size_t other = before.find_last_not_of(U'\\');
    const std::size_t escapes = before.size() - (other == before.npos ? 0 : other + 1);
    branch.at_end = escapes % 2 == 0;
    if (branch.at_end) text = before;
  }
  while (!text.empty()) {
    const char32_t c = take(text);
    Token token;
    // A token takes its quantifier along below, so one found here has nothing to repeat: it is at
    // the start, behind another as in "a**", or behind \b.
    if (c == '*' || c == '+' || c == '?') {
      throw Failure(std::string("Dangling quantifier '") + static_cast<char>(c) +
                    "' in regex pattern");
    }
    if (c == '.') {
      token = {.ranges = {{'\n', '\n'}, {'\r', '\r'}}, .is_negated = true};
    } else if (c == '[') {
      token = read_class(text);
    } else if (c != '\\') {
      token = single(c);
    } else if (text.empty()) {
      throw Failure("Trailing backslash in regex pattern");
    } else {
      const char32_t escaped = take(text);
      switch (escaped) {
        case 'b':
          branch.tokens.push_back({.is_word_boundary = true});
          continue;  // nothing can repeat it
        case 'd':
          token = {.ranges = {{'0', '9'}}};
          break;
        case 'w':
          token = {.ranges = word_characters()};
          break;
        case 's':
          token = {.ranges = search::white_space()};
          break;
        case 'n':
          token = single('\n');
          break;
        case 'r':
          token = single('\r');
          break;
        case 't':
          token = single('\t');
          break;
        // Any other escaped character stands for itself, as in "\." or "\|".
        default:
          token = single(escaped);
      }
    }
    if (text.starts_with(U'*')) token.quantifier = Quantifier::zero_or_more;
    if (text.starts_with(U'+')) token.quantifier = Quantifier::one_or_more;
    if (text.starts_with(U'?')) token.quantifier = Quantifier::zero_or_one;
    if (token.quantifier != Quantifier::one) text.remove_prefix(1);
    // Filled in when the sets and the negation are complete, as accepts() reads them. Matching
    // then needs only a lookup for ASCII.
    for (char32_t c = 0; c < token.ascii.size(); ++c) token.ascii[c] = accepts(token, c);
    branch.tokens.push_back(std::move(token));
  }
  return branch;
}

// Behind its "[".
SearchMatcher::Token SearchMatcher::read_class(std::u32string_view& text) const {
  Token token;
  if (text.starts_with(U'^')) {
    token.is_negated = true;
    text.remove_prefix(1);
  }
  // Takes an escaped character literally, so [\d] holds the letter d and not the digits.
  const auto item = [&] {
    const char32_t c = take(text);
    return c == '\\' && !text.empty() ? take(text) : c;
  };
  for (bool is_first = true;; is_first = false) {
    if (text.empty()) throw Failure("Unclosed character class '[' in regex pattern");
    if (text.front() == ']' && !is_first) break;
    char32_t first = item();
    // A "-" makes a range only with a character on both sides. In "[a-]" the "a" is followed by
    // "-]", so it is added alone, and then the "-" is too.
    if (text.size() < 2 || text[0] != '-' || text[1] == ']') {
      token.characters.add(single(first).characters);
      continue;
    }
    text.remove_prefix(1);
    char32_t last = item();
    if (!rules_.case_sensitive) first = lower_ascii(first), last = lower_ascii(last);
    // A range that runs backwards, as in [z-a], adds nothing and is no failure.
    if (first <= last) token.ranges.add({{first, last}});
  }
  text.remove_prefix(1);
  return token;
}

SearchMatcher::Token SearchMatcher::single(char32_t c) const {
  if (!rules_.case_sensitive) c = fold_case(c);
  return {.characters = {{c, c}}};
}

// The line's character is folded just as the pattern's were: fully for single characters, only in
// ASCII for ranges. With [^0-9], "x" is not in the set, which differs from `is_negated`, so it is
// accepted.
bool SearchMatcher::accepts(const Token& token, char32_t c) const {
  const bool any_case = !rules_.case_sensitive;
  const bool is_in = token.characters.contains(any_case ? fold_case(c) : c) ||
                     token.ranges.contains(any_case ? lower_ascii(c) : c);
  return is_in != token.is_negated;
}

std::size_t SearchMatcher::find_candidate(std::string_view text, std::size_t from) const {
  // Without landmarks each place may match, so the caller has to look at the line itself.
  return landmarks_ ? landmarks_->find(text, from) : from;
}

std::optional<SearchMatcher::Match> SearchMatcher::find(std::string_view line) const {
  if (rules_.is_regex) {
    if (find_candidate(line, 0) == line.npos) return std::nullopt;
    std::u32string characters;
    for (const Branch& branch : branches_) {
      if (branch.landmarks && branch.landmarks->find(line, 0) == line.npos) continue;
      // Decoded once at most for a line with text, and only when a branch gets past its landmarks.
      if (characters.empty()) characters = characters_of(line);
      const auto found = find_in_branch(branch, characters);
      if (!found) continue;
      const auto bytes_before = [&](std::size_t character) {
        std::size_t bytes = 0;
        for (std::size_t at = 0; at < character; ++at) bytes += bytes_of(characters[at]);
        return bytes;
      };
      // In "xéé" a match of characters 1 to 3 becomes bytes 1 to 5.
      return Match{bytes_before(found->start), bytes_before(found->end)};
    }
    return std::nullopt;
  }
  if (plain_.empty()) return std::nullopt;
  if (rules_.case_sensitive) return find_plain(line);
  // Lower case keeps each ASCII byte in its place, so the result holds for the original line. Any
  // other line has to be folded even for an ASCII pattern, because the sign U+212A matches "k".
  return is_ascii_ && is_ascii(line) ? find_plain(to_lower(line)) : find_folded(line);
}

// Only the characters next to the match count, and the ends of the line are as good as a space.
// "écat" has no whole word "cat", since "é" belongs to words.
bool SearchMatcher::fits(std::string_view line, Match match) const {
  if (!rules_.whole_word) return true;
  const std::string_view before = last_characters(line.substr(0, match.start), 1);
  const std::string_view after = first_characters(line.substr(match.end), 1);
  const auto has_word = [](std::string_view text) {
    return !text.empty() && is_word(characters_of(text).front());
  };
  return !has_word(before) && !has_word(after);
}

std::optional<SearchMatcher::Match> SearchMatcher::find_plain(std::string_view line) const {
  // After a match that isn't a whole word the search goes on one character further, not behind it,
  // so overlapping matches are seen.
  for (std::size_t at = line.find(plain_); at != line.npos;
       at = line.find(plain_, next_character(line, at))) {
    const Match match{at, at + plain_.size()};
    if (fits(line, match)) return match;
  }
  return std::nullopt;
}

std::optional<SearchMatcher::Match> SearchMatcher::find_folded(std::string_view line) const {
  const std::u32string characters = characters_of(line);
  std::size_t start = 0;
  for (std::size_t at = 0; at < characters.size(); start += bytes_of(characters[at]), ++at) {
    std::u32string folded;
    std::size_t end = start;
    for (std::size_t next = at; next < characters.size() && folded.size() < folded_.size();) {
      append_folded(folded, characters[next]);
      if (!folded_.starts_with(folded)) break;
      end += bytes_of(characters[next++]);
    }
    // The folded characters must come out equal, not just begin alike. The pattern "i" doesn't
    // match U+0130, which folds to two characters: half of a character can't be a match.
    if (folded == folded_ && fits(line, {start, end})) return Match{start, end};
  }
  return std::nullopt;
}

// In characters. Where a match from each place would end is worked out from the last token to the
// first, so that no line takes longer than another of its length.
std::optional<SearchMatcher::Match> SearchMatcher::find_in_branch(
    const Branch& branch, const std::u32string& line) const {
  const std::size_t size = line.size();
  // For each place, where the tokens handled so far would end if they began there. With none
  // handled that is the place itself, or with "$" only the end of the line.
  std::vector<std::size_t> ends(size + 1, kNone);
  for (std::size_t at = branch.at_end ? size : 0; at <= size; ++at) ends[at] = at;
  for (auto token = branch.tokens.rbegin(); token != branch.tokens.rend(); ++token) {
    std::vector<std::size_t> behind = std::exchange(ends, std::vector(size + 1, kNone));
    if (token->is_word_boundary) {
      for (std::size_t at = 0; at <= size; ++at) {
        const bool left = at > 0 && is_word(line[at - 1]), right = at < size && is_word(line[at]);
        // A boundary takes up no character, so the end stays as it was, but only where a word
        // starts or stops.
        if (left != right) ends[at] = behind[at];
      }
      continue;
    }
    const bool repeats = token->quantifier == Quantifier::zero_or_more ||
                         token->quantifier == Quantifier::one_or_more;
    const bool is_optional = token->quantifier == Quantifier::zero_or_more ||
                             token->quantifier == Quantifier::zero_or_one;
    std::size_t after_more = kNone;  // the end after any number of these characters, from at + 1
    if (repeats) after_more = behind[size];
    // No character is left here, so only a token that may be absent can pass.
    if (is_optional) ends[size] = behind[size];
    for (std::size_t at = size; at-- > 0;) {
      std::size_t end = kNone;
      const char32_t c = line[at];
      // Prefers the longest run. For "a+" on "aab", `after_more` is 2 once the "b" is passed, so
      // places 1 and 0 both end at 2, while place 2 has no match.
      if (c < 0x80 ? token->ascii[c] : accepts(*token, c))
        end = repeats ? after_more : behind[at + 1];
      after_more = end != kNone ? end : behind[at];
      ends[at] = end != kNone || !is_optional ? end : behind[at];
    }
  }
  // The smallest start wins. A start that fails the rule for whole words is passed over, and the
  // next one is tried.
  for (std::size_t at = 0; at <= (branch.at_start ? 0 : size); ++at) {
    if (ends[at] == kNone) continue;
    const bool starts_word = at > 0 && is_word(line[at - 1]);
    const bool goes_on = ends[at] < size && is_word(line[ends[at]]);
    if (!rules_.whole_word || (!starts_word && !goes_on)) return Match{at, ends[at]};
  }
  return std::nullopt;
}

}  // namespace brask
