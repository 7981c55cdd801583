/*
 * Turns the HTML of a page into Markdown and a list of figures, by regular expressions and not by
 * a parser. The title and the description are sought in the whole page, while the figures and the
 * text both come from one region, the likeliest to hold the content. The Markdown is made by a
 * chain of rewrites whose order matters: each sees what the ones before have left, and finished
 * pieces wait as entities until the tags are gone. Regions and matches are views into the caller's
 * text, which has to outlive them.
 */
#include "agent/web/readable_html.h"

#include <re2/re2.h>

#include <algorithm>
#include <array>
#include <memory>
#include <set>

#include "agent/web/html_text.h"
#include "base/json/record_code.h"
#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/charset.h"
#include "base/text/contains_any.h"
#include "base/text/letters.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

// The explicit instantiation puts the template's members for this type into this translation unit.
template struct RecordCode<ExtractedFigure>;

namespace {

constexpr std::size_t kMostFigures = 12;

using Groups = std::array<re2::StringPiece, 3>;

std::string_view view(re2::StringPiece piece) { return {piece.data(), piece.size()}; }
re2::StringPiece piece(std::string_view text) { return {text.data(), text.size()}; }

// Patterns never match nothing, so this gets on.
void for_each_match(std::string_view text, const RE2& pattern, const auto& use) {
  const re2::StringPiece all = piece(text);
  // The array has room for the whole match and two groups, so further groups of a pattern are
  // ignored. With fewer, the last elements stay empty.
  const int count = std::min(pattern.NumberOfCapturingGroups(), 2) + 1;
  Groups groups;
  for (std::size_t at = 0;
       pattern.Match(all, at, all.size(), RE2::UNANCHORED, groups.data(), count);) {
    use(groups);
    // Goes on behind the match, so matches don't overlap.
    at = static_cast<std::size_t>(groups[0].data() - all.data()) + groups[0].size();
  }
}

// What a replacement returns is copied and not searched again. The text itself isn't changed
// meanwhile, so offsets into it stay valid within the callback.
std::string replace_each(std::string_view text, const RE2& pattern, const auto& replacement) {
  std::string replaced;
  std::size_t at = 0;
  for_each_match(text, pattern, [&](const Groups& groups) {
    const auto start = static_cast<std::size_t>(groups[0].data() - text.data());
    replaced.append(text.substr(at, start - at)).append(replacement(groups));
    at = start + groups[0].size();
  });
  return replaced.append(text.substr(at));
}

// The pattern must have a group, as that is what is returned: a view into the text, not a copy.
std::optional<std::string_view> first_match(std::string_view text, const RE2& pattern) {
  re2::StringPiece group;
  if (!RE2::PartialMatch(piece(text), pattern, &group)) {
    return std::nullopt;
  }
  return view(group);
}

// The article of a page that is about one. Others have a list of them, and some have articles in
// others, whose ends can't be told apart.
std::optional<std::string_view> only_article(std::string_view page) {
  static const RE2 article("(?is)<article\\b[^>]*>(.*?)</article>");
  static const RE2 begin("(?i)<article\\b");
  std::optional<std::string_view> first;
  std::size_t size = 0;
  // Adds up the sizes of all articles, to tell a main one from the entries of a list.
  for_each_match(page, article, [&](const Groups& groups) {
    if (!first) first = view(groups[1]);
    size += groups[1].size();
  });
  // The first must hold at least half of what all hold: 600 bytes of 1000 will do, 400 won't. The
  // match ends at the first closing tag, so another opening tag inside means that it was cut
  // short.
  if (!first || first->size() * 2 < size || RE2::PartialMatch(piece(*first), begin)) {
    return std::nullopt;
  }
  return first;
}

std::string_view main_region(std::string_view page) {
  static const RE2 main("(?is)<main\\b[^>]*>(.*?)</main>");
  static const RE2 body("(?is)<body\\b[^>]*>(.*?)</body>");
  constexpr std::size_t kLeast = 200;
  // The article is preferred to <main>. A region under 200 bytes is passed over, and then the body
  // serves, or the whole page if it has none.
  for (const auto& region : {only_article(page), first_match(page, main)}) {
    if (region && region->size() >= kLeast) return *region;
  }
  return first_match(page, body).value_or(page);
}

std::optional<std::string> resolve_page_url(const std::string& page, std::string_view reference) {
  // Decoded before anything is compared, since attributes write "&" as "&amp;" and may hide a
  // scheme in entities too.
  const std::string decoded = decode_html_entities(trim(reference));
  if (decoded.empty()) return std::nullopt;
  // These lead to no other document: "#notes" is a place in the same page.
  for (const char* other : {"javascript:", "mailto:", "data:", "#"}) {
    if (decoded.starts_with(other)) return std::nullopt;
  }
  if (decoded.starts_with("http://") || decoded.starts_with("https://")) return decoded;
  return resolve_url(page, decoded);
}

// Gathers the images of a region that look like content, each address once. It keeps a reference
// to the page's address, which must outlive it.
class Figures {
 public:
  explicit Figures(const std::string& page_url) : page_url_(page_url) {}

  void collect(std::string_view region) {
    static const RE2 figure("(?is)<figure\\b[^>]*>(.*?)</figure>");
    static const RE2 caption("(?is)<figcaption\\b[^>]*>(.*?)</figcaption>");
    static const RE2 image("(?is)<img\\b[^>]*>");
    // Figures go first, so that their images are entered with the caption. The second pass meets
    // the same images again, and seen_ drops them there. Images in figures therefore get lower
    // numbers than loose ones, wherever they stand.
    for_each_match(region, figure, [&](const Groups& found) {
      const std::string_view inside = view(found[1]);
      // One caption serves every image in the figure.
      const std::string text = strip_tags_inline(first_match(inside, caption).value_or(""));
      for_each_match(inside, image, [&](const Groups& tag) { add(view(tag[0]), text); });
    });
    for_each_match(region, image, [&](const Groups& tag) { add(view(tag[0]), ""); });
  }

  std::vector<ExtractedFigure> list;

 private:
  void add(std::string_view tag, const std::string& caption) {
    constexpr std::array kNoContent = {".svg",        "pixel",    "spacer",  "tracking",
                                       "doubleclick", "gravatar", "/avatar", "/emoji",
                                       "/favicon",    "badge",    "logo",    "sprite"};
    constexpr std::string_view kNoText[] = {"ad",     "logo",   "icon",
                                            "avatar", "spacer", "advertisement"};
    if (list.size() == kMostFigures) return;
    // The other attributes are where pages that load images late keep the address. They count only
    // if the one before is absent.
    auto source = html_attr_value(tag, "src");
    if (!source) source = html_attr_value(tag, "data-src");
    if (!source) source = html_attr_value(tag, "data-original");
    const auto url = source ? resolve_page_url(page_url_, *source) : std::nullopt;
    // Noted before the filters below, so an address that they refuse isn't considered again, even
    // if a later tag gives a better size or description.
    if (!url || !seen_.insert(*url).second) return;

    const auto size = [&](std::string_view name) {
      return parse_number<std::uint32_t>(html_attr_value(tag, name).value_or(""));
    };
    // The index is taken from the list and not from the tags seen, so refused images leave no
    // gaps.
    ExtractedFigure figure{.index = list.size() + 1,
                           .src = *url,
                           .alt = html_attr_value(tag, "alt").value_or(""),
                           .caption = caption,
                           .width = size("width"),
                           .height = size("height")};
    const std::string lower = to_lower(*url);
    // An unknown size counts as neither small nor large. A width of 100 alone is small, 240 alone
    // is large, and an image of 150 by 150 has to be described to stay.
    const bool is_small = figure.width.value_or(120) < 120 || figure.height.value_or(120) < 120;
    const bool is_large = figure.width.value_or(0) >= 240 || figure.height.value_or(0) >= 180;
    const bool is_described = !caption.empty() || count_characters(figure.alt) > 5;
    // The words of the first list may stand anywhere in the address, those of the second must be
    // the whole alternative text: "Logo" is refused by it, "Logo of the fair" isn't.
    if (lower.starts_with("data:") || lower.ends_with(".ico") || contains_any(lower, kNoContent) ||
        std::ranges::find(kNoText, to_lower(figure.alt)) != std::end(kNoText) || is_small ||
        !(is_described || is_large)) {
      return;
    }
    list.push_back(std::move(figure));
  }

  const std::string& page_url_;
  std::set<std::string> seen_;
};

std::string without_boilerplate(std::string text) {
  static const auto patterns = [] {
    std::vector<std::unique_ptr<RE2>> all;
    for (const std::string tag :
         {"script", "style", "noscript", "svg", "iframe", "nav", "footer", "aside", "button"}) {
      // Held by pointer because an RE2 can't be copied or moved. Each match ends at the first
      // closing tag of its kind.
      all.push_back(std::make_unique<RE2>("(?is)<" + tag + "\\b[^>]*>.*?</" + tag + ">"));
    }
    return all;
  }();
  // A line break in place of the element keeps the words on both sides apart.
  for (const auto& pattern : patterns) RE2::GlobalReplace(&text, *pattern, "\n");
  // On some sites the whole page is one.
  static const RE2 form("(?is)<form\\b[^>]*>.*?</form>");
  return replace_each(text, form, [&](const Groups& groups) {
    // A form of 600 bytes in a text of 1000 stays, with its tags for the later steps; one of 400
    // goes.
    return groups[0].size() * 2 > text.size() ? std::string(view(groups[0])) : "\n";
  });
}

// "10<sup>5</sup>" is no 105, and a footnote no part of the amount before it.
std::string with_marked_scripts(std::string_view text) {
  static const RE2 script("(?is)<su([pb])\\b[^>]*>(.*?)</su[pb]>");
  return replace_each(text, script, [&](const Groups& groups) {
    const std::string inside = strip_tags_inline(view(groups[2]));
    // The neighbours are read in the original text, where the character before the tag still is
    // what the page has there.
    const std::size_t before = groups[0].data() - text.data(), after = before + groups[0].size();
    const bool is_by_number = (before > 0 && is_digit(text[before - 1])) ||
                              (after < text.size() && is_digit(text[after]));
    const bool is_number = std::ranges::any_of(inside, is_digit);
    // "1<sup>st</sup>" and "H<sub>2</sub>O" read well as they are.
    const bool is_raised = groups[1] == "p" || groups[1] == "P";
    // Raised text is clear when it has two characters or more and no digit, lowered text when no
    // digit touches it. So "x<sup>n</sup>" becomes "x^n" and "10<sub>2</sub>" becomes "10_2",
    // while a footnote "[3]" stays as it is.
    const bool is_clear = inside.empty() || inside[0] == '[' || inside[0] == '(' ||
                          (is_raised ? !is_number && inside.size() > 1 : !is_by_number);
    if (is_clear) return encode_html_entities(inside);
    // The search starts at the second character, so a leading sign needs no parentheses: "-3"
    // gives "^-3", but "n+1" gives "^(n+1)".
    const bool is_one = inside.find_first_of(" +-*/,", 1) == inside.npos;
    return encode_html_entities((is_raised ? "^" : "_") + (is_one ? inside : "(" + inside + ")"));
  });
}

// What is final keeps its characters as entities, so that no later step takes them for tags.
std::string markdown_of(std::string_view region, const std::string& url) {
  static const RE2 comment("(?is)<!--.*?-->");
  static const RE2 code("(?is)<pre\\b[^>]*>(.*?)</pre>");
  static const RE2 heading("(?is)<h([1-6])\\b[^>]*>(.*?)</h[1-6]>");
  static const RE2 link("(?is)<a\\b([^>]*)>(.*?)</a>");
  static const RE2 item("(?is)<li\\b[^>]*>(.*?)</li>");
  static const RE2 block(
      "(?is)</?(?:p|div|section|br|tr|table|blockquote|hr|ul|ol|dt|dd)\\b[^>]*>");
  static const RE2 cells("(?i)</t[dh]\\s*>\\s*<t[dh]\\b[^>]*>");
  static const RE2 tag("<[^>]+>");
  static const RE2 line_end("[ \\t\\r\\f\\v]+\\n");
  static const RE2 gap("\\n{3,}");

  std::string text(region);
  // Comments go first, or tags inside them would be paired with real ones.
  RE2::GlobalReplace(&text, comment, " ");
  text = with_marked_scripts(without_boilerplate(std::move(text)));
  // Comes before the other rewrites, so that they find no tags in code. The code's own "<" is
  // encoded again, or the removal of tags would eat "<vector>" from an include.
  text = replace_each(text, code, [](const Groups& groups) {
    std::string inside(view(groups[1]));
    RE2::GlobalReplace(&inside, tag, "");
    return "\n```\n" + encode_html_entities(trim(decode_html_entities(inside))) + "\n```\n";
  });
  text = replace_each(text, heading, [](const Groups& groups) -> std::string {
    const std::string title = strip_tags_inline(view(groups[2]));
    // Levels 5 and 6 become 4. The digits are compared as characters, which works as they are in
    // order.
    const auto level = static_cast<std::size_t>(std::min(groups[1][0], '4') - '0');
    if (title.empty()) return "";
    return "\n" + std::string(level, '#') + " " + encode_html_entities(title) + "\n";
  });
  // Links come before list items, because an item is stripped of its tags and would lose the
  // address. By then the link is plain Markdown and survives.
  text = replace_each(text, link, [&](const Groups& groups) {
    const std::string label = encode_html_entities(strip_tags_inline(view(groups[2])));
    const auto reference = html_attr_value(view(groups[1]), "href");
    const auto target =
        reference && !label.empty() ? resolve_page_url(url, *reference) : std::nullopt;
    // Without a usable address the label stays as plain text, and a link with no label vanishes.
    return target ? "[" + label + "](" + encode_html_entities(*target) + ")" : label;
  });
  text = replace_each(text, item, [](const Groups& groups) -> std::string {
    const std::string inside = strip_tags_inline(view(groups[1]));
    return inside.empty() ? "" : "\n- " + encode_html_entities(inside);
  });
  // The border between two cells has to be found while both tags are there. A row with the cells
  // "a" and "b" becomes "a | b", on a line of its own through the next step.
  RE2::GlobalReplace(&text, cells, " | ");
  RE2::GlobalReplace(&text, block, "\n");
  RE2::GlobalReplace(&text, tag, "");
  // Only now, with the last tags gone, can entities become characters again.
  text = decode_html_entities(text);
  // Before the gaps are closed, since blanks on an otherwise empty line would keep its line breaks
  // from counting as a run.
  RE2::GlobalReplace(&text, line_end, "\n");
  text = trim(text);
  RE2::GlobalReplace(&text, gap, "\n\n");
  return text;
}

}  // namespace

std::string decode_page(const std::string& body, std::string_view content_type) {
  static const RE2 charset("(?i)charset\\s*=\\s*[\"']?([-\\w:.]+)");
  constexpr std::size_t kHead = 4096;
  // The name in the header goes before the one in the page, which is sought only in the first 4096
  // bytes. The pattern fits both forms of the meta tag.
  auto name = first_match(content_type, charset);
  if (!name) name = first_match(std::string_view(body).substr(0, kHead), charset);
  return to_utf8(body, std::string(name.value_or("")));
}

ReadableHtml extract_readable_html(std::string_view page, const std::string& url) {
  static const RE2 title("(?is)<title[^>]*>(.*?)</title>");
  // The group takes the whole tag, so "content" is found whether it stands before or after "name".
  static const RE2 description("(?is)(<meta\\b[^>]*name\\s*=\\s*[\"']description[\"'][^>]*>)");
  static const RE2 tag("<[^>]+>");
  ReadableHtml readable;
  // Sought in the whole page, since the head lies outside the region chosen below.
  if (const auto found = first_match(page, title)) {
    std::string text(*found);
    RE2::GlobalReplace(&text, tag, " ");
    text = trim(decode_html_entities(text));
    if (!text.empty()) readable.title = text;
  }
  if (const auto found = first_match(page, description)) {
    readable.description = html_attr_value(*found, "content");
  }
  const std::string_view region = main_region(page);
  Figures figures(url);
  figures.collect(region);
  readable.figures = std::move(figures.list);

  const std::string text = markdown_of(region, url);
  // A small page may say little; "Loading…" is nothing.
  const std::size_t least = page.size() > 1200 ? 180 : 20;
  readable.js_only =
      count_characters(text) < least && to_lower(page).find("<script") != std::string::npos;

  std::string all;
  // A text that opens with the title as its heading would otherwise show it twice.
  if (readable.title && !text.starts_with("# " + *readable.title))
    all = "# " + *readable.title + "\n";
  if (readable.description) all += "> " + *readable.description + "\n\n";
  all += text;
  if (!readable.figures.empty()) {
    all += "\n\n---\nFiltered Content Figures (use `InspectImage` on demand to view):\n";
  }
  for (const auto& figure : readable.figures) {
    // The caption is preferred, as it was written for readers of the page, and the alternative
    // text stands in for it.
    const std::string& label = !figure.caption.empty() ? figure.caption : figure.alt;
    all += "- [Figure " + std::to_string(figure.index) + "] " +
           (label.empty() ? "(no caption)" : label) + " — " + figure.src + "\n";
  }
  readable.markdown = trim(all);
  return readable;
}

}  // namespace brask
