// What search services answer, as hits. An answer that isn't what it should be gives fewer of
// them, or none. All keep the order of the answer and give at most `limit`.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"
#include "base/json/record.h"

namespace brask {

struct SearchHit {
  std::string title;
  std::string url;
  std::string snippet;
  std::string source;                    // "web:ddg", "github", …
  std::optional<std::string> published;  // a day
  std::optional<std::string> pdf_url;
  std::optional<std::string> meta;

  static void fields(auto& f, auto& it) {
    f("title", it.title);
    f("url", it.url);
    f("snippet", it.snippet);
    f("source", it.source);
    f("published", it.published);
    f("pdf_url", it.pdf_url);
    f("meta", it.meta);
  }
};
using SearchHits = std::vector<SearchHit>;

SearchHits parse_duckduckgo_html(std::string_view page, std::size_t limit);
SearchHits parse_wikipedia_json(const Json& answer, std::size_t limit);
SearchHits parse_github_repos_json(const Json& answer, std::size_t limit);
SearchHits parse_arxiv_atom_xml(const std::string& feed, std::size_t limit);

// Services with a key. `source` says which one: "external:tavily", "external:exa" or
// "external:searxng".
SearchHits parse_external_json(const Json& answer, const std::string& source, std::size_t limit);

}  // namespace brask
