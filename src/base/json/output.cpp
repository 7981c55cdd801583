/*
 * Writes JSON text, or builds a Json value, from whole values and from calls that arrive piece by
 * piece. TextOutput gathers text in a fixed buffer, which goes to `out_` when room runs short and
 * when the outermost value ends. Its levels_ hold one entry per open array or object, from which
 * commas and indentation follow. In an object, name() must come before each value. ValueOutput
 * takes the same calls, but collects finished parts in its levels until the outermost lands in
 * `result_`.
 */
#include "base/json/output.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <memory>
#include <ostream>

#include "base/json/plain_run.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

// How a byte stands in a JSON text.
struct Written {
  std::array<char, 7> text;
  std::uint8_t size;
};

constexpr auto kWritten = [] {
  std::array<Written, 256> written{};
  for (std::size_t byte = 0; byte < written.size(); ++byte) {
    written[byte] = {{static_cast<char>(byte)}, 1};
  }
  constexpr std::string_view kDigits = "0123456789abcdef";
  for (std::size_t byte = 0; byte < 0x20; ++byte) {
    written[byte] = {{'\\', 'u', '0', '0', kDigits[byte >> 4], kDigits[byte & 15]}, 6};
  }
  constexpr std::string_view kShort = "\b\f\n\r\t\"\\";
  constexpr std::string_view kLetters = "bfnrt\"\\";
  for (std::size_t at = 0; at < kShort.size(); ++at) {
    written[static_cast<unsigned char>(kShort[at])] = {{'\\', kLetters[at]}, 2};
  }
  return written;
}();

char* write_byte(char* to, char byte) {
  const Written& written = kWritten[static_cast<unsigned char>(byte)];
  std::memcpy(to, &written, sizeof written);
  return to + written.size;
}

// Both take up to sizeof(Written) bytes more than they write.
char* write_escaped(char* to, std::string_view text) {
  const char* at = text.data();
  const char* const end = at + text.size();
  // More than a piece must be left, because at[plain] is the 17th byte when all 16 are plain.
  // Whatever the copy took along from the first special byte on is overwritten.
  while (end - at > std::ptrdiff_t(kPieceSize)) {
    std::memcpy(to, at, kPieceSize);
    const std::size_t plain = plain_bytes(at);
    // Also where all are plain: a branch would cost more.
    to = write_byte(to + plain, at[plain]);
    at += plain + 1;
  }
  while (at != end) to = write_byte(to, *at++);
  return to;
}

}  // namespace

void append_json(std::string& out, const Json& value) { TextOutput(out).value(value); }

std::string write_json(const Json& value) {
  std::string text;
  append_json(text, value);
  return text;
}

std::string write_json_pretty(const Json& value) {
  std::string text;
  TextOutput(text, 2).value(value);
  return text;
}

void PrintTo(const Json& value, std::ostream* out) { *out << write_json(value); }

void TextOutput::flush() {
  out_.append(buffer_.data(), used_);
  used_ = 0;
}

// It can only empty the buffer, not enlarge it, so `size` must not exceed 4096.
void TextOutput::make_room(std::size_t size) {
  if (buffer_.size() - used_ < size) flush();
}

void TextOutput::add(char c) {
  make_room(1);
  buffer_[used_++] = c;
}

void TextOutput::add(std::string_view few) {
  make_room(few.size());
  std::memcpy(buffer_.data() + used_, few.data(), few.size());
  used_ += few.size();
}

void TextOutput::add_number(auto number, auto... format) {
  make_room(32);
  char* const at = buffer_.data() + used_;
  used_ += static_cast<std::size_t>(std::to_chars(at, at + 32, number, format...).ptr - at);
}

// The shortest form that reads back as the same number, and as a real one.
void TextOutput::add_real(double number) {
  const double size = std::abs(number);
  // Fixed form would need 301 digits for 1e300, far beyond the 32 bytes of add_number. So 1e16
  // becomes 1e+16, while 3 becomes 3.0. Zero is below 1e-5 too, but stays fixed.
  if (size != 0 && (size < 1e-5 || size >= 1e16)) {
    return add_number(number, std::chars_format::scientific);
  }
  add_number(number, std::chars_format::fixed);
  if (std::trunc(number) == number) add(".0");
}

void TextOutput::add_quoted(std::string_view valid) {
  // Keeps the room asked for at no more than 257 * 8 + 16 = 2072 bytes, which the buffer can hold.
  // A part may end inside a UTF-8 sequence, since its bytes are copied unchanged.
  constexpr std::size_t kPart = 256;
  add('"');
  for (; !valid.empty(); valid.remove_prefix(std::min(valid.size(), kPart))) {
    const std::string_view part = valid.substr(0, kPart);
    make_room((part.size() + 1) * sizeof(Written) + kPieceSize);
    used_ = static_cast<std::size_t>(write_escaped(buffer_.data() + used_, part) - buffer_.data());
  }
  add('"');
}

void TextOutput::add_scalar(const Json& value) {
  switch (value.kind()) {
    case Json::Kind::null:
      return add("null");
    case Json::Kind::boolean:
      return add(value.held<std::uint64_t>() ? "true" : "false");
    case Json::Kind::integer:
      return add_number(value.held<std::int64_t>());
    case Json::Kind::natural:
      return add_number(value.held<std::uint64_t>());
    case Json::Kind::real:
      return add_real(value.held<double>());
    default:
      return add_quoted(value.text_view());
  }
}

void TextOutput::new_line() {
  if (indent_ == 0) return;
  add('\n');
  for (std::size_t space = indent_ * levels_.size(); space > 0; --space) add(' ');
}

// Clearing `empty` gives the next part its comma, and tells end() to put the closing bracket on a
// new line.
void TextOutput::separate() {
  if (!std::exchange(levels_.back().empty, false)) add(',');
  new_line();
}

void TextOutput::open(Level level) {
  if (indent_ > 0 && levels_.size() == std::size_t(kMostJsonLevels)) {
    throw JsonError("The value has too many levels for a file: it could not be read again");
  }
  add(level.array ? '[' : '{');
  levels_.push_back(level);
}

void TextOutput::begin(Json::Kind kind) {
  // In an object, name() has already written the separator.
  if (!levels_.empty() && levels_.back().array) separate();
  open({.array = kind == Json::Kind::array});
}

void TextOutput::end() {
  const Level level = levels_.back();
  // Popped before new_line(), so that the bracket is indented like the line that opened the level.
  levels_.pop_back();
  if (!level.empty) new_line();
  add(level.array ? ']' : '}');
  if (levels_.empty()) flush();
}

void TextOutput::name(std::string_view name) {
  separate();
  is_utf8(name) ? add_quoted(name) : add_quoted(to_utf8(name));
  add(':');
  if (indent_ > 0) add(' ');
}

void TextOutput::text(std::string_view text) {
  if (!levels_.empty() && levels_.back().array) separate();
  is_utf8(text) ? add_quoted(text) : add_quoted(to_utf8(text));
  if (levels_.empty()) flush();
}

const Json* TextOutput::next_part() {
  Level& level = levels_.back();
  if (level.left == 0) return nullptr;
  --level.left;
  separate();
  if (level.array) return level.item++;
  add_quoted(level.member->name);
  add(':');
  if (indent_ > 0) add(' ');
  return &level.member++->value;
}

// Without recursion, since a value may be as deep as it likes.
void TextOutput::value(const Json& value) {
  if (!levels_.empty() && levels_.back().array) separate();
  // Levels that the caller opened must stay open, so only those above this count are walked and
  // closed. For [1,[2]] the parts are the outer array, 1, [2] and 2, followed by two calls of
  // end().
  const std::size_t outside = levels_.size();
  for (const Json* part = &value; part;) {
    if (const JsonArray* items = part->array()) {
      open({.array = true, .item = items->data(), .left = items->size()});
    } else if (const JsonObject* members = part->object()) {
      open({.array = false, .member = std::to_address(members->begin()), .left = members->size()});
    } else {
      add_scalar(*part);
    }
    part = nullptr;
    while (levels_.size() > outside && !(part = next_part())) end();
  }
  if (levels_.empty()) flush();
}

void ValueOutput::add(Json value) {
  if (levels_.empty()) {
    result_ = std::move(value);
  } else if (Level& level = levels_.back(); level.array) {
    level.items.push_back(std::move(value));
  } else {
    level.members.push_back({std::string_view(level.name), std::move(value)});
  }
}

void ValueOutput::begin(Json::Kind kind) { levels_.push_back({kind == Json::Kind::array}); }

void ValueOutput::end() {
  Level level = std::move(levels_.back());
  // The level has to go before add(), which puts the finished value into whatever level is then on
  // top.
  levels_.pop_back();
  add(level.array ? Json(std::move(level.items)) : Json(JsonObject::of(std::move(level.members))));
}

}  // namespace brask
