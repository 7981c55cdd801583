// The services that WebSearch asks, each with one function. None of them fails: who can't be
// reached gives no hits and a warning that says why.
#pragma once

#include <optional>
#include <string>

#include "agent/web/search_answers.h"
#include "base/net/http_client.h"

namespace brask {

struct SearchProvider {
  enum class Kind { tavily, exa, searxng };
  Kind kind;
  std::string endpoint;
  std::string key;
};

struct SearchEndpoints {
  std::optional<SearchProvider> external;  // what the user has besides
  std::string duckduckgo = "https://html.duckduckgo.com/html/";
  std::string wikipedia = "https://en.wikipedia.org/w/api.php";
  std::string github = "https://api.github.com/search/repositories";
  std::string arxiv = "https://export.arxiv.org/api/query";
};

struct SearchAnswer {
  SearchHits hits;
  std::string warning;
};

SearchAnswer search_external(const HttpClient& client, const SearchProvider& provider,
                             const std::string& query, std::size_t limit);
// Falls back to Wikipedia.
SearchAnswer search_web(const HttpClient& client, const SearchEndpoints& endpoints,
                        const std::string& query, std::size_t limit);
SearchAnswer search_github(const HttpClient& client, const SearchEndpoints& endpoints,
                           const std::string& query, std::size_t limit);
SearchAnswer search_arxiv(const HttpClient& client, const SearchEndpoints& endpoints,
                          const std::string& query, std::size_t limit);

}  // namespace brask
