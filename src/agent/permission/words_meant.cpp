/*
 * Works out which words a shell makes of one word, going by the signs in it that have a meaning.
 * The word is cut into parts at these signs, BraceOpener multiplies the lists of parts where
 * braces offer a choice, and joined_word() puts each list together again. Text and spelling travel
 * side by side through all of this, since quotes make them differ in length. Patterns aren't
 * matched with files here: they stay in the text, and the word is marked as open.
 */
#include "agent/permission/words_meant.h"

#include <re2/re2.h>

#include <algorithm>
#include <cstdlib>
#include <string>
#include <utility>

#include "base/text/letters.h"

namespace brask {

namespace {

// A sign, or what stands between two of them.
struct WordPart {
  // 0 for text between signs. Otherwise the part is this one character.
  char sign = 0;
  std::string text, written;
  std::vector<std::string> lines = {};
};
using WordParts = std::vector<WordPart>;

// "a{b,c}" becomes "a", "{", "b", ",", "c" and "}". The signs have to be in the order of their
// positions.
WordParts parts_of_word(const ShellWord& word, std::span<const OpenSign> signs) {
  WordParts parts;
  std::size_t text = 0, written = 0;
  auto line = word.lines.begin();
  const auto add = [&](char sign, std::size_t text_end, std::size_t written_end) {
    WordPart part{sign, word.text.substr(text, text_end - text),
                  word.written.substr(written, written_end - written)};
    // Each "$()" takes the next of the word's inner lines, so that a line stays with its part when
    // braces move or copy it.
    for (std::size_t at = 0; (at = part.text.find("$()", at)) != part.text.npos; ++at) {
      if (line != word.lines.end()) part.lines.push_back(*line++);
    }
    // Drops the nothing between two neighbouring signs. An empty text in quotes has something
    // written and stays.
    if (!part.written.empty()) parts.push_back(std::move(part));
    text = text_end;
    written = written_end;
  };
  for (const OpenSign& it : signs) {
    add(0, it.in_text, it.in_written);
    add(it.sign, it.in_text + 1, it.in_written + 1);
  }
  add(0, word.text.size(), word.written.size());
  return parts;
}

// What "a..c" and "01..10..3" stand for between braces. Blank when that is nothing, or very much.
WordParts sequence(const std::string& written) {
  // "1..64" is opened, as 63 / 1 is below the limit; "1..65" is not.
  constexpr int kMost = 64;
  // Nine digits at most, so that atoi() and the distance between two numbers stay within an int.
  static const RE2 kLetters("([a-zA-Z])\\.\\.([a-zA-Z])(?:\\.\\.([-+]?[0-9]{1,9}))?"),
      kNumbers("([-+]?[0-9]{1,9})\\.\\.([-+]?[0-9]{1,9})(?:\\.\\.([-+]?[0-9]{1,9}))?"),
      kPadded("-?0[0-9]+");
  std::string first, last, given;
  const bool are_letters = RE2::FullMatch(written, kLetters, &first, &last, &given);
  if (!are_letters && !RE2::FullMatch(written, kNumbers, &first, &last, &given)) return {};
  const auto value = [&](const std::string& it) {
    return are_letters ? it[0] : std::atoi(it.c_str());
  };
  const int from = value(first), distance = value(last) - from;
  // The sign of the step doesn't matter, and a missing one or 0 becomes 1. "10..1..3" goes down by
  // itself: 10, 7, 4, 1.
  const int step = std::max(1, std::abs(std::atoi(given.c_str())));
  const bool is_padded = RE2::FullMatch(first, kPadded) || RE2::FullMatch(last, kPadded);
  // One end with a leading zero pads them all to the longer end: "01..10..3" gives 01, 04, 07, 10.
  const std::size_t width = is_padded ? std::max(first.size(), last.size()) : 0;
  WordParts all;
  if (std::abs(distance) / step >= kMost) return all;
  for (int way = 0; way <= std::abs(distance); way += step) {
    const int it = distance < 0 ? from - way : from + way;
    std::string text = are_letters ? std::string(1, static_cast<char>(it)) : std::to_string(it);
    // Zeros go behind a minus: with a width of 3, -5 becomes "-05".
    if (text.size() < width) text.insert(it < 0, width - text.size(), '0');
    const bool is_sign = are_letters && !is_letter(text[0]);  // between "Z" and "a"
    // The part's sign stays 0, so a "[" out of "Z..a" is text and begins no pattern.
    all.push_back({.text = text, .written = (is_sign ? "\\" : "") + text});
  }
  return all;
}

// Also one in quotes.
bool has_comma(std::string_view written) {
  for (std::size_t i = 0; i < written.size(); ++i) {
    if (written[i] == ',') return true;
    // Passes over the character behind a backslash, so "\," doesn't count.
    if (written[i] == '\\') ++i;
  }
  return false;
}

// Opens the braces of one word. Once there are too many words the flag stays set and the results
// are incomplete, so callers have to check it after open() and use a new object for the next word.
class BraceOpener {
 public:
  explicit BraceOpener(std::size_t most) : most_(most) {}

  // As bash does it, which takes "{}" at the beginning for a text.
  std::vector<WordParts> open(std::span<const WordPart> parts) {
    // Opens the first pair that can be opened, and calls itself for each item inside and for the
    // rest behind. "a{b,c}d{e,f}" combines "b" and "c" with "de" and "df": abde, abdf, acde, acdf.
    for (std::size_t begin = 0; begin < parts.size(); ++begin) {
      const bool is_text = begin == 0 && parts.size() > 1 && parts[1].sign == '}';
      if (parts[begin].sign != '{' || is_text) continue;
      std::vector<std::size_t> ends = {begin};  // of what stands between commas
      std::string between;
      bool has_dots = false;
      int depth = 0;
      std::size_t end = begin + 1;
      for (; end < parts.size(); ++end) {
        const char sign = parts[end].sign;
        // Without a comma or dots so far a "}" is text and the search goes on: "{a},b}" has the
        // items "a}" and "b".
        if (sign == '}' && depth == 0 && (ends.size() > 1 || has_dots)) break;
        depth += sign == '{' ? 1 : sign == '}' && depth > 0 ? -1 : 0;
        if (sign == ',' && depth == 0) ends.push_back(end);
        has_dots |= sign == '.' && depth == 0;
        between += parts[end].written;
      }
      // Never closed, so this brace is text, but a later one may still open: "{a{b,c}" gives "{ab"
      // and "{ac".
      if (end == parts.size()) continue;
      std::vector<WordParts> middle;
      if (has_comma(between)) {
        ends.push_back(end);
        // Each item lies between two neighbouring entries of `ends`. In "{b,c}" these are 0, 2 and
        // 4, so the items are parts 1 and 3.
        for (std::size_t i = 1; i < ends.size(); ++i) {
          const std::size_t from = ends[i - 1] + 1;
          std::ranges::move(open(parts.subspan(from, ends[i] - from)), std::back_inserter(middle));
        }
      } else {
        for (WordPart& it : sequence(between)) {
          middle.push_back({std::move(it)});
        }
        // No sequence, or too long a one, as "{1..1000}": it stays a single item with its braces,
        // and the "{" makes joined_word() mark the word as open.
        if (middle.empty()) middle = {{parts.begin() + begin, parts.begin() + end + 1}};
      }
      return joined(parts.first(begin), middle, open(parts.subspan(end + 1)));
    }
    return {{parts.begin(), parts.end()}};
  }

  bool are_too_many = false;

 private:
  std::vector<WordParts> joined(std::span<const WordPart> before,
                                const std::vector<WordParts>& middle,
                                const std::vector<WordParts>& behind) {
    std::vector<WordParts> words;
    // Checked before anything is built, so a huge product costs no memory.
    are_too_many |= middle.size() * behind.size() > most_;
    if (are_too_many) return words;
    for (const WordParts& it : middle) {
      for (const WordParts& rest : behind) {
        WordParts& word = words.emplace_back(before.begin(), before.end());
        word.insert(word.end(), it.begin(), it.end());
        word.insert(word.end(), rest.begin(), rest.end());
      }
    }
    return words;
  }

  const std::size_t most_;
};

ShellWord joined_word(const WordParts& parts, const ShellWord& word) {
  ShellWord made{.end = word.end};
  for (const WordPart& it : parts) {
    const bool is_pattern = it.sign == '*' || it.sign == '?' || it.sign == '[';
    const bool is_first = made.text.empty();
    made.is_open |= is_pattern || it.sign == '{' || (it.sign == '~' && is_first);
    // A comma or dot that is still a sign comes from braces that weren't opened, and may stand for
    // several words. So may a pattern at the beginning or in a word that starts with "-".
    made.may_be_more |= it.sign == ',' || it.sign == '.' ||
                        (is_pattern && (is_first || made.text.starts_with('-')));
    made.text += it.text;
    made.written += it.written;
    made.lines.insert(made.lines.end(), it.lines.begin(), it.lines.end());
  }
  // Judged anew for each word: of "{$X,b}" only "$X" is unknown.
  made.is_unknown = word.is_unknown && made.text.find('$') != made.text.npos;
  made.is_open |= word.is_open && made.is_unknown;
  // Where the shell is, where it was before, and where "popd" would lead.
  static const RE2 kOfShell("~(?:(\\+)|(-)|[-+]?[0-9]+)(?:/.*)?");
  std::string here, before;
  if (parts[0].sign == '~' && RE2::FullMatch(made.written, kOfShell, &here, &before)) {
    const std::size_t end = std::min(made.text.find('/'), made.text.size());
    // "~+/a" becomes "$PWD/a", "~-" becomes "$OLDPWD", and "~2/a" becomes "$DIRSTACK/a". These are
    // then unknown like other variables.
    made.text.replace(0, end, !here.empty() ? "$PWD" : !before.empty() ? "$OLDPWD" : "$DIRSTACK");
    made.is_unknown = true;
  }
  return made;
}

}  // namespace

std::optional<std::vector<ShellWord>> words_meant(const ShellWord& word,
                                                  std::span<const OpenSign> signs,
                                                  bool opens_braces, std::size_t most) {
  constexpr int kMostBraces = 32;  // they may stand in each other
  constexpr std::size_t kMostLetters = 1 << 22;
  const WordParts parts = parts_of_word(word, signs);
  if (!opens_braces) return std::vector{joined_word(parts, word)};
  if (std::ranges::count(signs, '{', &OpenSign::sign) > kMostBraces) return std::nullopt;
  // Limits the letters in total, not just the words: a word of 1024 letters may become 4096 at
  // most. Something has to be written in the word, as its length is the divisor.
  BraceOpener opener(std::min(most, kMostLetters / word.written.size()));
  const std::vector<WordParts> found = opener.open(parts);
  if (opener.are_too_many) return std::nullopt;
  std::vector<ShellWord> words;
  for (const WordParts& it : found) {
    // An unquoted empty word vanishes, as in a shell: "{,a}" gives just "a". So the result can be
    // an empty list, which differs from nullopt for too many.
    if (!it.empty()) words.push_back(joined_word(it, word));
  }
  return words;
}

}  // namespace brask
