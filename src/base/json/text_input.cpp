/*
 * Reads JSON from a text, either piece by piece through next, next_item and next_member, or as a
 * whole tree through value. All of them move the one position at_, and level_ and first_ tell how
 * deep it is and whether a comma is due. After an array or object was opened, its items or members
 * must be asked for until there are no more, as that step also reads the closing bracket. Texts
 * come back as views of the input or, when they had to be rebuilt, of the buffer unescaped_, which
 * the next such text overwrites.
 */
#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstring>
#include <iterator>
#include <limits>

#include "base/json/input.h"
#include "base/json/plain_run.h"
#include "base/text/letters.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

// JSON knows just these four; std::isspace would also let a vertical tab or form feed through.
bool is_space(char c) { return c == ' ' || c == '\n' || c == '\r' || c == '\t'; }

constexpr std::size_t kLongestCharacter = 4;

// What a letter behind a backslash stands for.
constexpr auto kMeanings = [] {
  // Zero marks a letter that has no meaning of its own here, among them the u, which escape treats
  // apart.
  std::array<char, 128> meanings{};
  constexpr std::string_view kLetters = "\"\\/bfnrt";
  constexpr std::string_view kStandFor = "\"\\/\b\f\n\r\t";
  for (std::size_t at = 0; at < kLetters.size(); ++at) {
    // The two strings go in step: n is at 5 in the first, the line feed at 5 in the second.
    meanings[static_cast<unsigned char>(kLetters[at])] = kStandFor[at];
  }
  return meanings;
}();

}  // namespace

JsonError TextInput::error(const std::string& fault) const {
  const auto line = static_cast<std::size_t>(std::count(begin_, at_, '\n')) + 1;
  const auto line_begin =
      std::find(std::reverse_iterator(at_), std::reverse_iterator(begin_), '\n');
  return JsonError(fault, line, static_cast<std::size_t>(at_ - line_begin.base()) + 1);
}

JsonError TextInput::too_long() const { return error("trailing characters"); }

// The next character that is no white space; 0 at the end.
char TextInput::peek() {
  while (at_ != end_ && is_space(*at_)) ++at_;
  // A zero byte in the text looks the same, so callers that have to know the end compare at_ with
  // end_.
  return at_ == end_ ? '\0' : *at_;
}

void TextInput::end() {
  peek();
  if (at_ != end_) fail("trailing characters");
}

// What follows the word isn't looked at: the x of "nullx" is left for the next step to refuse.
void TextInput::expect_word(std::string_view word) {
  for (const char c : word) {
    if (at_ == end_) fail("EOF while parsing a value");
    if (*at_ != c) fail("expected ident");
    ++at_;
  }
}

void TextInput::enter() {
  ++at_;
  // This limit also bounds the recursion of value, array and object, which would otherwise use up
  // the stack on deep input.
  if (++level_ > kMostJsonLevels) fail("recursion limit exceeded");
  first_ = true;
}

// Scalars are read whole. Of an array or object only the opening bracket is taken, and the caller
// goes on with next_item or next_member.
JsonInput::Head TextInput::next() {
  switch (peek()) {
    case '"':
      ++at_;
      return {Json::Kind::text, {}, text()};
    case '{':
      enter();
      return {Json::Kind::object};
    case '[':
      enter();
      return {Json::Kind::array};
    case 'n':
      expect_word("null");
      return {};
    case 't':
      expect_word("true");
      return {Json::Kind::boolean, true};
    case 'f':
      expect_word("false");
      return {Json::Kind::boolean, false};
    default:
      Json read = number();
      return {read.kind(), std::move(read)};
  }
}

// Any other value is left where it is, for next or value to read.
bool TextInput::take_null() {
  if (peek() != 'n') return false;
  expect_word("null");
  return true;
}

// Whether something follows in an array or object, with the comma before it.
bool TextInput::goes_on(char close, const char* fault) {
  const char c = peek();
  // One flag serves all levels. The first question in an array or object clears it, even if that
  // is empty, so the one around it rightly expects a comma afterwards.
  const bool first = std::exchange(first_, false);
  if (at_ == end_) fail(close == ']' ? "EOF while parsing a list" : "EOF while parsing an object");
  if (c == close) {
    ++at_;
    --level_;
    return false;
  }
  // No comma is due yet. In "[,1]" the comma is left standing and then refused as a value.
  if (first) return true;
  if (c != ',') fail(fault);
  ++at_;
  if (peek() == close) fail("trailing comma");
  return true;
}

bool TextInput::next_item() { return goes_on(']', "expected `,` or `]`"); }

// Gives the name and stops behind the colon, so the member's value must be read or skipped before
// the next call.
std::optional<std::string_view> TextInput::next_member() {
  if (!goes_on('}', "expected `,` or `}`")) return std::nullopt;
  if (peek() != '"') fail(at_ == end_ ? "EOF while parsing an object" : "key must be a string");
  ++at_;
  const std::string_view name = text();
  if (peek() != ':') fail(at_ == end_ ? "EOF while parsing an object" : "expected `:`");
  ++at_;
  return name;
}

// Must be called right behind the opening brace, before any member was read, because it sets
// first_ when it goes back. Of several members with this name it finds the first.
std::optional<Json> TextInput::ahead(std::string_view name) {
  const char* const begin = at_;
  const int level = level_;
  std::optional<Json> found;
  while (const auto member = next_member()) {
    if (*member == name) {
      found = value();
      break;
    }
    skip();
  }
  at_ = begin;
  // When the name isn't found, the closing brace has been read and has lowered the level, which
  // must be undone too.
  level_ = level;
  first_ = true;
  return found;
}

// The rest of a text whose quote was read, and its closing quote.
std::string_view TextInput::text() {
  const char* const begin = at_;
  // Takes whole pieces as long as one fits into what is left, so that plain_bytes doesn't look
  // behind the end.
  while (end_ - at_ >= std::ptrdiff_t(kPieceSize)) {
    const std::size_t plain = plain_bytes(at_);
    at_ += plain;
    if (plain < kPieceSize) break;
  }
  std::string_view text(begin, static_cast<std::size_t>(at_ - begin));
  // If the pieces ended at the quote, the view of the input is enough and nothing is copied. A
  // text that meets an escape, or less than a piece before the end of the input, is continued in
  // the buffer.
  if (at_ == end_ || *at_ != '"') text = unescaped(text);
  if (!is_utf8(text)) fail("invalid unicode code point");
  ++at_;
  return text;
}

// A text that begins with `plain`, up to its closing quote.
std::string_view TextInput::unescaped(std::string_view plain) {
  std::size_t used = plain.size();
  // The buffer only grows, so its size says nothing about the text; `used` does.
  unescaped_.resize(std::max(unescaped_.size(), used));
  plain.copy(unescaped_.data(), used);
  for (;;) {
    constexpr std::size_t kRoom = kPieceSize + kLongestCharacter;
    // One round may put down almost a piece of plain bytes and then an escape of up to four, so
    // there must be room for both.
    if (unescaped_.size() < used + kRoom) unescaped_.resize(2 * (used + kRoom));
    if (end_ - at_ >= std::ptrdiff_t(kPieceSize)) {
      // Copies the whole piece before it is known how much of it is plain. `used` moves on by the
      // plain part only, and the rest is overwritten.
      std::memcpy(unescaped_.data() + used, at_, kPieceSize);
      const std::size_t size = plain_bytes(at_);
      used += size;
      at_ += size;
      if (size == kPieceSize) continue;
    }
    if (at_ == end_) fail("EOF while parsing a string");
    if (*at_ == '"') return {unescaped_.data(), used};
    if (*at_ == '\\') {
      ++at_;
      used += escape(unescaped_.data() + used);
    } else if (is_plain(*at_)) {
      unescaped_[used++] = *at_++;
    } else {
      fail("control character (\\u0000-\\u001F) found while parsing a string");
    }
  }
}

// Puts down what the escape behind a backslash means, and gives its size.
std::size_t TextInput::escape(char* to) {
  if (at_ == end_) fail("EOF while parsing a string");
  const auto c = static_cast<unsigned char>(*at_++);
  if (c < kMeanings.size() && kMeanings[c]) {
    *to = kMeanings[c];
    return 1;
  }
  if (c != 'u') fail("invalid escape");
  char32_t code = four_digits();
  // Codes from D800 to DFFF are halves of a pair and no characters by themselves.
  if (code >= 0xD800 && code <= 0xDFFF) code = joined(code);
  std::string character;
  append_utf8(character, code);
  return character.copy(to, kLongestCharacter);
}

// The character that begins with this half of one. Programs that cut texts leave single halves,
// and no message may be lost for that: such a half is U+FFFD.
char32_t TextInput::joined(char32_t half) {
  const char* const behind = at_;
  if (half < 0xDC00 && std::string_view(at_, end_).starts_with("\\u")) {
    at_ += 2;
    const char32_t low = four_digits();
    if (low >= 0xDC00 && low <= 0xDFFF) return 0x10000 + ((half - 0xD800) << 10) + (low - 0xDC00);
    at_ = behind;
  }
  return 0xFFFD;
}

char32_t TextInput::four_digits() {
  if (end_ - at_ < 4) {
    at_ = end_;
    fail("EOF while parsing a string");
  }
  std::uint16_t code = 0;
  const auto [stop, error] = std::from_chars(at_, at_ + 4, code, 16);
  // from_chars is content with fewer digits, so "12g4" is only noticed by where it stopped.
  if (error != std::errc() || stop != at_ + 4) fail("invalid escape");
  at_ += 4;
  return code;
}

// Checks the form by hand, since from_chars would accept what JSON forbids, such as "01" or "1.".
// Without a fraction or exponent the number stays an integer if it fits into 64 bits; otherwise it
// becomes a double.
Json TextInput::number() {
  const char* const begin = at_;
  if (at_ == end_) fail("EOF while parsing a value");
  const bool negative = *at_ == '-';
  if (negative) ++at_;
  if (at_ == end_ || !is_digit(*at_)) fail(negative ? "invalid number" : "expected value");
  if (*at_ == '0' && at_ + 1 != end_ && is_digit(at_[1])) fail("invalid number");

  std::uint64_t whole = 0;
  bool fits = true;
  for (; at_ != end_ && is_digit(*at_); ++at_) {
    const auto digit = static_cast<std::uint64_t>(*at_ - '0');
    constexpr auto kMost = std::numeric_limits<std::uint64_t>::max();
    // Asks before multiplying: behind 1844674407370955161 a 5 still fits, a 6 doesn't. Later
    // digits may wrap `whole`, which is not used then.
    fits = fits && whole <= (kMost - digit) / 10;
    whole = whole * 10 + digit;
  }
  const auto skip_digits = [this] {
    if (at_ == end_ || !is_digit(*at_)) fail("invalid number");
    while (at_ != end_ && is_digit(*at_)) ++at_;
  };
  bool real = false;
  if (at_ != end_ && *at_ == '.') {
    real = true;
    ++at_;
    skip_digits();
  }
  if (at_ != end_ && (*at_ == 'e' || *at_ == 'E')) {
    real = true;
    ++at_;
    if (at_ != end_ && (*at_ == '+' || *at_ == '-')) ++at_;
    skip_digits();
  }
  if (!real && fits) {
    if (!negative) return whole;
    constexpr std::uint64_t kLowest = std::uint64_t(1) << 63;
    // Takes in -2^63, whose amount no int64_t holds, by negating while unsigned. -0 goes on to the
    // double, which can keep the sign.
    if (whole != 0 && whole <= kLowest) return static_cast<std::int64_t>(0 - whole);
  }
  double number = 0;
  const auto result = std::from_chars(begin, at_, number);
  // Out of range at either end: too small is as good as zero.
  const bool tiny = result.ec != std::errc() &&
                    std::string_view(begin, static_cast<std::size_t>(at_ - begin)).find('-', 1) !=
                        std::string_view::npos;
  // So 1e400 is refused, while 1e-400 becomes 0.
  if ((result.ec != std::errc() && !tiny) || std::isinf(number)) fail("number out of range");
  return tiny ? 0.0 : number;
}

Json TextInput::value() {
  switch (peek()) {
    case '"':
      ++at_;
      return Json::valid_text(text());
    case '{':
      enter();
      return object();
    case '[':
      enter();
      return array();
    default:
      return next().scalar;
  }
}

// All open arrays share items_ as a stack. In [1,[2,3]] the inner one begins at 1, takes its 2 and
// 3 off again, and is then pushed behind the outer 1. object does the same with members_.
Json TextInput::array() {
  const std::size_t begin = items_.size();
  while (next_item()) {
    Json item = value();
    items_.push_back(std::move(item));
  }
  const auto first = items_.begin() + static_cast<std::ptrdiff_t>(begin);
  JsonArray array(std::make_move_iterator(first), std::make_move_iterator(items_.end()));
  items_.erase(first, items_.end());
  return array;
}

Json TextInput::object() {
  const std::size_t begin = members_.size();
  while (const auto name = next_member()) {
    // The name must be taken over before value reads on, as its view may lie in unescaped_.
    JsonName kept(Json::valid_text(*name));
    Json member = value();
    members_.push_back({std::move(kept), std::move(member)});
  }
  const auto first = members_.begin() + static_cast<std::ptrdiff_t>(begin);
  auto object =
      JsonObject::of({std::make_move_iterator(first), std::make_move_iterator(members_.end())});
  members_.erase(first, members_.end());
  return object;
}

// Without recursion: what nobody wants may be as deep as it likes.
void TextInput::skip() {
  // Starting far below zero keeps enter from reaching its limit.
  const int level = std::exchange(level_, std::numeric_limits<int>::min() / 2);
  std::string open;  // the kind of every array and object we are in
  do {
    const Json::Kind kind = next().kind;
    if (kind == Json::Kind::array) open += '[';
    if (kind == Json::Kind::object) open += '{';
    // After each value, moves on to the next one; where an array or object has ended, the one
    // around it is asked instead.
    while (!open.empty() && !(open.back() == '[' ? next_item() : next_member().has_value())) {
      open.pop_back();
    }
  } while (!open.empty());
  level_ = level;
}

Json parse_json(std::string_view text) {
  // end refuses anything but white space behind the value.
  TextInput input(text);
  Json value = input.value();
  input.end();
  return value;
}

}  // namespace brask
