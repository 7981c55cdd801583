/*
 * Turns the raw answers of search services into SearchHit lists: a result page is read with
 * patterns, JSON answers by their members, an Atom feed as an XML tree. The parsers keep no
 * results between calls and report no errors; an item that lacks what a hit needs is skipped, and
 * an unreadable feed gives an empty list. Links of the result page pass through entity decoding,
 * then completion of the scheme, then unwrap, and each step needs what the one before it has made.
 */
#include "agent/web/search_answers.h"

#include <re2/re2.h>

#include <algorithm>
#include <array>
#include <pugixml.hpp>
#include <ranges>

#include "agent/web/html_text.h"
#include "base/json/elements.h"
#include "base/json/record_code.h"
#include "base/json/text_of.h"
#include "base/net/url.h"
#include "base/text/lines.h"
#include "base/text/percent_decoded.h"
#include "base/text/percent_encoded.h"
#include "base/text/shortened.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

template struct RecordCode<SearchHit>;

namespace {

// Keeps the first ten characters, so "2024-05-01T12:00:00Z" gives "2024-05-01". A value that isn't
// text gives no day.
std::optional<std::string> day_of(const Json& value) {
  const auto time = value.text();
  return time ? std::optional<std::string>(first_characters(*time, 10)) : std::nullopt;
}

// The first items of a list that may not be there.
auto first_items(const Json& list, std::size_t limit) {
  return std::views::take(elements(list), static_cast<std::ptrdiff_t>(limit));
}

// The plus signs must go before the percent codes are decoded: "a%2Bb+c" becomes "a+b c", while
// the other order would lose the real plus.
std::string decode_form(std::string_view text) {
  std::string spaced(text);
  std::ranges::replace(spaced, '+', ' ');
  return to_utf8(percent_decoded(spaced));
}

// The service leads to its results by way of itself.
std::string unwrap(const std::string& link) {
  const auto host = url_host(link);
  if (!host || !host->ends_with("duckduckgo.com")) return link;
  // Without a "?" the minimum is the last index, so the query starts at the end and is empty. A
  // link that has a host isn't empty, so size() - 1 can't wrap.
  std::string_view query =
      std::string_view(link).substr(std::min(link.find('?'), link.size() - 1) + 1);
  query = query.substr(0, query.find('#'));
  while (!query.empty()) {
    const std::string_view pair = take_until('&', query);
    if (!pair.starts_with("uddg=")) continue;
    const std::string target = decode_form(pair.substr(5));
    // Only a web address replaces the link; with any other target the search goes on, and in the
    // end the link itself is returned.
    if (target.starts_with("http://") || target.starts_with("https://")) return target;
  }
  return link;
}

// Drops a namespace prefix, so "atom:entry" and "entry" are found alike.
std::string_view local_name(const pugi::xml_node& node) {
  const std::string_view name = node.name();
  return name.substr(name.find(':') == name.npos ? 0 : name.find(':') + 1);
}

pugi::xml_node child_named(const pugi::xml_node& node, std::string_view name) {
  for (const auto& child : node.children()) {
    if (local_name(child) == name) return child;
  }
  // pugixml reads a null node as one with empty text, so child_text gives an empty string for a
  // missing element.
  return {};
}

std::string child_text(const pugi::xml_node& node, std::string_view name) {
  static const RE2 spaces("\\s+");
  std::string text = child_named(node, name).child_value();
  RE2::GlobalReplace(&text, spaces, " ");
  return std::string(trim(text));
}

SearchHit read_entry(const pugi::xml_node& entry) {
  constexpr std::size_t kLongestSummary = 360, kMostAuthors = 4;
  SearchHit hit{.title = child_text(entry, "title"),
                .url = child_text(entry, "id"),
                .snippet = shortened(child_text(entry, "summary"), kLongestSummary),
                .source = "arxiv"};
  const std::string published = child_text(entry, "published");
  if (published.size() >= 10) hit.published = first_characters(published, 10);

  std::size_t authors = 0;
  for (const auto& child : entry.children()) {
    // The counter moves only for authors with a name, as the conditions before it are checked
    // first. The first four are joined as "A, B, C, D".
    if (local_name(child) == "author" && child_named(child, "name") && authors++ < kMostAuthors) {
      hit.meta = (hit.meta ? *hit.meta + ", " : "") + child_text(child, "name");
    }
    const std::string_view title = child.attribute("title").value();
    const std::string_view type = child.attribute("type").value();
    if (local_name(child) == "link" && !hit.pdf_url && child.attribute("href") &&
        (title == "pdf" || type == "application/pdf")) {
      hit.pdf_url = child.attribute("href").value();
    }
  }
  // Without a PDF link in the entry, the address is derived from that of the abstract:
  // "/abs/2101.00001" becomes "/pdf/2101.00001".
  if (!hit.pdf_url && hit.url.find("/abs/") != std::string::npos) {
    hit.pdf_url = hit.url;
    RE2::GlobalReplace(&*hit.pdf_url, "/abs/", "/pdf/");
  }
  return hit;
}

// Goes down through the tree until it meets entries, whatever element encloses them. `hits` is
// shared by all levels, so the check before each child holds the limit for the whole feed, also
// when it is 0.
void read_entries(const pugi::xml_node& node, std::size_t limit, SearchHits& hits) {
  for (const auto& child : node.children()) {
    if (hits.size() == limit) return;
    if (local_name(child) == "entry") {
      SearchHit hit = read_entry(child);
      if (!hit.title.empty() && !hit.url.empty()) hits.push_back(std::move(hit));
    } else {
      read_entries(child, limit, hits);
    }
  }
}

}  // namespace

// Finds each result link and, between it and the next one, its snippet. The two halves of the
// pattern allow for either order of class and href, so the address and title are in groups 1 and 2
// or in 3 and 4.
SearchHits parse_duckduckgo_html(std::string_view page, std::size_t limit) {
  static const RE2 link(
      "(?is)<a[^>]*class=\"[^\"]*result__a[^\"]*\"[^>]*href=\"([^\"]+)\"[^>]*>(.*?)</a>|"
      "<a[^>]*href=\"([^\"]+)\"[^>]*class=\"[^\"]*result__a[^\"]*\"[^>]*>(.*?)</a>");
  static const RE2 snippet(
      "(?is)<(?:a|div|span)[^>]*class=\"[^\"]*result__snippet[^\"]*\"[^>]*>(.*?)"
      "</(?:a|div|span)>");
  constexpr std::size_t kWindow = 2500;
  const re2::StringPiece all(page.data(), page.size());
  std::array<re2::StringPiece, 5> found, next;
  const auto match = [&](std::size_t from, auto& groups) {
    return link.Match(all, from, all.size(), RE2::UNANCHORED, groups.data(), 5);
  };
  const auto position = [&](const re2::StringPiece& piece) {
    return static_cast<std::size_t>(piece.data() - all.data());
  };

  SearchHits hits;
  // Always one match ahead, because the start of the next link bounds the snippet of this one. The
  // step `found = next` also runs after `continue`, so a skipped link neither stalls the loop nor
  // counts towards the limit.
  for (bool more = match(0, found); more && hits.size() < limit; found = next) {
    const std::size_t end = position(found[0]) + found[0].size();
    more = match(end, next);
    // In RE2 a group that took no part in the match has a null data pointer, which tells the two
    // halves apart.
    const auto& url = found[1].data() ? found[1] : found[3];
    const auto& title = found[1].data() ? found[2] : found[4];
    std::string target = decode_html_entities(trim({url.data(), url.size()}));
    if (target.starts_with("//")) target.insert(0, "https:");
    target = unwrap(target);
    SearchHit hit{.title = strip_tags_inline({title.data(), title.size()}),
                  .url = target,
                  .source = "web:ddg"};
    const bool is_web = target.starts_with("http://") || target.starts_with("https://");
    if (!is_web || hit.title.empty()) continue;
    // If the next link starts 900 bytes on, the window is 900 bytes; if it starts 4000 on, 2500.
    // Otherwise a result without a snippet could take that of its successor.
    const std::size_t rest = (more ? position(next[0]) : page.size()) - end;
    const re2::StringPiece window(page.data() + end, std::min(rest, kWindow));
    if (re2::StringPiece text; RE2::PartialMatch(window, snippet, &text)) {
      hit.snippet = to_utf8(strip_tags_inline({text.data(), text.size()}));
    }
    hits.push_back(std::move(hit));
  }
  return hits;
}

SearchHits parse_wikipedia_json(const Json& answer, std::size_t limit) {
  SearchHits hits;
  for (const Json& item : first_items(answer["query"]["search"], limit)) {
    // The limit is applied before this check, so skipped items aren't made up for by later ones.
    if (!item["title"].text()) continue;
    std::string name = text_or(item["title"]);
    std::ranges::replace(name, ' ', '_');
    hits.push_back({.title = text_or(item["title"]),
                    .url = "https://en.wikipedia.org/wiki/" + percent_encoded(name),
                    .snippet = strip_tags_inline(text_or(item["snippet"])),
                    .source = "web:wikipedia",
                    .published = day_of(item["timestamp"])});
  }
  return hits;
}

SearchHits parse_github_repos_json(const Json& answer, std::size_t limit) {
  SearchHits hits;
  for (const Json& item : first_items(answer["items"], limit)) {
    if (!item["full_name"].text() || !item["html_url"].text()) continue;
    // The meta text looks like "★12 · C++"; a missing star count shows as 0 and a missing language
    // as "unknown".
    hits.push_back(
        {.title = text_or(item["full_name"]),
         .url = text_or(item["html_url"]),
         .snippet = std::string(trim(item["description"].text().value_or(""))),
         .source = "github",
         .published = day_of(item.find("pushed_at") ? item["pushed_at"] : item["updated_at"]),
         .meta = "★" + std::to_string(item["stargazers_count"].natural().value_or(0)) + " · " +
                 std::string(item["language"].text().value_or("unknown"))});
  }
  return hits;
}

SearchHits parse_arxiv_atom_xml(const std::string& feed, std::size_t limit) {
  pugi::xml_document document;
  SearchHits hits;
  // A parse error makes the result false, and then even the part of the tree that pugixml could
  // read is left alone.
  if (document.load_buffer(feed.data(), feed.size())) read_entries(document, limit, hits);
  return hits;
}

// Reads the members that the services share, then replaces those that differ by `source`. Only the
// address is required: it also stands in for a missing title.
SearchHits parse_external_json(const Json& answer, const std::string& source, std::size_t limit) {
  SearchHits hits;
  for (const Json& item : first_items(answer["results"], limit)) {
    const auto url = item["url"].text();
    if (!url) continue;
    std::string_view snippet = item["content"].text().value_or("");
    auto published = day_of(item["publishedDate"]);
    if (source == "external:exa") {
      const JsonArray* highlights = item["highlights"].array();
      const auto first =
          highlights && !highlights->empty() ? highlights->front().text() : std::nullopt;
      // The first highlight if it is text, else the page text, else nothing. The view points into
      // `answer`, which outlives it.
      snippet = first.value_or(item["text"].text().value_or(""));
    } else if (source == "external:tavily") {
      published = item["published_date"].text();
    }
    hits.push_back({.title = std::string(item["title"].text().value_or(*url)),
                    .url = std::string(*url),
                    .snippet = std::string(trim(snippet)),
                    .source = source,
                    .published = published});
  }
  return hits;
}

}  // namespace brask
