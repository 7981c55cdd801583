/*
 * Finds the matching lines of a text in two steps: next_lines() yields a piece of whole lines, and
 * verify() counts it, numbers it and decides whether to go on. Plain queries skip the decoding and
 * the NUL checks. Where matches can cross lines, a piece may hold several lines; otherwise it is
 * one.
 */
#include "search/query/verifier.h"

#include <algorithm>
#include <string>

#include "base/text/ascii.h"
#include "base/text/utf8.h"
#include "search/text/lines.h"

namespace brask::search {

namespace {

bool is_plain_text(const RegexTree& tree) {
  using Kind = RegexTree::Kind;
  return tree.kind == Kind::literal || ((tree.kind == Kind::group || tree.kind == Kind::sequence) &&
                                        std::ranges::all_of(tree.parts, is_plain_text));
}

// A choice inside a group or sequence doesn't count, because is_plain_text() refuses it.
bool is_choice_of_plain_texts(const RegexTree& tree) {
  return tree.kind == RegexTree::Kind::choice
             ? std::ranges::all_of(tree.parts, is_choice_of_plain_texts)
             : is_plain_text(tree);
}

bool has_other_letters(const RegexTree& tree) {
  return std::ranges::any_of(tree.text, [](char byte) { return byte < 0; }) ||
         std::ranges::any_of(tree.parts, has_other_letters);
}

// Decides whether the bytes can be searched as they are. Conditions on words or lines, line ends
// in a match, and ignoring the case of letters outside ASCII all rule that out.
bool is_plain(const QueryConfig& query, const RegexTree& tree) {
  return !query.word_regexp && !query.line_regexp && is_choice_of_plain_texts(tree) &&
         !can_match(tree, '\n') && !can_match(tree, '\r') &&
         !(query.case_insensitive && has_other_letters(tree));
}

MatchOptions options_of(const QueryConfig& query, bool across_lines) {
  return {.ignore_case = query.case_insensitive,
          .fixed_strings = query.fixed_strings,
          .whole_words = query.word_regexp,
          .whole_lines = query.line_regexp,
          .across_lines = across_lines,
          .dot_matches_line_feed = query.dot_matches_new_line};
}

std::string from_utf16(std::string_view text, bool big_endian) {
  const auto unit = [&](std::size_t at) {
    const auto byte = [&](std::size_t i) { return static_cast<unsigned char>(text[i]); };
    return static_cast<char32_t>(byte(at + !big_endian) << 8 | byte(at + big_endian));
  };
  const auto is_half = [](char32_t unit, char32_t first) { return (unit & 0xFC00) == first; };
  std::string utf8;
  std::size_t at = 0;
  for (; at + 1 < text.size(); at += 2) {
    char32_t character = unit(at);
    if (is_half(character, 0xD800) && at + 3 < text.size() && is_half(unit(at + 2), 0xDC00)) {
      // The halves D83D and DE00 give 0xF400 | 0x200 = 0xF600, and with 0x10000 added the
      // character U+1F600.
      character = 0x10000 + ((character & 0x3FF) << 10 | (unit(at + 2) & 0x3FF));
      at += 2;
    } else if ((character & 0xF800) == 0xD800) {
      // A half without its partner becomes the replacement character, as does an odd byte at the
      // end.
      character = 0xFFFD;
    }
    append_utf8(utf8, character);
  }
  if (at < text.size()) append_utf8(utf8, 0xFFFD);
  return utf8;
}

// Without the mark that tells the encoding. `decoded` holds what had to be converted.
std::string_view without_mark(std::string_view text, std::string& decoded) {
  if (text.starts_with("\xEF\xBB\xBF")) return text.substr(3);
  const bool big_endian = text.starts_with("\xFE\xFF");
  if (!big_endian && !text.starts_with("\xFF\xFE")) return text;
  // The result points into `decoded`, which has to outlive it.
  return decoded = from_utf16(text.substr(2), big_endian);
}

bool has_nul(std::string_view text) { return text.find('\0') != text.npos; }

}  // namespace

// Matching across lines is used only if the query allows it and the pattern can match a line feed.
// `across_lines_` must stay declared before `matcher_`, whose options need it.
Verifier::Verifier(const QueryConfig& query, const RegexTree& tree)
    : mode_(query.search_mode),
      max_count_(query.max_count.value_or(UINT64_MAX)),
      across_lines_((query.multiline || query.dot_matches_new_line) && can_match(tree, '\n')),
      plain_(is_plain(query, tree)),
      matcher_(query.patterns.empty() ? std::vector{query.pattern} : query.patterns,
               options_of(query, across_lines_)) {}

VerifyOutcome Verifier::verify(std::string_view text, std::uint64_t most) {
  constexpr std::size_t kBinaryWithin = 65536;
  VerifyOutcome outcome;
  most = std::min(most, max_count_);
  // Without this, the decrement below would wrap round from 0.
  if (most == 0) return outcome;
  std::string decoded;
  if (!plain_) {
    text = without_mark(text, decoded);
    // This comes after the decoding, since UTF-16 has NUL bytes in ordinary letters.
    if (has_nul(text.substr(0, kBinaryWithin))) return outcome;
  }
  outcome.bytes_searched = text.size();

  const auto lines_in = [&](std::size_t start, std::size_t end) {
    return static_cast<std::uint64_t>(std::count(text.begin() + start, text.begin() + end, '\n'));
  };
  const bool counts = plain_ || mode_ == SearchMode::count_matches;
  std::uint64_t number = 1;  // of the line that starts at `numbered`
  std::size_t numbered = 0, from = 0;
  while (const auto lines = next_lines(text, from)) {
    if (!plain_ && has_nul(text.substr(lines->start, lines->end - lines->start))) {
      outcome.bytes_searched = lines->start;
      break;
    }
    // The last byte is left out because its line feed ends the piece: "xx\nab\n" has one feed
    // before it, so 1 + 1 = 2 lines.
    const std::uint64_t matched = across_lines_ ? lines_in(lines->start, lines->end - 1) + 1 : 1;
    outcome.matched_lines += matched;
    if (mode_ == SearchMode::line_matches) {
      // Counts on from the previous piece, so no byte is counted twice. In "ab\nxx\nab\n" the
      // second match starts at 6, with two feeds before it, and gets the number 1 + 2 = 3.
      number += lines_in(numbered, lines->start);
      numbered = lines->start;
      outcome.line_numbers.push_back(number);
    }
    const bool last = --most == 0;
    if (counts) {
      // In the last line it may report, a plain query counts one occurrence, even for "ab ab".
      outcome.matched_occurrences += plain_ && last ? 1 : count_matches(text, *lines);
    } else if (mode_ == SearchMode::line_matches) {
      outcome.matched_occurrences += matched;
    }
    if (last) {
      if (!plain_) outcome.bytes_searched = lines->end;
      break;
    }
  }
  return outcome;
}

// All lines that the next match touches, with those of the matches that touch them in turn.
std::optional<Span> Verifier::next_lines(std::string_view text, std::size_t& from) {
  if (!across_lines_) {
    const auto line = matcher_.next_lines(text, from);
    if (line) from = line->end;
    return line;
  }
  std::optional<Span> lines;
  while (const auto match = matcher_.next_match(text, from)) {
    const bool empty = match->start == match->end;
    // Behind the final line feed, or in an empty text, there is no line that an empty match could
    // belong to.
    if (match->start == text.size() && (text.empty() || text.back() == '\n')) break;
    const std::size_t start = start_of_line(text, match->start);
    // A line that starts exactly at the end of the piece is its neighbour and joins it. One
    // further on is left for the next call, which finds the same match again from `from`.
    if (lines && start > lines->end) {
      from = match->start;
      return lines;
    }
    // Takes the last byte of the match, so that one ending in a line feed doesn't draw in the line
    // after it.
    const std::size_t end = end_of_line(text, empty ? match->end : match->end - 1);
    lines = {lines ? lines->start : start, std::max(end, lines ? lines->end : 0)};
    from = match->end + empty;
  }
  from = text.size() + 1;
  return lines;
}

std::uint64_t Verifier::count_matches(std::string_view text, const Span& lines) {
  const bool has_feed = text[lines.end - 1] == '\n';
  const std::size_t to = across_lines_ ? text.npos : lines.end - has_feed;
  std::uint64_t count = 0;
  std::size_t from = lines.start, last_end = text.npos;
  while (const auto match = matcher_.next_match(text, from, to)) {
    // Behind a line feed, the end of the piece is already the next line. Without one, an empty
    // match at the end of the text still belongs here.
    if (match->start >= lines.end && (has_feed || match->start > lines.end)) break;
    const bool empty = match->start == match->end;
    // An empty match right behind another match isn't counted: "b*" in "ab" matches before the a,
    // then the b, and the empty match at 2 is dropped, which makes 2.
    if (!empty || match->end != last_end) ++count;
    last_end = match->end;
    // Steps over an empty match, which would otherwise be found forever.
    from = match->end + empty;
  }
  return count;
}

}  // namespace brask::search
