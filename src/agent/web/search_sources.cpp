/*
 * Asks each search service over HTTP and returns its hits with a warning instead of an error. A
 * request goes through ask, or ask_for_json on top of it, where failures of the transfer, the
 * status or the JSON become NoAnswer with wording chosen by the caller. answer_of turns NoAnswer
 * into a warning; search_web catches the first one itself in order to try a second service. Other
 * exceptions pass through to the caller.
 */
#include "agent/web/search_sources.h"

#include "agent/web/download.h"
#include "base/async/cancel.h"
#include "base/text/percent_encoded.h"
#include "base/text/utf8.h"
#include "models/provider_kind.h"

namespace brask {

namespace {

constexpr std::size_t kLargestAnswer = 8 << 20;
constexpr std::chrono::minutes kLongestWait(1);

// Sent with the requests that get() builds; those from post() go without it.
const HttpHeaders kAsBrowser = {{"User-Agent", std::string(kResearchUserAgent)}};

// No answer that one could read.
struct NoAnswer : Failure {
  using Failure::Failure;
};

// The pieces of a warning: `request_failed`, reason and `end` make "ddg failed (…)", while
// `status` and the code make "ddg HTTP 503". If `unreadable` is empty, a body that can't be read
// or parsed gives an empty message, and so no warning.
struct Words {
  std::string request_failed;  // with the reason in parentheses, or behind a colon
  std::string status;
  std::string unreadable = {};
  std::string end = {};
};

std::string ask(const HttpClient& client, HttpRequest request, const Words& words) {
  // Both POST requests here carry the user's key, in the body or a header, and they stay at the
  // endpoint. A redirect they get ends as a status failure below.
  request.follow_redirects = request.method == "GET";
  HttpReply reply = client.send(std::move(request));
  HttpHead head;
  try {
    head = wait_for(reply.head());
  } catch (const HttpError& error) {
    throw NoAnswer(words.request_failed + error.what() + words.end);
  }
  // Integer division keeps the whole 2xx range: 204 gives 2 and passes, 404 gives 4.
  if (head.status / 100 != 2) throw NoAnswer(words.status + " " + std::to_string(head.status));
  try {
    // The minute covers the body alone, after the head has come. Running out of time gives no
    // text, which is thrown as an HttpError so that the handler below words it like any other
    // failed read.
    const auto text = within(kLongestWait, [&] { return reply.read_all(kLargestAnswer); });
    if (!text) throw HttpError(HttpError::Kind::timeout, "the answer took too long");
    return to_utf8(*text);
  } catch (const HttpError& error) {
    throw NoAnswer(words.unreadable.empty() ? "" : words.unreadable + error.what());
  }
}

Json ask_for_json(const HttpClient& client, HttpRequest request, const Words& words) {
  const std::string text = ask(client, std::move(request), words);
  try {
    return parse_json(text);
  } catch (const JsonError& error) {
    throw NoAnswer(words.unreadable.empty() ? "" : words.unreadable + error.what());
  }
}

// Runs a search and keeps either its hits or the reason of its failure. An empty reason leaves an
// answer with neither.
SearchAnswer answer_of(const auto& search) {
  try {
    return {search(), ""};
  } catch (const NoAnswer& failure) {
    return {{}, failure.what()};
  }
}

HttpRequest get(std::string url) { return {.url = std::move(url), .headers = kAsBrowser}; }

HttpRequest post(const std::string& url, const Json& body, HttpHeaders headers = {}) {
  headers.emplace_back("Content-Type", "application/json");
  return {.url = url, .method = "POST", .headers = std::move(headers), .body = write_json(body)};
}

}  // namespace

SearchAnswer search_external(const HttpClient& client, const SearchProvider& provider,
                             const std::string& query, std::size_t limit) {
  using enum SearchProvider::Kind;
  std::string name;
  HttpRequest request;
  // Each case sets both the request and the name. The name goes into the warnings and, behind
  // "external:", into the source by which parse_external_json picks the members to read.
  switch (provider.kind) {
    case tavily:
      name = "tavily";
      request = post(provider.endpoint, {{"api_key", provider.key},
                                         {"query", query},
                                         {"max_results", limit},
                                         {"search_depth", "basic"},
                                         {"include_answer", false}});
      break;
    case exa:
      name = "exa";
      request = post(provider.endpoint,
                     {{"query", query},
                      {"numResults", limit},
                      {"contents", {{"highlights", {{"numSentences", 2}}}}}},
                     {{"x-api-key", provider.key}});
      break;
    case searxng:
      name = "searxng";
      // An endpoint may bring parameters of its own: with a "?" already in it, the query is added
      // by "&q=" instead of "?q=".
      request = get(provider.endpoint +
                    (provider.endpoint.find('?') == std::string::npos ? "?q=" : "&q=") +
                    percent_encoded(query) + "&format=json");
  }
  return answer_of([&] {
    const Json answer =
        ask_for_json(client, std::move(request),
                     {name + " request failed: ", name + " HTTP", name + " json error: "});
    return parse_external_json(answer, "external:" + name, limit);
  });
}

SearchAnswer search_web(const HttpClient& client, const SearchEndpoints& endpoints,
                        const std::string& query, std::size_t limit) {
  const std::string instead = "; fell back to wikipedia";
  // Says why the first service gave nothing. It stays empty if the page arrived but couldn't be
  // read to its end, and then the fallback goes unmentioned.
  std::string note;
  try {
    HttpRequest request = get(endpoints.duckduckgo + "?q=" + percent_encoded(query));
    request.headers.emplace_back("Accept", "text/html,application/xhtml+xml");
    const std::string page =
        ask(client, std::move(request),
            {.request_failed = "ddg failed (", .status = "ddg HTTP", .end = ")"});
    SearchHits hits = parse_duckduckgo_html(page, limit);
    if (!hits.empty()) return {std::move(hits), ""};
    note = "ddg returned 0 parsed results" + instead;
  } catch (const NoAnswer& failure) {
    note = failure.what();
    if (!note.empty()) note += instead;
  }
  const SearchAnswer second = answer_of([&] {
    const Json answer = ask_for_json(
        client,
        get(endpoints.wikipedia + "?action=query&list=search&srsearch=" + percent_encoded(query) +
            "&srlimit=" + std::to_string(limit) + "&format=json"),
        {.request_failed = "wikipedia failed (", .status = "wikipedia HTTP", .end = ")"});
    return parse_wikipedia_json(answer, limit);
  });
  // A separator is needed only between two texts, as in "ddg HTTP 503; fell back to wikipedia;
  // wikipedia HTTP 500".
  const bool both = !note.empty() && !second.warning.empty();
  return {second.hits, note + (both ? "; " : "") + second.warning};
}

SearchAnswer search_github(const HttpClient& client, const SearchEndpoints& endpoints,
                           const std::string& query, std::size_t limit) {
  HttpRequest request = get(endpoints.github + "?q=" + percent_encoded(query) +
                            "&per_page=" + std::to_string(limit) + "&sort=stars&order=desc");
  request.headers.emplace_back("Accept", "application/vnd.github+json");
  // Optional: without it the search goes out with no Authorization header. Comparing with a fresh
  // SearchEndpoints means that a changed endpoint never gets the token.
  const auto token = environment_value("GITHUB_TOKEN");
  // It was given for that service and no other.
  if (token && endpoints.github == SearchEndpoints().github) {
    request.headers.emplace_back("Authorization", "Bearer " + *token);
  }
  return answer_of([&] {
    const Json answer =
        ask_for_json(client, std::move(request),
                     {"github request failed: ", "github HTTP", "github json parse error: "});
    return parse_github_repos_json(answer, limit);
  });
}

SearchAnswer search_arxiv(const HttpClient& client, const SearchEndpoints& endpoints,
                          const std::string& query, std::size_t limit) {
  // The feed is XML, so it takes ask directly. One that arrives but can't be parsed gives no hits
  // and no warning.
  return answer_of([&] {
    const std::string feed =
        ask(client,
            get(endpoints.arxiv + "?search_query=all:" + percent_encoded(query) +
                "&start=0&max_results=" + std::to_string(limit) +
                "&sortBy=relevance&sortOrder=descending"),
            {"arxiv request failed: ", "arxiv HTTP", "arxiv read error: "});
    return parse_arxiv_atom_xml(feed, limit);
  });
}

}  // namespace brask
