#include "base/json/output.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstring>

#include "base/json/plain_run.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

// The letter behind the backslash of each character that needs one.
constexpr auto kEscapes = [] {
  std::array<char, 128> escapes{};
  std::fill_n(escapes.begin(), 0x20, 'u');
  escapes['\b'] = 'b';
  escapes['\f'] = 'f';
  escapes['\n'] = 'n';
  escapes['\r'] = 'r';
  escapes['\t'] = 't';
  escapes['"'] = '"';
  escapes['\\'] = '\\';
  return escapes;
}();

// Gathers what belongs together before it goes to the string in one piece.
class Writer {
 public:
  explicit Writer(std::string& out) : out_(out) {}
  ~Writer() { flush(); }

  void add(char c) {
    room(1);
    buffer_[used_++] = c;
  }

  void add(std::string_view text) {
    if (text.size() > buffer_.size() / 4) {
      flush();
      out_.append(text);
      return;
    }
    room(text.size());
    std::memcpy(buffer_.data() + used_, text.data(), text.size());
    used_ += text.size();
  }

  template <class Number, class... Format>
  void add_number(Number number, Format... format) {
    room(32);
    char* const at = buffer_.data() + used_;
    const char* const end = std::to_chars(at, at + 32, number, format...).ptr;
    used_ += static_cast<std::size_t>(end - at);
  }

  // In quotes and with its escapes. The text is valid UTF-8.
  void add_quoted(std::string_view text) {
    const char* at = text.data();
    const char* const end = at + text.size();
    add('"');
#ifdef __SSE2__
    // Copies sixteen bytes while it looks whether they may stay as they are.
    while (end - at >= 16) {
      room(16);
      const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(at));
      _mm_storeu_si128(reinterpret_cast<__m128i*>(buffer_.data() + used_), bytes);
      const unsigned found = specials(bytes);
      const int plain = found ? __builtin_ctz(found) : 16;
      used_ += static_cast<std::size_t>(plain);
      at += plain;
      if (found) add_escape(static_cast<unsigned char>(*at++));
    }
#endif
    while (at != end) {
      const char* const plain = plain_run(at, end).end;
      add({at, plain});
      at = plain;
      if (at != end) add_escape(static_cast<unsigned char>(*at++));
    }
    add('"');
  }

  void add_scalar(const Json& value) {
    switch (value.kind()) {
      case Json::Kind::null:
        return add("null");
      case Json::Kind::boolean:
        return add(*value.boolean() ? "true" : "false");
      case Json::Kind::integer:
        return add_number(*value.integer());
      case Json::Kind::natural:
        return add_number(*value.natural());
      case Json::Kind::real:
        return add_real(*value.number());
      default:
        return add_quoted(*value.text());
    }
  }

  void add_value(const Json& value) {
    if (const JsonArray* items = value.array()) {
      char before = '[';
      for (const Json& item : *items) {
        add(std::exchange(before, ','));
        add_value(item);
      }
      if (before == '[') add(before);
      add(']');
    } else if (const JsonObject* members = value.object()) {
      char before = '{';
      for (const auto& [name, member] : *members) {
        add(std::exchange(before, ','));
        add_quoted(name);
        add(':');
        add_value(member);
      }
      if (before == '{') add(before);
      add('}');
    } else {
      add_scalar(value);
    }
  }

 private:
  void add_escape(unsigned char byte) {
    add('\\');
    add(kEscapes[byte]);
    if (kEscapes[byte] != 'u') return;
    add("00");
    add("0123456789abcdef"[byte >> 4]);
    add("0123456789abcdef"[byte & 15]);
  }

  // The shortest form that reads back as the same number, and as a real one.
  void add_real(double number) {
    const double size = std::abs(number);
    if (size != 0 && (size < 1e-5 || size >= 1e16)) {
      return add_number(number, std::chars_format::scientific);
    }
    add_number(number, std::chars_format::fixed);
    if (std::trunc(number) == number) add(".0");
  }

  void room(std::size_t size) {
    if (buffer_.size() - used_ < size) flush();
  }

  void flush() {
    out_.append(buffer_.data(), used_);
    used_ = 0;
  }

  std::string& out_;
  std::size_t used_ = 0;
  std::array<char, 4096> buffer_;
};

}  // namespace

void append_json(std::string& out, const Json& value) { Writer(out).add_value(value); }

std::string write_json(const Json& value) {
  std::string text;
  append_json(text, value);
  return text;
}

std::string write_json_pretty(const Json& value) {
  std::string text;
  TextOutput(text, 2).write(value);
  return text;
}

void TextOutput::new_line() {
  if (indent_ == 0) return;
  out_ += '\n';
  out_.append(indent_ * levels_.size(), ' ');
}

// What stands before the next value: nothing behind a name.
void TextOutput::next_item() {
  if (levels_.empty() || !levels_.back().array) return;
  if (!std::exchange(levels_.back().empty, false)) out_ += ',';
  new_line();
}

void TextOutput::write(const Json& value) {
  const JsonArray* items = value.array();
  const JsonObject* members = value.object();
  if (indent_ == 0 || !(items || members)) {
    next_item();
    append_json(out_, value);
    return;
  }
  begin(value.kind());
  if (items) {
    for (const Json& item : *items) write(item);
  } else {
    for (const auto& [name, member] : *members) {
      this->name(name);
      write(member);
    }
  }
  end();
}

void TextOutput::text(std::string_view text) {
  next_item();
  const char* const end = text.data() + text.size();
  const PlainRun run = plain_run(text.data(), end);
  if (run.end == end && run.ascii) {
    out_ += '"';
    out_ += text;
    out_ += '"';
  } else if (is_utf8(text)) {
    Writer(out_).add_quoted(text);
  } else {
    Writer(out_).add_quoted(to_utf8(text));
  }
}

void TextOutput::name(std::string_view name) {
  if (!std::exchange(levels_.back().empty, false)) out_ += ',';
  new_line();
  Writer(out_).add_quoted(name);
  out_ += indent_ == 0 ? ":" : ": ";
}

void TextOutput::begin(Json::Kind kind) {
  next_item();
  out_ += kind == Json::Kind::array ? '[' : '{';
  levels_.push_back({kind == Json::Kind::array});
}

void TextOutput::end() {
  const Level level = levels_.back();
  levels_.pop_back();
  if (!level.empty) new_line();
  out_ += level.array ? ']' : '}';
}

void ValueOutput::value(Json value) {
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
  levels_.pop_back();
  value(level.array ? Json(std::move(level.items))
                    : Json(JsonObject::of(std::move(level.members))));
}

}  // namespace brask
