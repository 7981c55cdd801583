/*
 * Renders a slide's HTML as a base64 data URL, either as HTML within a size limit or as an SVG
 * image that holds it in a foreignObject. For SVG the text goes through check_slide_html, then
 * html_as_xml, then the same check again. The check lowers the text, lets TagScan walk over its
 * tags, and then searches both that text and a repeatedly decoded copy for denied schemes and
 * event handlers. It changes nothing: its first finding throws Failure, and no image comes out.
 */
#include "sparks/commands/slide_page.h"

#include <algorithm>
#include <array>

#include "base/crypto/encoding.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/letters.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

// The limit holds for the XML too, as the second check measures it: HTML just below it can pass at
// first and still be refused once numbers and end tags have made it longer.
constexpr std::size_t kMostBytes = 512 * 1024;
// Each round undoes one layer: "&amp;#106avascript:" becomes "&#106avascript:", then
// "javascript:", and the third round finds nothing more to change.
constexpr int kMostDecodings = 3;

constexpr auto kDeniedTags = std::to_array<std::string_view>(
    {"script", "iframe", "object", "embed", "applet", "base", "meta", "link", "svg",
     "foreignobject", "style", "animate", "animatemotion", "animatetransform", "set", "use",
     "handler", "listener", "feimage"});
constexpr auto kDeniedSchemes = std::to_array<std::string_view>(
    {"javascript:", "vbscript:", "data:text/html", "data:image/svg", "data:application/xhtml"});
constexpr std::pair<std::string_view, char> kEntities[] = {
    {"lt", '<'},   {"gt", '>'},    {"tab", '\t'},  {"amp", '&'},
    {"quot", '"'}, {"apos", '\''}, {"colon", ':'}, {"newline", '\n'}};

// Where char is signed, the bytes of UTF-8 beyond ASCII are negative, and without the first test
// they would count as blanks.
constexpr bool is_blank_byte(char c) { return (c >= 0 && c <= ' ') || c == 127; }
constexpr bool is_name(char c) {
  return is_letter_or_digit(c) || c == '-' || c == '.' || c == ':' || c == '_';
}

[[noreturn]] void refuse(const std::string& why) { throw Failure("Slide SVG HTML " + why); }

std::size_t skip_blanks(std::string_view text, std::size_t at) {
  while (at < text.size() && is_blank_byte(text[at])) ++at;
  return at;
}

// Goes through the tags, and keeps count of the elements that the slide stands in.
class TagScan {
 public:
  explicit TagScan(std::string_view html) : html_(html) {}

  // Each branch gives a place behind the "<" it began at, so the loop moves on. depth_ is not
  // reset, so one TagScan serves one run.
  void run() {
    for (std::size_t at = 0; (at = html_.find('<', at)) != html_.npos;) {
      const std::size_t begin = skip_blanks(html_, at + 1);
      if (begin == html_.size()) break;
      if (html_[begin] == '!' || html_[begin] == '?') {
        at = skip_comment(begin);
      } else {
        at = check_tag(at, begin);
      }
    }
    if (depth_ != 0) refuse("contains unbalanced <div> tags");
  }

 private:
  std::size_t skip_comment(std::size_t begin) const {
    if (!html_.substr(begin).starts_with("!--")) {
      refuse("must not contain XML declarations, processing instructions, or CDATA");
    }
    const std::size_t end = html_.find("-->", begin + 1);
    if (end == html_.npos) refuse("contains unterminated comment");
    return end + 3;
  }

  // Gives the place behind the tag.
  std::size_t check_tag(std::size_t opened, std::size_t begin) {
    const bool closes = html_[begin] == '/';
    if (closes) begin = skip_blanks(html_, begin + 1);
    std::size_t end = begin;
    while (end < html_.size() && is_name(html_[end])) ++end;
    const std::string_view name = html_.substr(begin, end - begin);
    if (name.empty()) return opened + 1;
    // Without a colon rfind gives npos, and npos + 1 is 0, which leaves the whole name. "x:iframe"
    // gives "iframe" and is refused as that, before its prefix is looked at.
    const std::string_view local = name.substr(name.rfind(':') + 1);
    if (std::ranges::find(kDeniedTags, local) != kDeniedTags.end()) {
      refuse(fill_in("must not contain active, SVG, or breakout tag '<{}{}>'", closes ? "/" : "",
                     name));
    }
    if (name.size() != local.size()) {
      refuse(fill_in("must not contain XML namespace-prefixed tag '<{}>'", name));
    }
    const std::size_t last = find_end(end);
    const std::string_view attributes = html_.substr(end, last - end);
    if (closes) {
      // Going below zero would end the div that the command puts around the slide. The balance at
      // the end is not enough: "</div><div>" comes to zero again, but its first tag makes -1.
      if (local == "div" && --depth_ < 0) {
        refuse("contains unbalanced </div> wrapper breakout");
      }
    } else {
      if (attributes.find("xmlns") != attributes.npos) {
        refuse("must not redeclare XML namespaces (xmlns)");
      }
      // A div that ends itself, such as "<div/>", opens nothing in XML and must not count, or the
      // final balance would be off.
      if (local == "div" && !trim_end(attributes).ends_with('/')) ++depth_;
    }
    return last + 1;
  }

  std::size_t find_end(std::size_t at) const {
    // A ">" within quotes does not end the tag: in "<div a='>'>" the second one does. A quote that
    // stays open runs to the end of the text, and the tag is refused.
    for (char quote = '\0'; at < html_.size(); ++at) {
      const char c = html_[at];
      if (quote != '\0') {
        if (c == quote) quote = '\0';
      } else if (c == '"' || c == '\'') {
        quote = c;
      } else if (c == '>') {
        return at;
      }
    }
    refuse("contains an unclosed tag");
  }

  const std::string_view html_;
  int depth_ = 0;
};

bool append_character(std::string& out, std::string_view digits, int base) {
  const auto code = parse_number<std::uint32_t>(digits, base);
  if (!code || *code > 0x10FFFF || (*code >= 0xD800 && *code <= 0xDFFF)) return false;
  append_utf8(out, *code);
  return true;
}

// Appends what the reference at the beginning stands for. Gives its length, or 0 when it is none.
std::size_t decode_reference(std::string_view text, std::string& out) {
  const std::size_t end = text.substr(0, 17).find(';');
  if (end != text.npos) {
    std::string_view name = text.substr(1, end - 1);
    if (name.starts_with('#')) {
      name.remove_prefix(1);
      const bool is_hex = name.starts_with('x') || name.starts_with('X');
      return append_character(out, name.substr(is_hex), is_hex ? 16 : 10) ? end + 1 : 0;
    }
    for (const auto& [known, character] : kEntities) {
      if (!equal_ignoring_case(name, known)) continue;
      out += character;
      return end + 1;
    }
    return 0;
  }
  // Without a semicolon only a number can be a reference, so "&#106avascript" still gives "j" at
  // its beginning.
  if (text.size() < 3 || text[1] != '#') return 0;
  const bool is_hex = to_lower(text[2]) == 'x' && text.size() > 3;
  const std::size_t begin = is_hex ? 3 : 2;
  const std::string_view allowed = is_hex ? "0123456789abcdefABCDEF" : "0123456789";
  // At the end of the text the search gives npos, and the limit of 7 keeps the length in bounds.
  // Seven digits are enough for 1114111, the last character of Unicode.
  const std::string_view digits =
      text.substr(begin, std::min<std::size_t>(7, text.find_first_not_of(allowed, begin) - begin));
  return !digits.empty() && append_character(out, digits, is_hex ? 16 : 10) ? begin + digits.size()
                                                                            : 0;
}

// One pass, which does not look again at what it has put out: "&amp;lt;" gives "&lt;". At least
// one byte is taken each time, so it ends.
std::string decode(std::string_view text) {
  std::string out;
  while (!text.empty()) {
    const std::size_t length = text[0] == '&' ? decode_reference(text, out) : 0;
    if (length == 0) out += text[0];
    text.remove_prefix(std::max<std::size_t>(length, 1));
  }
  return out;
}

// Takes a copy, because it drops the blanks: "java", a tab and "script:" have to be found as one
// word.
bool has_denied_scheme(std::string text) {
  std::erase_if(text, is_blank_byte);
  return std::ranges::any_of(kDeniedSchemes,
                             [&](auto scheme) { return text.find(scheme) != std::string::npos; });
}

// "onclick =", where an attribute can begin.
bool has_event_handler(std::string_view text) {
  // "onclick" behind a blank counts, with blanks allowed before its "=". In "data-onclick=" the
  // dash is no edge, and a bare "on=" has no letters behind "on".
  for (std::size_t at = 0; (at = text.find("on", at)) != text.npos; ++at) {
    const bool is_edge = at == 0 || is_blank_byte(text[at - 1]) ||
                         std::string_view("\"'/:<").find(text[at - 1]) != std::string_view::npos;
    std::size_t end = at + 2;
    while (end < text.size() && is_letter(text[end])) ++end;
    if (!is_edge || end == at + 2) continue;
    end = skip_blanks(text, end);
    if (end < text.size() && text[end] == '=') return true;
  }
  return false;
}

void check_size(std::string_view html) {
  if (html.size() > kMostBytes) {
    throw Failure(fill_in("Slide HTML exceeds maximum allowed size of {} bytes", kMostBytes));
  }
}

std::string data_url(std::string_view type, std::string_view content) {
  return fill_in("data:{};base64,{}", type, to_base64(content));
}

}  // namespace

void check_slide_html(std::string_view html) {
  check_size(html);
  if (html.find('\0') != html.npos) refuse("must not contain NUL bytes");
  const std::string lower = to_lower(html);
  // Runs on the text as written, since a decoded "&lt;" is a character and begins no tag.
  TagScan(lower).run();
  std::string decoded = lower;
  for (int round = 0; round < kMostDecodings; ++round) {
    std::string next = decode(decoded);
    if (next == decoded) break;
    decoded = std::move(next);
  }
  // References can bring capitals back, as "&#74;" gives "J", while the denied schemes are in
  // lower case.
  decoded = to_lower(decoded);
  if (has_denied_scheme(lower) || has_denied_scheme(decoded)) {
    refuse("must not contain scriptable URI schemes");
  }
  if (has_event_handler(lower) || has_event_handler(decoded)) {
    refuse("must not contain inline event handlers");
  }
}

void add_slide_page_command(Router& router) {
  router.add("brask_spark_render_slide_page", [](Call& call) {
    const std::string html = call.deciding_text("html");
    const Json& params = call.params();
    const std::string format = to_lower(params["format"].text().value_or("svg"));
    if (format == "html") {
      check_size(html);
      return data_url("text/html", html);
    }
    if (format != "svg") {
      throw Failure(fill_in(
          "Slide raster export format '{}' requires an Electron/Chromium renderer", format));
    }
    check_slide_html(html);
    const std::string content = html_as_xml(html);
    check_slide_html(content);  // this is what a browser gets to see
    // The svg and the xmlns are put around after the check, which would refuse both. The inner div
    // is in the XHTML namespace, so that the slide's elements are HTML and not SVG.
    return data_url(
        "image/svg+xml",
        fill_in("<svg xmlns=\"http://www.w3.org/2000/svg\" width=\"{}\" height=\"{}\">"
                "<foreignObject width=\"100%\" height=\"100%\">"
                "<div xmlns=\"http://www.w3.org/1999/xhtml\">{}</div></foreignObject></svg>",
                params["width"].natural().value_or(1280), params["height"].natural().value_or(720),
                content));
  });
}

}  // namespace brask
