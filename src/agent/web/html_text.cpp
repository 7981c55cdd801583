/*
 * Turns pieces of HTML into plain text, and text back into HTML, by scanning and without a
 * document tree. `strip_tags_inline` and `html_attr_value` both rest on `decode_html_entities`,
 * and both decode only after tags or quotes have been found, so that a decoded character can't be
 * taken for markup. Entities come from fixed tables or from their number.
 */
#include "agent/web/html_text.h"

#include <re2/re2.h>

#include <algorithm>
#include <cstdint>
#include <utility>

#include "base/text/ascii.h"
#include "base/text/letters.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

constexpr std::string_view kSpaces = " \t\n\r\f\v";

// Takes the body with its "#": "#x41" is read in base 16 as 65, and "#65" in base 10 as the same.
std::optional<char32_t> numbered_character(std::string_view body) {
  int base = 10;
  body.remove_prefix(1);
  if (body.starts_with('x') || body.starts_with('X')) {
    body.remove_prefix(1);
    base = 16;
  }
  const auto code = parse_number<std::uint32_t>(body, base);
  // An empty `code` compares as less than any number, so it passes this test and is returned as
  // nothing. Surrogates, D800 to DFFF, and numbers above 10FFFF are no characters.
  const bool is_character = code <= 0x10FFFF && (code < 0xD800 || code >= 0xE000);
  return is_character ? code : std::nullopt;
}

std::optional<char32_t> character_of(std::string_view body) {
  // A non-breaking space becomes a plain one, so that trimming and the merging of spaces treat it
  // like the others.
  constexpr std::pair<std::string_view, char32_t> kNames[] = {
      {"lt", '<'},        {"gt", '>'},       {"amp", '&'},      {"quot", '"'},
      {"apos", '\''},     {"nbsp", ' '},     {"mdash", 0x2014}, {"ndash", 0x2013},
      {"hellip", 0x2026}, {"lsquo", 0x2018}, {"rsquo", 0x2019}, {"sbquo", 0x201A},
      {"ldquo", 0x201C},  {"rdquo", 0x201D}, {"bdquo", 0x201E}, {"bull", 0x2022},
      {"euro", 0x20AC},   {"trade", 0x2122}, {"minus", 0x2212}, {"rarr", 0x2192}};
  // From U+00A1 on.
  constexpr std::string_view kLatin[] = {
      "iexcl",  "cent",   "pound",  "curren", "yen",    "brvbar", "sect",   "uml",    "copy",
      "ordf",   "laquo",  "not",    "shy",    "reg",    "macr",   "deg",    "plusmn", "sup2",
      "sup3",   "acute",  "micro",  "para",   "middot", "cedil",  "sup1",   "ordm",   "raquo",
      "frac14", "frac12", "frac34", "iquest", "Agrave", "Aacute", "Acirc",  "Atilde", "Auml",
      "Aring",  "AElig",  "Ccedil", "Egrave", "Eacute", "Ecirc",  "Euml",   "Igrave", "Iacute",
      "Icirc",  "Iuml",   "ETH",    "Ntilde", "Ograve", "Oacute", "Ocirc",  "Otilde", "Ouml",
      "times",  "Oslash", "Ugrave", "Uacute", "Ucirc",  "Uuml",   "Yacute", "THORN",  "szlig",
      "agrave", "aacute", "acirc",  "atilde", "auml",   "aring",  "aelig",  "ccedil", "egrave",
      "eacute", "ecirc",  "euml",   "igrave", "iacute", "icirc",  "iuml",   "eth",    "ntilde",
      "ograve", "oacute", "ocirc",  "otilde", "ouml",   "divide", "oslash", "ugrave", "uacute",
      "ucirc",  "uuml",   "yacute", "thorn",  "yuml"};
  // The place in the table gives the character, so one missing name would shift all those behind
  // it.
  static_assert(std::size(kLatin) == 0xFF - 0xA0);
  if (body.starts_with('#')) return numbered_character(body);
  const auto* found =
      std::ranges::find(kNames, body, &std::pair<std::string_view, char32_t>::first);
  if (found != std::end(kNames)) return found->second;
  const auto* latin = std::ranges::find(kLatin, body);
  if (latin == std::end(kLatin)) return std::nullopt;
  return static_cast<char32_t>(0xA1 + (latin - std::begin(kLatin)));
}

bool is_word(char c) { return is_letter_or_digit(c) || c == '_'; }

}  // namespace

std::string decode_html_entities(std::string_view text) {
  constexpr std::size_t kLongestBody = 12;
  std::string decoded;
  decoded.reserve(text.size());
  while (!text.empty()) {
    const std::size_t at = std::min(text.find('&'), text.size());
    decoded += text.substr(0, at);
    text.remove_prefix(at);
    if (text.empty()) break;
    // The window holds the ampersand, twelve characters and the semicolon, so a lone ampersand
    // doesn't cause a search through the whole rest.
    const std::size_t end = text.substr(0, kLongestBody + 2).find(';');
    const auto character = end == text.npos ? std::nullopt : character_of(text.substr(1, end - 1));
    if (character) {
      append_utf8(decoded, *character);
      text.remove_prefix(end + 1);
    } else {
      // Only the ampersand is passed over, so an entity that begins right after it is still found.
      decoded += '&';
      text.remove_prefix(1);
    }
  }
  return decoded;
}

// Quotes stay as they are, so the result fits between tags, not inside a quoted attribute.
std::string encode_html_entities(std::string_view text) {
  std::string encoded;
  for (const char c : text) {
    if (c == '&') {
      encoded += "&amp;";
    } else if (c == '<') {
      encoded += "&lt;";
    } else if (c == '>') {
      encoded += "&gt;";
    } else {
      encoded += c;
    }
  }
  return encoded;
}

std::string strip_tags_inline(std::string_view fragment) {
  static const RE2 tag("<[^>]+>");
  static const RE2 spaces("\\s+");
  std::string text(fragment);
  // Tags go before decoding, or an escaped "less than" sign could open one and text would be lost.
  // Spaces are merged last, since each tag leaves one and decoding may add more.
  RE2::GlobalReplace(&text, tag, " ");
  text = decode_html_entities(text);
  text = trim(text);
  RE2::GlobalReplace(&text, spaces, " ");
  return text;
}

std::optional<std::string> html_attr_value(std::string_view tag, std::string_view name) {
  const auto found = [&](std::string_view value) -> std::optional<std::string> {
    const std::string decoded = decode_html_entities(value);
    const std::string_view text = trim(decoded);
    return text.empty() ? std::nullopt : std::optional<std::string>(text);
  };
  for (std::size_t at = 0; at + name.size() < tag.size(); ++at) {
    // A word character before the name means that it is the end of a longer one, as "src" in
    // "xsrc".
    if ((at > 0 && is_word(tag[at - 1])) ||
        !equal_ignoring_case(tag.substr(at, name.size()), name)) {
      continue;
    }
    std::string_view rest = tag.substr(at + name.size());
    const auto skip_spaces = [&] {
      rest.remove_prefix(std::min(rest.find_first_not_of(kSpaces), rest.size()));
    };
    skip_spaces();
    // This also passes over longer names: looking for "src" in "srcset=...", the rest begins with
    // "s".
    if (!rest.starts_with('=')) continue;
    rest.remove_prefix(1);
    skip_spaces();
    if (rest.starts_with('"') || rest.starts_with('\'')) {
      const std::size_t end = rest.find(rest[0], 1);
      // The first value with both its quotes ends the search, even if it is empty and gives
      // nothing. Without the closing quote the search goes on behind the name.
      if (end != rest.npos) return found(rest.substr(1, end - 1));
    } else if (const std::size_t end =
                   std::min(rest.find_first_of(" \t\n\r\f\v\"'=<>`"), rest.size());
               end > 0) {
      return found(rest.substr(0, end));
    }
  }
  return std::nullopt;
}

}  // namespace brask
