/*
 * Turns a text into line numbers and counts. The search judges the form by the first bytes, gives
 * up on binary text, converts UTF-16 to UTF-8 and cuts off a UTF-8 mark. Then it goes one of two
 * ways: search_part takes one matching line after the other, while search_across takes matches
 * that may span lines and gathers them into groups of neighbouring lines. Both only move forward,
 * because LineNumbers counts on from its last call.
 */
#include "search/text/text_search.h"

#include <algorithm>
#include <optional>

#include "base/async/cancel.h"
#include "base/text/utf8.h"
#include "search/text/lines.h"
#include "search/text/regex_parser.h"

namespace brask::search {

namespace {

constexpr std::string_view kUtf8Mark = "\xEF\xBB\xBF", kLittleMark = "\xFF\xFE",
                           kBigMark = "\xFE\xFF";

// Whether every match is one of a few given words, whatever stands around it.
bool are_plain_words(const std::vector<std::string>& patterns, const MatchOptions& options) {
  // Here the surroundings of a word decide too, so finding the word wouldn't be enough.
  if (options.whole_words || options.whole_lines) return false;
  const auto is_plain = [&](const std::optional<std::string>& word) {
    return word && !word->empty() && word->find_first_of("\r\n") == word->npos &&
           !(options.ignore_case && std::ranges::any_of(*word, [](char c) { return c < 0; }));
  };
  return std::ranges::all_of(patterns, [&](const std::string& pattern) {
    if (options.fixed_strings) return is_plain(pattern);
    RegexTree tree;
    try {
      tree = parse_regex(pattern);
    } catch (const BadPattern&) {
      return false;  // it's a good one with other flags
    }
    // Only a choice at the top is split: "ab|(b)c" gives the words "ab" and "bc", while "(a|b)c"
    // isn't plain, since plain_text gives nothing for a choice.
    if (tree.kind != RegexTree::Kind::choice) return is_plain(plain_text(tree));
    return std::ranges::all_of(tree.parts,
                               [&](const auto& part) { return is_plain(plain_text(part)); });
  });
}

std::string utf8_of_marked_utf16(std::string_view text) {
  const bool little = text.starts_with(kLittleMark);
  const auto unit = [&](std::size_t at) -> char32_t {
    const auto first = static_cast<unsigned char>(text[at]);
    const auto second = static_cast<unsigned char>(text[at + 1]);
    return little ? first | second << 8 : first << 8 | second;
  };
  std::string utf8;
  std::size_t at = 2;
  for (; at + 1 < text.size(); at += 2) {
    char32_t code = unit(at);
    // Two units join only if the second is there in full and is a low surrogate: 0xD83D and 0xDE00
    // give 0x10000 + (0x3D << 10 | 0x200) = 0x1F600.
    if ((code & 0xFC00) == 0xD800 && at + 3 < text.size() && (unit(at + 2) & 0xFC00) == 0xDC00) {
      at += 2;
      code = 0x10000 + ((code & 0x3FF) << 10 | (unit(at) & 0x3FF));
    }
    // A surrogate that is still alone becomes U+FFFD. The mask keeps the upper bits, so that a
    // joined code such as 0x1D800 isn't taken for one.
    append_utf8(utf8, (code & 0xFFFFF800) == 0xD800 ? 0xFFFD : code);
  }
  // An odd byte is left over, half of a unit.
  if (at < text.size()) append_utf8(utf8, 0xFFFD);
  return utf8;
}

// Numbers lines in ascending order.
class LineNumbers {
 public:
  explicit LineNumbers(std::string_view text) : text_(text) {}
  // Calls must come with starts that never go down: only the line feeds since the last call are
  // counted, and with a smaller start the length would wrap around.
  std::uint64_t of(std::size_t start) {
    number_ += count_line_feeds(text_.substr(counted_, start - counted_));
    counted_ = start;
    return number_;
  }

 private:
  std::string_view text_;
  std::size_t counted_ = 0;
  std::uint64_t number_ = 1;
};

}  // namespace

// `matcher_` is declared first and so built first: a pattern that is bad even with its flags
// throws there, which is why are_plain_words may swallow the exception.
TextSearch::TextSearch(const std::vector<std::string>& patterns, const MatchOptions& options,
                       Wanted wanted)
    : matcher_(patterns, options),
      wanted_(wanted),
      plain_words_(are_plain_words(patterns, options)) {}

TextForm TextSearch::form_of(std::string_view start, std::uint64_t limit) const {
  // This test must precede the one for NUL, because ASCII characters in UTF-16 have a NUL byte
  // each.
  if (start.starts_with(kLittleMark) || start.starts_with(kBigMark)) return TextForm::marked_utf16;
  if (start.find('\0') != start.npos) return TextForm::binary;
  if (plain_words_ && (wanted_ == Wanted::line_numbers || limit == kNoLimit)) {
    return TextForm::words;
  }
  return start.starts_with(kUtf8Mark) ? TextForm::marked_utf8 : TextForm::text;
}

SearchedText TextSearch::search(std::string_view text, std::uint64_t limit) {
  const TextForm form = form_of(text.substr(0, kTextStart), limit);
  // A limit of 0 must not reach search_part, which subtracts one before it compares and would wrap
  // around to a huge limit.
  if (limit == 0 || form == TextForm::binary) return {};
  std::string decoded;
  // `decoded` owns the bytes that `text` views from here on, so it has to live until the search is
  // over. Bytes searched are then those of the UTF-8 text.
  if (form == TextForm::marked_utf16) text = decoded = utf8_of_marked_utf16(text);
  if (form == TextForm::marked_utf8) text.remove_prefix(kUtf8Mark.size());
  return across_lines() ? search_across(text, limit) : search_part(text, form, limit);
}

SearchedText TextSearch::search_part(std::string_view text, TextForm form, std::uint64_t limit) {
  SearchedText found;
  const bool words = form == TextForm::words;
  found.bytes_searched = text.size();
  LineNumbers numbers(text);
  for (std::size_t at = 0; const auto line = matcher_.next_line(text, at);) {
    at = line->end;
    const bool is_last = --limit == 0;
    std::uint64_t matches = 1;
    // For words, the line that reaches the limit counts as one match: "ab" in "ab ab" with a limit
    // of 1 gives 1, not 2. The bytes searched then stay those of the whole text.
    if (words ? !is_last : wanted_ == Wanted::match_count) matches = count_matches(text, *line);
    if (matches > 0) ++found.matched_lines;
    if (words || wanted_ != Wanted::line_count) found.matched_occurrences += matches;
    if (wanted_ == Wanted::line_numbers) found.line_numbers.push_back(numbers.of(line->start));
    if (is_last) {
      if (!words) found.bytes_searched = line->end;
      return found;
    }
  }
  return found;
}

std::uint64_t TextSearch::count_matches(std::string_view text, Span line) {
  const std::size_t end = line.end - (text[line.end - 1] == '\n');
  std::uint64_t count = 0;
  std::size_t last = text.npos;
  for (std::size_t at = line.start; const auto match = matcher_.next_match(text, at, end);) {
    // An empty match at the end of a text without a final line feed belongs to no line, so the
    // count may be 0.
    if (match->start == line.end) break;
    const bool is_empty = match->start == match->end;
    // An empty match right behind another one is none.
    if (!is_empty || match->end != last) ++count;
    last = match->end;
    // One byte further after an empty match, or the loop would find it forever. For "b*" in "abb"
    // this counts the empty match at 0 and "bb" at 1, but not the empty one at 3.
    at = last + is_empty;
  }
  return count;
}

SearchedText TextSearch::search_across(std::string_view text, std::uint64_t limit) {
  SearchedText found;
  found.bytes_searched = text.size();
  LineNumbers numbers(text);
  std::optional<Span> group;  // lines that matches touch, without a line between them
  std::uint64_t groups = 0, first = 0, matches = 0;
  const auto add_match = [&](std::size_t start) {
    ++matches;
    if (wanted_ != Wanted::line_numbers || found.line_numbers.size() == limit) return;
    const std::uint64_t line = numbers.of(start);
    if (found.line_numbers.empty() || found.line_numbers.back() != line) {
      found.line_numbers.push_back(line);
    }
  };
  // Returns whether the search goes on.
  const auto end_group = [&] {
    const std::uint64_t lines = numbers.of(group->end - 1) - first + 1;
    found.matched_lines += lines;
    if (wanted_ != Wanted::line_count) {
      found.matched_occurrences += wanted_ == Wanted::match_count ? matches : lines;
    }
    ++groups;
    // Line numbers can reach the limit within a single group, so the larger of the two counts
    // decides.
    if (std::max<std::uint64_t>(groups, found.line_numbers.size()) < limit) return true;
    found.bytes_searched = group->end;
    return false;
  };

  std::size_t last = text.npos;
  for (std::size_t at = 0; const auto match = matcher_.next_match(text, at);) {
    throw_if_cancelled();
    if (match->start == text.size()) break;
    const bool is_empty = match->start == match->end;
    at = match->end + is_empty;
    // An empty match right behind another one is none.
    const bool is_none = is_empty && match->end == last;
    last = match->end;
    if (is_none) continue;
    // Where these lines begin and end takes long to find in a large one.
    if (group && match->start >= group->start && match->end <= group->end &&
        match->start < group->end) {
      add_match(match->start);
      continue;
    }
    // A match that ends with a line feed touches only the line which that ends, hence the last
    // byte and not the end. An empty match has no last byte.
    const Span lines{start_of_line(text, match->start),
                     end_of_line(text, is_empty ? match->end : match->end - 1)};
    // Ends are exclusive, so equality means that these lines follow directly, and they join the
    // group.
    if (group && lines.start <= group->end) {
      group->end = std::max(group->end, lines.end);
      add_match(match->start);
      continue;
    }
    if (group && !end_group()) return found;
    group = lines;
    // This has to come after end_group, which asks for the number of an earlier place.
    first = numbers.of(lines.start);
    matches = 0;
    add_match(match->start);
  }
  if (group) end_group();
  return found;
}

}  // namespace brask::search
