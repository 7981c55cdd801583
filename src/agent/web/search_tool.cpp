/*
 * Implements the WebSearch tool: it reads the arguments, runs the chosen searches side by side and
 * merges their hits into one numbered text and a structured result. external_provider decides from
 * the environment and the settings whether a further backend takes part, and sources_of maps the
 * requested names to the built-in ones. execute joins the tasks in the order in which they were
 * started, not that in which they finish, so the same answers give the same list. page_of supplies
 * the key by which duplicates are dropped.
 */
#include <algorithm>
#include <set>

#include "agent/tools/tool_arguments.h"
#include "agent/web/download.h"
#include "agent/web/search_sources.h"
#include "agent/web/web_tools.h"
#include "base/async/task.h"
#include "base/json/schema.h"
#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/without_slashes.h"
#include "models/engine_settings.h"
#include "models/provider_kind.h"

namespace brask {

namespace {

// The environment outranks the settings. A provider that is named but lacks its key, or for
// searxng its address, gives none at all; the search for whatever is configured happens only when
// the name is none of the three.
std::optional<SearchProvider> external_provider(const EngineSettings& config) {
  using enum SearchProvider::Kind;
  const std::string kTavily = "https://api.tavily.com/search", kExa = "https://api.exa.ai/search";
  const std::string& chosen = config.search.provider;
  const std::string name = to_lower(environment_value("BRASK_SEARCH_PROVIDER").value_or(chosen));
  const auto endpoint = environment_value("BRASK_SEARCH_ENDPOINT");
  const auto with_key = [&](SearchProvider::Kind kind, const std::string& usual,
                            const char* own) -> std::optional<SearchProvider> {
    auto key = environment_value("BRASK_SEARCH_API_KEY");
    // The key in the settings belongs to the provider named there. If the environment picks
    // another one, that key isn't sent to it.
    if (!key && name == chosen && !config.search.api_key.empty()) key = config.search.api_key;
    if (!key) key = environment_value(own);
    if (!key) return std::nullopt;
    return SearchProvider{kind, endpoint.value_or(usual), *key};
  };
  if (name == "tavily") return with_key(tavily, kTavily, "TAVILY_API_KEY");
  if (name == "exa") return with_key(exa, kExa, "EXA_API_KEY");
  if (name == "searxng") {
    const auto url = endpoint ? endpoint : environment_value("SEARXNG_URL");
    return url ? std::optional(SearchProvider{searxng, *url, ""}) : std::nullopt;
  }
  // No known name: the first variable that is set decides, in the order SearXNG, Tavily, Exa. The
  // general endpoint and key variables play no part here.
  if (const auto url = environment_value("SEARXNG_URL")) return SearchProvider{searxng, *url, ""};
  if (const auto key = environment_value("TAVILY_API_KEY"))
    return SearchProvider{tavily, kTavily, *key};
  if (const auto key = environment_value("EXA_API_KEY")) return SearchProvider{exa, kExa, *key};
  return std::nullopt;
}

// A built-in source with the other names it answers to. The function pointer fits the searches
// that share this signature; search_external takes a provider and is started separately.
struct Source {
  std::string_view name;
  std::vector<std::string_view> also;
  SearchAnswer (*search)(const HttpClient&, const SearchEndpoints&, const std::string&,
                         std::size_t);
};
// The order here is the order for "all". sources_of hands out pointers to these elements, which
// stay valid because the vector is constant.
const std::vector<Source> kSources = {{"web", {"ddg", "general"}, search_web},
                                      {"github", {"gh", "code"}, search_github},
                                      {"arxiv", {"paper", "papers", "scholar"}, search_arxiv}};

// Each once, in the order in which they were asked for.
std::vector<const Source*> sources_of(const Json& arguments) {
  std::vector<const Source*> sources;
  // Unknown names add nothing, and a source already listed isn't added again: "gh, all" gives
  // github, web, arxiv.
  const auto add = [&](std::string_view text) {
    const std::string name = to_lower(trim(text));
    for (const Source& source : kSources) {
      const bool is_meant = name == "all" || name == source.name ||
                            std::ranges::find(source.also, name) != source.also.end();
      if (is_meant && std::ranges::find(sources, &source) == sources.end()) {
        sources.push_back(&source);
      }
    }
  };
  if (const JsonArray* list = arguments["sources"].array()) {
    for (const Json& name : *list) add(name.text().value_or(""));
  } else {
    std::string_view names = first_member(arguments, {"sources", "source"}).text().value_or("");
    while (!names.empty()) add(take_until(',', names));
  }
  // Also reached when names were given but none of them is known.
  if (sources.empty()) add("web");
  return sources;
}

// What is the same for two links to one page.
std::string page_of(const std::string& url) {
  // Serves only for comparison and is never shown. Letter case is dropped throughout, so pages
  // whose addresses differ in nothing else count as one.
  std::string page = encode_url(trim(url)).value_or("");
  if (page.empty()) {
    return to_lower(without_slashes_at_end(trim(url)));
  }
  // The fragment goes first, since a slash before it is at the end only then: "/Cup/#top" becomes
  // "/Cup/", then "/Cup", and at last "/cup".
  page.resize(std::min(page.find('#'), page.size()));
  if (page.ends_with('/')) page.pop_back();
  return to_lower(page);
}

// Gives a block such as "[1] Green tea (web:wikipedia | 2024-05-01)" with indented lines below.
// The leading line break leaves an empty line between blocks.
std::string describe(std::size_t number, const SearchHit& hit) {
  std::string labels = hit.source;
  if (hit.published) labels += " | " + *hit.published;
  if (hit.meta) labels += " | " + *hit.meta;
  std::string text = "\n[" + std::to_string(number) + "] " + hit.title + " (" + labels +
                     ")\n    URL: " + hit.url + "\n";
  if (hit.pdf_url) text += "    PDF: " + *hit.pdf_url + "\n";
  if (!hit.snippet.empty()) text += "    " + hit.snippet + "\n";
  return text;
}

class WebSearchTool final : public ResearchTool {
 public:
  using ResearchTool::ResearchTool;

  std::string name() const override { return "WebSearch"; }
  std::string description() const override {
    return "Search public web pages, GitHub repositories, and arXiv papers with zero API keys "
           "required (and automatically merges an optional configured Tavily/Exa/SearXNG backend "
           "if present). Returns deduplicated titles, URLs, snippets, and arXiv PDF links.";
  }
  Json input_schema() const override {
    using namespace schema;
    return members(
        {{"query", described(kText, "Search query keywords or paper/repo name.")},
         {"sources", described(list_of(one_of({"web", "github", "arxiv", "all"})),
                               "Free built-in sources to query (default: [\"web\"]). Use [\"all\"] "
                               "or include \"github\" / \"arxiv\" for repositories and papers.")},
         {"limit",
          described(number(1, 20), "Maximum total deduplicated results to return (default 8).")}},
        {"query"});
  }
  Intents permission_intents(const Json& arguments, const EngineSettings&) const override {
    return {NetworkIntent{"search:" + required_query(arguments)}};
  }
  // Uses query_of rather than required_query, so that a call without a query can still be
  // described instead of refused.
  std::string display_description(const Json& arguments) const override {
    return "Search web: " + query_of(arguments);
  }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    const std::string query = required_query(arguments);
    const std::size_t limit = count_argument(arguments, "limit", 8, 20);
    const auto sources = sources_of(arguments);
    const SearchEndpoints endpoints{.external = external_provider(context.config)};
    const HttpClient client = research_client(context.config, std::chrono::seconds(18));

    // The tasks hold references to the query, the limit, the endpoints and the client. Those are
    // declared earlier and so outlive this vector, also when an exception leaves the function.
    std::vector<Task<SearchAnswer>> searches;
    if (endpoints.external) {
      searches.push_back(
          spawn([&] { return search_external(client, *endpoints.external, query, limit); }));
    }
    for (const Source* source : sources) {
      // `source` is captured by value because the loop variable changes while earlier tasks may
      // still be running.
      searches.push_back(spawn([&, source] {
        // Asks for at least five even if the limit is 2, which leaves spares when duplicates are
        // dropped.
        return source->search(client, endpoints, query, std::max<std::size_t>(limit, 5));
      }));
    }

    SearchHits hits;
    std::set<std::string> pages;
    JsonObject counts;
    JsonArray warnings;
    // The external backend, if there is one, was started first, so its hits take the first places
    // and win over duplicates from the others.
    for (auto& search : searches) {
      SearchAnswer answer = search.join();
      if (!answer.warning.empty()) warnings.push_back(answer.warning);
      for (SearchHit& hit : answer.hits) {
        // Counts what each service returned, before duplicates and the limit, so the sum can
        // exceed the number of results. The key is the hit's own source, such as "web:ddg".
        Json& count = counts.member(hit.source);
        count = count.natural().value_or(0) + 1;
        // The first hit for a page stays. Once the list is full, the rest are only counted.
        if (hits.size() < limit && pages.insert(page_of(hit.url)).second) {
          hits.push_back(std::move(hit));
        }
      }
    }
    std::string notes;
    for (const Json& warning : warnings) notes.append("\n- ").append(*warning.text());
    // Finding nothing is an error only if some search gave a warning; without one it is a normal
    // answer with 0 results.
    if (hits.empty() && !warnings.empty()) {
      return ToolOutput::error("WebSearch `" + query + "` returned 0 results.\nWarnings:" + notes);
    }
    std::string text =
        "WebSearch `" + query + "` — " + std::to_string(hits.size()) + " result(s):\n";
    for (std::size_t i = 0; i < hits.size(); ++i) text += describe(i + 1, hits[i]);
    if (!notes.empty()) text += "\nNotes:" + notes + "\n";
    // The built-in sources that were asked, whether or not they answered. An external backend
    // isn't among them and shows in the counts, warnings and results.
    JsonArray names;
    for (const Source* source : sources) names.push_back(source->name);
    return {.text = std::move(text),
            .structured = Json{{"query", query},
                               {"sources", std::move(names)},
                               {"count", hits.size()},
                               {"sourceCounts", std::move(counts)},
                               {"warnings", std::move(warnings)},
                               {"results", to_json(hits)}}};
  }

 private:
  static std::string query_of(const Json& arguments) {
    return std::string(trim(first_member(arguments, {"query", "q"}).text().value_or("")));
  }
  static std::string required_query(const Json& arguments) {
    std::string query = query_of(arguments);
    if (query.empty()) refuse("WebSearch requires a non-empty `query`");
    return query;
  }
};

}  // namespace

std::shared_ptr<const KernelTool> web_search_tool(bool deferred) {
  return std::make_shared<WebSearchTool>(deferred);
}

}  // namespace brask
