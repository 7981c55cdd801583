/*
 * Rewrites styles, scripts, JSON and plain text so that the HTML parser finds no end of the
 * element in them. A style is searched without regard to its syntax. A script is walked by
 * ScriptScanner, because the replacement that keeps its meaning depends on whether the spot is
 * code, text in quotes or a comment. JSON and literals need only fixed replacements.
 */
#include "sparks/page/script_escape.h"

#include <algorithm>
#include <utility>

#include "base/text/ascii.h"

namespace brask {

namespace {

bool begins_with(std::string_view text, std::string_view lower) {
  return text.size() >= lower.size() && equal_ignoring_case(text.substr(0, lower.size()), lower);
}

// Whether the text begins with "</script>", "</script " or the like.
bool closes(std::string_view text, std::string_view tag) {
  if (!text.starts_with("</") || !begins_with(text.substr(2), tag)) return false;
  // The end of the text counts as closing, since more may follow in the page; "</scripts" doesn't,
  // because of the "s".
  const std::size_t end = 2 + tag.size();
  return end == text.size() || std::string_view("\t\n\f\r />").find(text[end]) != text.npos;
}

// Each text and what stands for it, one pair after the other.
using Replacements = std::initializer_list<std::pair<std::string_view, std::string_view>>;

std::string replace_each(std::string text, Replacements all) {
  for (const auto& [from, to] : all) {
    // Goes on behind the replacement: a backslash that becomes two would otherwise be found again
    // without end.
    for (std::size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size()) {
      text.replace(at, from.size(), to);
    }
  }
  return text;
}

bool is_harmless(std::string_view script) {
  constexpr std::string_view kClosing = "</script";
  return script.find("<!--") == script.npos &&
         std::ranges::search(script, kClosing, {}, [](char c) { return to_lower(c); }).empty();
}

// Goes through a script and knows what it is in.
class ScriptScanner {
 public:
  bool is_code() const { return state_ == State::code; }
  bool is_text() const {
    return state_ == State::single || state_ == State::twofold || state_ == State::pattern;
  }
  // Whether a backslash stands before what comes now. That is dealt with then.
  bool take_backslash() { return std::exchange(escaped_, false); }

  // How many characters at the beginning belong together.
  std::size_t step(std::string_view rest) {
    // The rest must not be empty.
    const char c = rest[0];
    const char next = rest.size() > 1 ? rest[1] : '\0';
    switch (state_) {
      case State::code:
        if (c == '\'') state_ = State::single;
        if (c == '"') state_ = State::twofold;
        if (c == '`') state_ = State::pattern;
        if (c == '/' && next == '/') return enter(State::line);
        if (c == '/' && next == '*') return enter(State::block);
        return 1;
      case State::single:
        return in_string(c, '\'', rest.size());
      case State::twofold:
        return in_string(c, '"', rest.size());
      case State::pattern:
        return in_string(c, '`', rest.size());
      case State::line:
        if (c == '\n' || c == '\r') state_ = State::code;
        return 1;
      case State::block:
        if (c == '*' && next == '/') return enter(State::code);
        return 1;
    }
    return 1;
  }

 private:
  enum class State { code, single, twofold, pattern, line, block };

  std::size_t enter(State state) {
    state_ = state;
    return 2;
  }
  std::size_t in_string(char c, char quote, std::size_t left) {
    // In 'it\'s' the backslash sets the flag and the quote takes it, so the string goes on.
    if (take_backslash()) return 1;
    escaped_ = c == '\\' && left > 1;
    // A line break ends a quoted string unless a backslash stands before it; a template runs on
    // over lines.
    const bool ends_with_line = quote != '`' && (c == '\n' || c == '\r');
    if (c == quote || ends_with_line) state_ = State::code;
    return 1;
  }

  State state_ = State::code;
  bool escaped_ = false;
};

}  // namespace

std::string escape_style_body(std::string_view css) {
  std::string out;
  out.reserve(css.size());
  while (!css.empty()) {
    if (closes(css, "style")) {
      out += "<\\/";
      css.remove_prefix(2);
    } else {
      out += css[0];
      css.remove_prefix(1);
    }
  }
  return out;
}

std::string escape_script_body(std::string_view script) {
  if (is_harmless(script)) return std::string(script);
  std::string out;
  out.reserve(script.size() + 64);
  ScriptScanner scanner;
  while (!script.empty()) {
    if (closes(script, "script")) {
      scanner.take_backslash();
      // In code this is a comparison with a regular expression, which a space doesn't change.
      out += scanner.is_code() ? "< /" : "<\\/";
      script.remove_prefix(2);
    } else if (script.starts_with("<!--")) {
      // A backslash that is already written out serves for the new escape: "\<!--" gives
      // "\x3c!--", where a second one would leave a plain backslash and "x3c". In code, "a < !--
      // b" still compares a with the negation of the decremented b.
      out += !scanner.is_text() ? "< !--" : scanner.take_backslash() ? "x3c!--" : "\\x3c!--";
      script.remove_prefix(4);
    } else {
      const std::size_t length = scanner.step(script);
      out += script.substr(0, length);
      script.remove_prefix(length);
    }
  }
  return out;
}

// In JSON these characters occur only within strings, where the escapes read as the same
// characters.
std::string escape_json(std::string json) {
  return replace_each(
      std::move(json),
      {{"<", "\\u003c"}, {">", "\\u003e"}, {"\u2028", "\\u2028"}, {"\u2029", "\\u2029"}});
}

std::string script_literal(std::string_view text) {
  // The backslash comes first, or those that the later pairs add would be doubled. escape_json
  // follows afterwards for the same reason.
  const std::string literal = replace_each(std::string(text), {{"\\", "\\\\"},
                                                               {"\"", "\\\""},
                                                               {"\t", "\\t"},
                                                               {"\n", "\\n"},
                                                               {"\r", "\\r"},
                                                               {"&", "\\u0026"}});
  return "\"" + escape_json(literal) + "\"";
}

}  // namespace brask
