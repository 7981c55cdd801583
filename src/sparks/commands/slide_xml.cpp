/*
 * Rewrites HTML as XML in one pass from front to back. Writer takes text, comments and tags off
 * the front of the rest, adds their XML to what is written, and keeps a stack of the elements
 * still open. A beginning tag first ends the elements that kEndings names for it; an end tag ends
 * its element with all inside it. Both go through end() and close(), which pop the innermost
 * element first, so elements never overlap in the result. Text and attribute values share
 * escaped().
 */
#include <algorithm>
#include <array>
#include <vector>

#include "agent/web/html_text.h"
#include "base/failure.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/letters.h"
#include "base/text/utf8.h"
#include "sparks/commands/slide_page.h"

namespace brask {

namespace {

using Names = std::initializer_list<std::string_view>;

constexpr std::string_view kBlanks = " \t\n\r\f";

// They get "/>" and never enter the stack, so a later "</br>" finds nothing to end and vanishes.
constexpr auto kEmpty = std::to_array<std::string_view>(
    {"area", "br", "col", "hr", "img", "input", "param", "source", "track", "wbr"});
// What lies outside of these is neither ended nor joined from inside.
constexpr auto kRooms = std::to_array<std::string_view>({"table", "td", "th", "caption", "button"});

// Which elements end where another one begins, as far as the elements that hold both.
struct Ending {
  Names ended;
  Names by;
  // The search goes outwards and gives up at these. A new "li" in an inner "ul" meets that "ul"
  // first, so the outer "li" stays open.
  Names within;
};
const Ending kEndings[] = {
    {{"p"},
     {"address", "article", "aside",    "blockquote", "center", "dd",      "details", "div",
      "dl",      "dt",      "fieldset", "figcaption", "figure", "footer",  "form",    "h1",
      "h2",      "h3",      "h4",       "h5",         "h6",     "header",  "hr",      "li",
      "main",    "nav",     "ol",       "p",          "pre",    "section", "table",   "ul"},
     {"table", "td", "th", "caption", "button"}},
    {{"li"}, {"li"}, {"ul", "ol", "td", "th"}},
    {{"dt", "dd"}, {"dt", "dd"}, {"dl", "td", "th"}},
    {{"td", "th"}, {"td", "th", "tr", "tbody", "tfoot"}, {"table"}},
    {{"tr"}, {"tr", "tbody", "tfoot"}, {"table"}},
    {{"caption", "colgroup"}, {"thead", "tbody", "tr"}, {"table"}},
    {{"thead", "tbody"}, {"tbody", "tfoot"}, {"table"}},
    {{"option"}, {"option", "optgroup"}, {"select"}},
    {{"optgroup"}, {"optgroup"}, {"select"}},
};

bool is_one(std::string_view name, const auto& names) {
  return std::ranges::find(names, name) != std::end(names);
}

// Has no colon, unlike names in XML: "<a:b>" is read as "a", and ":b" is then refused as an
// attribute.
constexpr bool is_name(char c) { return is_letter_or_digit(c) || c == '-' || c == '.' || c == '_'; }

// Whether no XML document may have it, not even as a number.
constexpr bool is_unspeakable(char32_t character) {
  return (character < ' ' && character != '\t' && character != '\n' && character != '\r') ||
         character == 0xFFFE || character == 0xFFFF;
}

std::string number_of(char32_t character) {
  return "&#" + std::to_string(static_cast<std::uint32_t>(character)) + ";";
}

// A reference at the beginning of the text, such as "&copy;", as XML has it. Takes it away. An "&"
// that begins none is one of its own.
std::string take_reference(std::string_view& text) {
  constexpr std::size_t kLongest = 14;
  constexpr auto kOfXml = std::to_array<std::string_view>({"&amp;", "&lt;", "&gt;", "&quot;"});
  const std::size_t end = text.substr(0, kLongest).find(';');
  const std::string_view reference = text.substr(0, end == text.npos ? 0 : end + 1);
  std::string decoded = reference == "&nbsp;" ? "\u00a0" : decode_html_entities(reference);
  // Just the "&" is taken away, so what follows is read as text: "&what;" gives "&#38;what;".
  if (reference.empty() || decoded == reference) {
    text.remove_prefix(1);
    return number_of('&');
  }
  text.remove_prefix(reference.size());
  if (is_one(reference, kOfXml)) return std::string(reference);
  std::string numbers;
  for (const char32_t character : characters_of(decoded)) {
    if (!is_unspeakable(character)) numbers += number_of(character);
  }
  return numbers;
}

// Text, or a value: the characters that mean something else in XML are written as numbers, and
// those that can't stand there are left out.
std::string escaped(std::string_view text, char quote = '\0') {
  std::string xml;
  while (!text.empty()) {
    const std::size_t reference = std::min(text.find('&'), text.size());
    for (const char32_t character : characters_of(text.substr(0, reference))) {
      // "]]>" would end what has never begun.
      const bool is_mark = character == '<' || (character == '>' && xml.ends_with("]]")) ||
                           (quote && character == static_cast<unsigned char>(quote));
      // The quote can turn up only in a value that had none around it: x=a"b is written as
      // "a&#34;b".
      if (is_mark) {
        xml += number_of(character);
      } else if (!is_unspeakable(character)) {
        append_utf8(xml, character);
      }
    }
    text.remove_prefix(reference);
    if (!text.empty()) xml += take_reference(text);
  }
  return xml;
}

class Writer {
 public:
  explicit Writer(std::string_view html) : rest_(html) {}

  std::string run() {
    while (!rest_.empty()) {
      const std::size_t tag = std::min(next_tag(), rest_.size());
      xml_ += escaped(rest_.substr(0, tag));
      rest_.remove_prefix(tag);
      if (rest_.empty()) break;
      if (rest_.starts_with("<!--")) {
        // Drops the comment. One that has no end takes the rest with it: size - 3 + 3 is the
        // whole, and size is at least 4 here.
        rest_.remove_prefix(std::min(rest_.find("-->", 2), rest_.size() - 3) + 3);
      } else if (rest_[1] == '/') {
        take_end();
      } else {
        take_begin();
      }
    }
    while (!open_.empty()) close();
    return std::move(xml_);
  }

 private:
  std::size_t next_tag() const {
    for (std::size_t at = 0; (at = rest_.find('<', at)) != rest_.npos; ++at) {
      const std::string_view tag = rest_.substr(at + 1);
      // 1 when there is a slash, and so the place where the name must begin with a letter. In "1 <
      // 2" no letter follows, and the "<" stays text.
      const std::size_t slash = tag.starts_with('/');
      if (tag.starts_with("!--") || (tag.size() > slash && is_letter(tag[slash]))) return at;
    }
    return rest_.npos;
  }

  std::string take_name() {
    std::size_t length = 0;
    while (length < rest_.size() && is_name(rest_[length])) ++length;
    const std::string name = to_lower(rest_.substr(0, length));
    rest_.remove_prefix(length);
    return name;
  }

  std::string_view take_blanks() {
    const std::size_t length = std::min(rest_.find_first_not_of(kBlanks), rest_.size());
    const std::string_view blanks = rest_.substr(0, length);
    rest_.remove_prefix(length);
    return blanks;
  }

  void take_end() {
    rest_.remove_prefix(2);
    const std::string name = take_name();
    // Skips what stands before the ">". Without one the rest is dropped. If nothing is left, size
    // - 1 wraps round to npos and + 1 makes it 0, so nothing is removed.
    rest_.remove_prefix(std::min(rest_.find('>'), rest_.size() - 1) + 1);
    // "</p>" in a cell must not reach a "p" outside the table, so the search stops at the cell.
    // "</table>" and "</tr>" have to pass cells, and close those left open on the way.
    end({name}, is_one(name, kRooms) || name == "tr" ? Names{} : Names{"table", "td", "th"});
  }

  void take_begin() {
    rest_.remove_prefix(1);
    const std::string name = take_name();
    // Several rows can apply: "<tr>" first ends an open cell, then the open row. All of it comes
    // before the new tag is written, as the end tags go to the same xml_.
    for (const Ending& ending : kEndings) {
      if (is_one(name, ending.by)) end(ending.ended, ending.within);
    }
    xml_ += "<" + name;
    const bool is_closed = take_attributes(name);
    if (is_closed || is_one(name, kEmpty)) {
      xml_ += "/>";
    } else {
      xml_ += ">";
      open_.push_back(name);
    }
  }

  // Whether the tag says that its element is over.
  bool take_attributes(const std::string& tag) {
    std::vector<std::string> known;
    for (;;) {
      const std::string_view blanks = take_blanks();
      if (rest_.empty()) refuse(tag, "");
      if (rest_.starts_with('>') || rest_.starts_with("/>")) {
        const bool is_closed = rest_.starts_with('/');
        if (is_closed) xml_ += blanks;
        rest_.remove_prefix(is_closed ? 2 : 1);
        return is_closed;
      }
      if (rest_.starts_with('/')) {
        rest_.remove_prefix(1);
        continue;
      }
      // Searches from 1, so at least one character is taken and name[0] exists. A name that begins
      // with a stray "=" is refused below.
      const std::size_t length = std::min(rest_.find_first_of(" \t\n\r\f/>=", 1), rest_.size());
      const std::string name = to_lower(rest_.substr(0, length));
      if (!is_letter(name[0]) || !std::ranges::all_of(name, is_name)) refuse(tag, name);
      rest_.remove_prefix(length);
      const std::string value = take_value();
      // The value has been taken by now; left there, it would be read as further attributes. XML
      // allows no name twice in a tag.
      if (is_one(name, known)) continue;  // the first one counts
      known.push_back(name);
      // XML needs a blank before each attribute: "<a/b=1>" has none and becomes <a b="1">.
      xml_.append(blanks.empty() ? " " : blanks).append(name).append("=").append(value);
    }
  }

  // With its quotes.
  std::string take_value() {
    const std::string_view before = rest_;
    take_blanks();
    if (!rest_.starts_with('=')) {
      rest_ = before;
      return "\"\"";
    }
    rest_.remove_prefix(1);
    take_blanks();
    const char quote = rest_.starts_with('\'') ? '\'' : '"';
    if (!rest_.starts_with(quote)) {
      // A slash is part of a value without quotes: "<a id=2/>" has the value "2/", and its element
      // stays open.
      const std::size_t length = std::min(rest_.find_first_of(" \t\n\r\f>"), rest_.size());
      const std::string value = escaped(rest_.substr(0, length), quote);
      rest_.remove_prefix(length);
      return quote + value + quote;
    }
    // Without a closing quote the value takes all that is left, and take_attributes then refuses
    // the tag as unclosed.
    const std::size_t end = std::min(rest_.find(quote, 1), rest_.size());
    const std::string value = escaped(rest_.substr(1, end - 1), quote);
    rest_.remove_prefix(std::min(end + 1, rest_.size()));
    return quote + value + quote;
  }

  // Ends the innermost element of these, with all in it, unless it lies outside of one of `within`.
  // There may be none: then its end says nothing.
  void end(Names ended, Names within) {
    for (std::size_t at = open_.size(); at-- > 0;) {
      if (is_one(open_[at], ended)) {
        while (open_.size() > at) close();
        return;
      }
      if (is_one(open_[at], within)) return;
    }
  }

  void close() {
    xml_ += "</" + open_.back() + ">";
    open_.pop_back();
  }

  [[noreturn]] static void refuse(const std::string& tag, const std::string& attribute) {
    throw Failure(attribute.empty()
                      ? fill_in("Slide SVG HTML contains an unclosed tag '<{}>'", tag)
                      : fill_in("Slide SVG HTML has an attribute in '<{}>' that no image can have: "
                                "'{}'",
                                tag, attribute));
  }

  std::string_view rest_;
  std::string xml_;
  // Outermost first: what xml_ has begun and not ended yet. close() needs at least one in it.
  std::vector<std::string> open_;
};

}  // namespace

std::string html_as_xml(std::string_view html) { return Writer(html).run(); }

}  // namespace brask
