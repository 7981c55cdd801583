#include "base/text/utf8.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "base/text/fill_in.h"
#include "base/text/utf8_fault.h"

namespace brask {

namespace {

// How many bytes from the start are ASCII, eight at a time.
std::size_t ascii_prefix(std::string_view bytes) {
  std::size_t at = 0;
  for (std::uint64_t eight; at + sizeof eight <= bytes.size(); at += sizeof eight) {
    std::memcpy(&eight, bytes.data() + at, sizeof eight);
    if (eight & 0x8080808080808080) break;
  }
  while (at < bytes.size() && static_cast<unsigned char>(bytes[at]) < 0x80) ++at;
  return at;
}

struct Sequence {
  std::size_t length;  // of the character, or of the bytes that one U+FFFD stands for
  bool valid;
  bool cut = false;  // only because the bytes end there
};

// The sequence that `bytes` begin with; the first byte is not ASCII.
Sequence first_sequence(std::string_view bytes) {
  const auto byte = [&](std::size_t at) { return static_cast<unsigned char>(bytes[at]); };
  const unsigned char first = byte(0);
  std::size_t length = 0;
  // What the second byte may be; it keeps out long forms, surrogates and what is
  // beyond U+10FFFF.
  unsigned char from = 0x80, to = 0xBF;
  if (first >= 0xC2 && first <= 0xDF) {
    length = 2;
  } else if (first >= 0xE0 && first <= 0xEF) {
    length = 3;
    if (first == 0xE0) from = 0xA0;
    if (first == 0xED) to = 0x9F;
  } else if (first >= 0xF0 && first <= 0xF4) {
    length = 4;
    if (first == 0xF0) from = 0x90;
    if (first == 0xF4) to = 0x8F;
  } else {
    return {1, false};
  }
  for (std::size_t at = 1; at < length; ++at) {
    if (at == bytes.size()) return {at, false, true};
    if (byte(at) < from || byte(at) > to) return {at, false};
    from = 0x80;
    to = 0xBF;
  }
  return {length, true};
}

}  // namespace

bool is_utf8(std::string_view bytes) {
  for (;;) {
    bytes.remove_prefix(ascii_prefix(bytes));
    // Text beyond ASCII usually goes on for a while.
    while (!bytes.empty() && static_cast<unsigned char>(bytes[0]) >= 0x80) {
      const Sequence sequence = first_sequence(bytes);
      if (!sequence.valid) return false;
      bytes.remove_prefix(sequence.length);
    }
    if (bytes.empty()) return true;
  }
}

std::string utf8_fault(std::string_view bytes) {
  for (std::size_t at = 0; at < bytes.size();) {
    at += ascii_prefix(bytes.substr(at));
    if (at == bytes.size()) break;
    const Sequence sequence = first_sequence(bytes.substr(at));
    if (!sequence.valid) {
      // Only the first byte of a longer one can stand at the very end and be right so far.
      const bool cut = at + sequence.length == bytes.size() &&
                       static_cast<unsigned char>(bytes[at]) >= 0xC2 &&
                       static_cast<unsigned char>(bytes[at]) <= 0xF4;
      return cut ? fill_in("incomplete utf-8 byte sequence from index {}", at)
                 : fill_in("invalid utf-8 sequence of {} bytes from index {}", sequence.length, at);
    }
    at += sequence.length;
  }
  return "";
}

std::string to_utf8(std::string_view bytes) {
  if (is_utf8(bytes)) return std::string(bytes);
  std::string text;
  while (!bytes.empty()) {
    Sequence sequence{ascii_prefix(bytes), true};
    if (sequence.length == 0) sequence = first_sequence(bytes);
    text += sequence.valid ? bytes.substr(0, sequence.length) : "\uFFFD";
    bytes.remove_prefix(sequence.length);
  }
  return text;
}

std::size_t unfinished_end(std::string_view bytes) {
  for (std::size_t length = std::min<std::size_t>(3, bytes.size()); length > 0; --length) {
    const std::string_view end = bytes.substr(bytes.size() - length);
    if (static_cast<unsigned char>(end[0]) < 0x80) continue;
    if (const Sequence last = first_sequence(end); last.cut && last.length == length) return length;
  }
  return 0;
}

namespace {
bool begins_character(char byte) { return (byte & 0xC0) != 0x80; }
}  // namespace

bool has_control_character(std::string_view text) {
  for (std::size_t at = 0; at < text.size(); ++at) {
    const auto byte = static_cast<unsigned char>(text[at]);
    if (byte < 0x20 || byte == 0x7F) return true;
    // Those from U+0080 to U+009F begin with this byte, as others do.
    if (byte == 0xC2 && at + 1 < text.size() && static_cast<unsigned char>(text[at + 1]) < 0xA0) {
      return true;
    }
  }
  return false;
}

std::size_t count_characters(std::string_view text) {
  return static_cast<std::size_t>(std::ranges::count_if(text, begins_character));
}

std::string_view first_characters(std::string_view text, std::size_t count) {
  if (text.size() <= count) return text;
  for (std::size_t at = 0; at < text.size(); ++at) {
    if (begins_character(text[at]) && count-- == 0) return text.substr(0, at);
  }
  return text;
}

std::string_view last_characters(std::string_view text, std::size_t count) {
  if (text.size() <= count) return text;
  std::size_t at = text.size();
  while (at > 0 && count > 0) {
    if (begins_character(text[--at])) --count;
  }
  return text.substr(at);
}

std::u32string characters_of(std::string_view text) {
  std::u32string characters;
  for (const char byte : text) {
    const auto bits = static_cast<unsigned char>(byte);
    if (begins_character(byte)) {
      // What the first byte holds beside the length.
      characters += bits < 0x80 ? bits : bits & (bits < 0xE0 ? 0x1F : bits < 0xF0 ? 0x0F : 0x07);
    } else {
      characters.back() = characters.back() << 6 | (bits & 0x3F);
    }
  }
  return characters;
}

void append_utf8(std::string& out, char32_t code) {
  const auto add = [&](char32_t byte) { out += static_cast<char>(byte); };
  const auto more = [&](int shift) { add(0x80 | ((code >> shift) & 0x3F)); };
  if (code < 0x80) {
    add(code);
  } else if (code < 0x800) {
    add(0xC0 | (code >> 6));
    more(0);
  } else if (code < 0x10000) {
    add(0xE0 | (code >> 12));
    more(6);
    more(0);
  } else {
    add(0xF0 | (code >> 18));
    more(12);
    more(6);
    more(0);
  }
}

}  // namespace brask
