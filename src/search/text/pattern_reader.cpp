/*
 * Reads a pattern, decoded into characters once, with a single cursor that moves from left to
 * right. Looking beyond the end gives a value that is no character, so lookups need no check
 * there, while taking beyond it throws. brackets and range call each other for inner classes and
 * hand names and escapes to the other readers. Each read obeys the flags of that moment, so a
 * change by the parser affects what follows. Errors met on the way leave as BadPattern and name
 * the character reached.
 */
#include "search/text/pattern_reader.h"

#include <algorithm>

#include "base/text/utf8.h"

namespace brask::search {

namespace {

bool is_blank(char32_t c) { return white_space().contains(c); }

}  // namespace

PatternReader::PatternReader(std::string_view pattern, RegexFlags flags) : flags(flags) {
  if (!is_utf8(pattern)) throw BadPattern("the pattern is not valid UTF-8");
  pattern_ = characters_of(pattern);
}

// The place counts characters, not bytes, from 1 and stops at the last one: at the end of `ab(` it
// is min(4, 3) = 3, and for an empty pattern 0.
void PatternReader::fail(std::string_view what) const {
  throw BadPattern(std::string(what) + ", at character " +
                   std::to_string(std::min(at_ + 1, pattern_.size())) + " of the pattern");
}

bool PatternReader::ahead(std::string_view ascii) const {
  for (std::size_t i = 0; i < ascii.size(); ++i) {
    if (peek(i) != static_cast<char32_t>(ascii[i])) return false;
  }
  return true;
}

char32_t PatternReader::take() {
  if (at_end()) fail("the pattern ends too early");
  return pattern_[at_++];
}

bool PatternReader::take(char32_t wanted) {
  if (!next_is(wanted)) return false;
  ++at_;
  return true;
}

void PatternReader::skip_space() {
  while (flags.free_spacing && !at_end()) {
    // The line feed that ends a comment is left for the next round, which skips it as a blank.
    if (next_is('#')) {
      while (!at_end() && !next_is('\n')) ++at_;
    } else if (is_blank(next())) {
      ++at_;
    } else {
      return;
    }
  }
}

char32_t PatternReader::literal() {
  if (!flags.unicode && next() > 0x7F) fail("Unicode not allowed here");
  return take();
}

std::uint32_t PatternReader::count() {
  // Blanks are skipped here whatever free_spacing says, so `{ 2 , 5 }` reads as `{2,5}`.
  const auto skip_blanks = [&] {
    while (!at_end() && is_blank(next())) ++at_;
  };
  skip_blanks();
  if (at_end()) fail("unclosed counted repetition");
  std::uint64_t number = 0;
  const std::size_t start = at_;
  for (; next() >= '0' && next() <= '9'; ++at_) {
    number = number * 10 + (next() - '0');
    // kNoLimit itself is refused too, since the parser uses it for an open upper end such as
    // `{2,}`.
    if (number >= RegexTree::kNoLimit) fail("the count of a repetition is too large");
  }
  if (at_ == start) fail("repetition quantifier expects a valid decimal");
  skip_blanks();
  return static_cast<std::uint32_t>(number);
}

void PatternReader::fold(CharacterSet& set) const {
  if (flags.ignore_case) flags.unicode ? set.add_other_cases() : set.add_other_ascii_cases();
}

// Looks at the letter behind the backslash and moves only if it names a set. After nullopt the
// cursor is still on the backslash, so that escaped_character can read the same escape.
std::optional<CharacterSet> PatternReader::escaped_set() {
  const char32_t letter = after_next();
  const bool others = letter < 'a';
  CharacterSet set;
  // Adding 32 turns a capital into its small letter: D is 68 and gives 100, which is d. Other
  // characters below "a" land on none of the cases.
  switch (others ? letter + 32 : letter) {
    case 'd':
      set = flags.unicode ? digits() : CharacterSet{{'0', '9'}};
      break;
    case 's':
      set = flags.unicode ? white_space() : CharacterSet{{'\t', '\r'}, {' ', ' '}};
      break;
    case 'w':
      set = flags.unicode ? word_characters()
                          : CharacterSet{{'0', '9'}, {'A', 'Z'}, {'_', '_'}, {'a', 'z'}};
      break;
    case 'p':
      if (!flags.unicode) fail("Unicode not allowed here");
      // property reads on from the cursor, so the backslash and the letter have to be passed
      // first.
      at_ += 2;
      set = property();
      return others ? set.all_others() : set;
    default:
      return std::nullopt;
  }
  at_ += 2;
  // The opposite ends at last_character(): for bytes, \D is 0 to 0x2F and 0x3A to 0xFF.
  return others ? set.all_others(last_character()) : set;
}

CharacterSet PatternReader::property() {
  std::string name;
  if (take('{')) {
    while (!at_end() && !next_is('}')) append_utf8(name, take());
    if (!take('}')) fail("unclosed Unicode property");
  } else {
    append_utf8(name, take());
  }
  bool others = false;
  if (const auto unequal = name.find("!="); unequal != name.npos) {
    // Without its "!", `a!=b` becomes `a=b`, which is looked up and turned around at the end. With
    // \P the caller turns it around once more, so the two cancel out.
    name.erase(unequal, 1);
    others = true;
  }
  auto set = unicode_property(name);
  if (!set) fail("Unicode property not found");
  // Cases come before the opposite. The other way round, the opposite of {a} would hold A, and A
  // would bring a back in.
  fold(*set);
  return others ? set->all_others() : *set;
}

// Expects the cursor on a backslash. Looks such as \b and sets such as \d must be handled before,
// since their letters are refused here as unrecognized.
PatternReader::Escaped PatternReader::escaped_character() {
  take();
  if (at_end()) fail("incomplete escape sequence");
  const char32_t letter = next();
  if (letter >= '0' && letter <= '9') fail("backreferences are not supported");
  static constexpr std::pair<char32_t, char32_t> kControls[] = {
      {'a', '\a'}, {'f', '\f'}, {'n', '\n'}, {'r', '\r'}, {'t', '\t'}, {'v', '\v'}};
  for (const auto& [name, code] : kControls) {
    if (take(name)) return {code, false};
  }
  static constexpr std::pair<char32_t, std::size_t> kDigits[] = {{'x', 2}, {'u', 4}, {'U', 8}};
  for (const auto& [name, digits] : kDigits) {
    if (!take(name)) continue;
    const bool in_braces = next_is('{');
    const char32_t code = hexadecimal(digits);
    if (code <= 0x7F || flags.unicode) return {code, false};
    if (name != 'x' || in_braces) fail("Unicode not allowed here");
    return {code, true};
  }
  // Letters keep their meaning for later; so do "<" and ">".
  const bool plain = letter >= ' ' && letter < 0x7F && letter != '<' && letter != '>' &&
                     !(letter >= 'A' && letter <= 'Z') && !(letter >= 'a' && letter <= 'z');
  if (!plain) fail("unrecognized escape sequence");
  return {take(), false};
}

char32_t PatternReader::hexadecimal(std::size_t digits) {
  const bool in_braces = take('{');
  char32_t code = 0;
  std::size_t read = 0;
  // In braces the number of digits is open and `digits` is ignored. A missing "}" can't loop
  // forever, because take throws at the end of the pattern.
  for (; in_braces ? !next_is('}') : read < digits; ++read) {
    const char32_t c = take();
    const char32_t lower = c | 0x20;
    if (c >= '0' && c <= '9') {
      code = code << 4 | (c - '0');
    } else if (lower >= 'a' && lower <= 'f' && c < 0x80) {
      code = code << 4 | (lower - 'a' + 10);
    } else {
      fail("invalid hexadecimal digit");
    }
    // Leaving at the first digit that goes too far keeps a long run of digits from shifting high
    // bits out and ending up at a small, valid code.
    if (code > CharacterSet::kLastCharacter) break;
  }
  if (read == 0) fail("hexadecimal literal empty");
  if (code > CharacterSet::kLastCharacter || (code >= 0xD800 && code <= 0xDFFF)) {
    fail("hexadecimal literal is not a Unicode scalar value");
  }
  if (in_braces) take();
  return code;
}

// [:alpha:] inside of brackets. Anything that only looks like one is a class of its own.
std::optional<CharacterSet> PatternReader::named_class() {
  static const std::pair<std::string_view, CharacterSet> kNamed[] = {
      {"alnum", {{'0', '9'}, {'A', 'Z'}, {'a', 'z'}}},
      {"alpha", {{'A', 'Z'}, {'a', 'z'}}},
      {"ascii", {{0, 0x7F}}},
      {"blank", {{'\t', '\t'}, {' ', ' '}}},
      {"cntrl", {{0, 0x1F}, {0x7F, 0x7F}}},
      {"digit", {{'0', '9'}}},
      {"graph", {{'!', '~'}}},
      {"lower", {{'a', 'z'}}},
      {"print", {{' ', '~'}}},
      {"punct", {{'!', '/'}, {':', '@'}, {'[', '`'}, {'{', '~'}}},
      {"space", {{'\t', '\r'}, {' ', ' '}}},
      {"upper", {{'A', 'Z'}}},
      {"word", {{'0', '9'}, {'A', 'Z'}, {'_', '_'}, {'a', 'z'}}},
      {"xdigit", {{'0', '9'}, {'A', 'F'}, {'a', 'f'}}},
  };
  for (const auto& [name, set] : kNamed) {
    for (const std::string_view opening : {"[:", "[:^"}) {
      // The whole name has to match before the cursor moves. With `[:foo:]` it stays in place, and
      // range reads an inner class of those characters.
      const std::string whole = std::string(opening).append(name).append(":]");
      if (!ahead(whole)) continue;
      at_ += whole.size();
      CharacterSet found = set;
      fold(found);
      return opening.size() == 3 ? found.all_others(last_character()) : found;
    }
  }
  return std::nullopt;
}

// One character, escape, inner class or range.
CharacterSet PatternReader::range(std::uint32_t depth, std::uint32_t max_depth) {
  if (next_is('[')) {
    if (auto set = named_class()) return *set;
    return brackets(depth, max_depth);
  }
  const auto bound = [&]() -> char32_t {
    if (!next_is('\\')) return literal();
    const char32_t letter = after_next();
    // Outside of brackets these are looks, which hold between characters and so can't be a member
    // or a bound.
    if (letter == 'b' || letter == 'B' || letter == 'A' || letter == 'z') {
      fail("invalid escape sequence found in character class");
    }
    return escaped_character().code;
  };
  if (next_is('\\')) {
    if (auto set = escaped_set()) return *set;
  }
  const char32_t first = bound();
  skip_space();
  // `[a-]` holds a and "-", and in `[a--b]` the two signs are left for brackets to read as a
  // difference.
  if (!next_is('-') || after_next() == ']' || after_next() == '-') return {{first, first}};
  take();
  skip_space();
  if (at_end()) fail("unclosed character class");
  if (next_is('\\') && escaped_set()) fail("invalid range boundary, must be a literal");
  const char32_t last = bound();
  if (first > last) fail("invalid character class range, the start must be <= the end");
  return {{first, last}};
}

CharacterSet PatternReader::brackets(std::uint32_t depth, std::uint32_t max_depth) {
  // The depth is a copy, so classes side by side don't add up; only those inside of each other do.
  if (++depth > max_depth) fail("too many nested brackets");
  take();
  const bool others = take('^');
  CharacterSet left, right;
  char32_t operation = 0;
  // `left` is the result so far and `right` the operand being read, joined by the operator before
  // it, so operators apply from left to right. The first time, `left` is empty and the operation
  // 0, which just adds.
  const auto combine = [&] {
    // Each operand gets its cases before the operator applies: with ignore_case, `[a-z&&A-Z]`
    // keeps the letters instead of being empty.
    fold(right);
    CharacterSet both = left;
    both.keep_only(right);
    if (operation == '&') {
      left = std::move(both);
    } else if (operation == '-') {
      left.remove(right);
    } else {
      left.add(right);
      // What is in both goes out again: `[a-c~~b-d]` joins to a-d, loses b-c and leaves a and d.
      if (operation == '~') left.remove(both);
    }
    right = {};
  };
  // What would end the class or make a range stands for itself at its start.
  skip_space();
  while (take('-')) {
    right = {{'-', '-'}};
    skip_space();
  }
  // `[]a]` holds "]" and a. After a leading "-" the bracket closes the class as usual, so `[-]` is
  // complete.
  if (right.empty() && take(']')) right = {{']', ']'}};
  for (;;) {
    skip_space();
    if (at_end()) fail("unclosed character class");
    if (take(']')) break;
    if (ahead("&&") || ahead("--") || ahead("~~")) {
      combine();
      operation = take();
      take();
    } else {
      right.add(range(depth, max_depth));
    }
  }
  // The last operand still waits in `right`. The "^" applies after it, to the result of all
  // operators: `[^a-z&&b]` is everything but b.
  combine();
  if (others) left = left.all_others(last_character());
  if (left.empty()) fail("empty character classes are not allowed");
  return left;
}

}  // namespace brask::search
