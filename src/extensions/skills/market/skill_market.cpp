/*
 * Searches the enabled marketplaces at once and merges what they find, and later finds the
 * marketplace that an installation id belongs to. Each source is asked in a task of its own, where
 * its answer is parsed and turned into common items; a Failure there becomes a line in
 * source_errors, so the others still count. The ids carry the provider and the base URL, and
 * resolve_market_installation compares them with what base_of gives, so the two must keep
 * agreeing. Descriptions read from pages are cached across searches.
 */
#include "extensions/skills/market/skill_market.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <map>
#include <set>

#include "base/async/guarded.h"
#include "base/async/task.h"
#include "base/containers/bounded_lru_map.h"
#include "base/json/record_code.h"
#include "base/net/http_client.h"
#include "base/net/http_status.h"
#include "base/net/url.h"
#include "base/text/fill_in.h"
#include "base/text/percent_encoded.h"
#include "base/text/trim.h"
#include "base/text/without_slashes.h"
#include "extensions/skills/market/market_client.h"
#include "extensions/skills/skill_names.h"

namespace brask {

template struct RecordCode<SkillMarketResults>;

// As the two kinds of marketplace answer.
struct SkillSearchApiItem {
  std::string id;
  std::string name;
  std::string description;
  std::string source;
  std::uint64_t installs = 0;

  // The id and the name are required because the page's address and the installation id are built
  // from them.
  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("name", it.name, required);
    f("description", it.description);
    f("source", it.source);
    f("installs", it.installs);
  }
};
struct SkillSearchApiResponse {
  std::vector<SkillSearchApiItem> skills;
  static void fields(auto& f, auto& it) { f("skills", it.skills); }
};
struct SkillHubSearchItem {
  std::string slug;
  std::string display_name;
  std::optional<std::string> summary;

  static void fields(auto& f, auto& it) {
    f("slug", it.slug, required);
    f("displayName", it.display_name, required, alias("name"));
    f("summary", it.summary, alias("description"));
  }
};
struct SkillHubSearchResponse {
  std::vector<SkillHubSearchItem> results;
  static void fields(auto& f, auto& it) { f("results", it.results); }
};

template struct RecordCode<SkillSearchApiResponse>;
template struct RecordCode<SkillHubSearchResponse>;

namespace {

using Items = std::vector<SkillMarketItem>;

constexpr std::size_t kLargestAnswer = 4 << 20;
constexpr std::size_t kSearchedPage = 512 << 10;

// The result has no slash at its end, so paths are joined to it with exactly one. It's also part
// of each installation id: a URL ending in /x/ and one ending in /x give the same base, while
// another host makes earlier ids unknown.
std::string base_of(const SkillMarketSource& source) {
  std::string url(without_slashes_at_end(trim(source.url)));
  const SkillMarketSource usual;
  // The environment variable replaces only the default marketplace: id, provider and URL must all
  // be unchanged. The slash is put back for the comparison because it was stripped above.
  const bool is_usual =
      source.id == usual.id && source.provider == usual.provider && url + "/" == usual.url;
  if (const char* other = std::getenv("SKILLS_API_URL"); other && is_usual) url = trim(other);
  const auto whole = encode_url(url);
  if (!whole) throw Failure("Invalid marketplace URL");
  // A URL that public_url would alter is refused rather than quietly repaired.
  if (whole != public_url(url)) {
    throw Failure(
        "Marketplace URL must be an HTTP(S) deployment root without credentials, query or "
        "fragment");
  }
  return std::string(without_slashes_at_end(*whole));
}

// Nothing for an id that could lead anywhere else.
std::optional<std::string> page_of(const std::string& base, std::string_view id) {
  id = trim(id);
  id.remove_prefix(std::min(id.find_first_not_of('/'), id.size()));
  // The id comes from the marketplace's answer. The slashes put around it let one search find a
  // dot segment at the start and the end too: "./a" becomes "/./a/", and "a/." becomes "/a/./".
  const bool is_strange = id.empty() || id.ends_with('/') || id.find("..") != id.npos ||
                          id.find("//") != id.npos ||
                          ("/" + std::string(id) + "/").find("/./") != std::string::npos ||
                          std::ranges::any_of(id, [](char c) {
                            // Without the cast, the bytes of UTF-8 beyond ASCII would be negative
                            // where char is signed, and such ids would be refused.
                            return static_cast<unsigned char>(c) <= 0x20 ||
                                   std::string_view("@?#\\\x7F").find(c) != std::string_view::npos;
                          });
  return is_strange ? std::nullopt : encode_url(base + "/" + std::string(id));
}

// Many skills come without a word about them. Their pages have some.
void add_descriptions(Items& items, const std::string& base) {
  // Shared by all searches and never destroyed, so that a task still running at exit finds it. The
  // base is part of the key because two marketplaces can use the same id.
  static auto& known = *new Guarded<BoundedLruMap<std::string, std::string>>(
      BoundedLruMap<std::string, std::string>(512));
  struct Found {
    std::string id;
    std::optional<std::string> description;  // nothing when the next search should ask again
  };
  std::map<std::string, std::string> found;
  std::vector<std::string> unknown;
  {
    // The lock covers only the lookup and is taken again for storing, so no search waits for
    // another's network.
    const auto cache = known.lock();
    for (SkillMarketItem& item : items) {
      if (!is_blank(item.description)) continue;
      if (const auto* text = cache->find(base + "#" + item.id)) {
        item.description = *text;
      } else {
        unknown.push_back(item.id);
      }
    }
  }
  constexpr std::size_t kAtOnce = 6;
  TaskGroup<Found> reading;
  const auto take_one = [&] {
    const Found page = wait_for(reading.next()).join();
    if (page.description) found[page.id] = *page.description;
  };
  for (const std::string& id : unknown) {
    const auto url = page_of(base, id);
    if (!url) continue;
    // With six pages under way, one must finish before the next starts. Results are taken only by
    // the caller, not inside the tasks, so `found` needs no lock.
    if (reading.size() == kAtOnce) take_one();
    reading.spawn([id, url = *url]() -> Found {
      try {
        const WholeReply reply =
            ask_market(url, "", std::chrono::seconds(8), kSearchedPage, /*may_cut=*/true);
        if (reply.is_good()) return {id, description_on_page(reply.text)};
        // An empty text is cached as an answer, so a missing page isn't asked for again while the
        // entry lasts. Other bad statuses may pass, and aren't kept.
        if (reply.status == 404) return {id, ""};
        return {id, std::nullopt};
      } catch (const Failure&) {
        return {id, std::nullopt};
      }
    });
  }
  while (!reading.empty()) take_one();

  const auto cache = known.lock();
  for (const auto& [id, description] : found) cache->put(base + "#" + id, description);
  for (SkillMarketItem& item : items) {
    const auto text = found.find(item.id);
    if (is_blank(item.description) && text != found.end()) item.description = text->second;
  }
}

Items search_directory(const SkillMarketSource& source, const std::string& base,
                       const std::string& query, std::size_t limit) {
  WholeReply reply;
  try {
    reply = ask_market(fill_in("{}/api/search?q={}&limit={}", base, percent_encoded(query), limit),
                       source.api_token, std::chrono::seconds(15), kLargestAnswer);
  } catch (const HttpError&) {
    throw Failure("Could not reach marketplace. Check the URL and network connection.");
  }
  if (!reply.is_good()) {
    throw Failure(fill_in("Skill market request failed with status {}", status_text(reply.status)));
  }
  SkillSearchApiResponse response;
  try {
    response = parse_record<SkillSearchApiResponse>(reply.text);
  } catch (const JsonError& error) {
    throw Failure(std::string("Failed to decode skill market response: ") + error.what());
  }
  Items items;
  std::set<std::string> coordinates;
  for (const SkillSearchApiItem& it : response.skills) {
    if (items.size() == limit) break;  // each may need a page of its own
    const std::string repository(trim(it.source));
    // A source of "a/b" and a name of "pdf" give "a/b@pdf". Without a source the id takes its
    // place, unless it already holds an @ and is the whole coordinate.
    std::string coordinate = (repository.empty() ? it.id : repository) + "@" + it.name;
    if (repository.empty() && it.id.find('@') != std::string::npos) coordinate = it.id;
    if (!coordinates.insert(coordinate).second) continue;
    items.push_back({.id = it.id,
                     .name = it.name,
                     .description = it.description,
                     .source = repository,
                     .installs = it.installs,
                     .url = page_of(base, it.id).value_or(""),
                     .install_id = coordinate});
  }
  // This has to come before search_one puts provider and base in front of the ids, since pages are
  // found by the bare id.
  add_descriptions(items, base);
  return items;
}

Items search_hub(const SkillMarketSource& source, const std::string& base, const std::string& query,
                 std::size_t limit) {
  WholeReply reply;
  try {
    reply = ask_market(
        fill_in("{}/api/v1/search?q={}&limit={}&page=0", base, percent_encoded(query), limit),
        source.api_token, std::chrono::seconds(60), kLargestAnswer);
  } catch (const HttpError&) {
    throw Failure("Could not reach SkillHub. Check the URL and network connection.");
  }
  check_hub_status(reply.status);
  SkillHubSearchResponse response;
  try {
    response = parse_record<SkillHubSearchResponse>(reply.text);
  } catch (const JsonError&) {
    throw Failure("Invalid SkillHub search response");
  }
  Items items;
  for (const SkillHubSearchItem& it : response.results) {
    // The slug becomes part of a path and of an installation id, so it's checked before use.
    validate_slug(it.slug);
    items.push_back({.id = it.slug,
                     .name = it.display_name,
                     .description = it.summary.value_or(""),
                     .source = base,
                     .url = base + "/space/" + hub_path(it.slug),
                     .install_id = it.slug});
  }
  return items;
}

Items search_one(const SkillMarketSource& source, const std::optional<std::string>& query,
                 std::size_t limit) {
  const std::string base = base_of(source);
  Items items;
  if (source.provider == "skillhub") {
    items = search_hub(source, base, query.value_or(""), limit);
  } else if (source.provider == "plumira") {
    // Without a query the directory is asked for "skill", and the hub for an empty text.
    items = search_directory(source, base, query.value_or("skill"), limit);
  } else {
    throw Failure("Unsupported marketplace API format");
  }
  for (SkillMarketItem& item : items) {
    item.market_name = source.name;
    // An item a/b@pdf becomes plumira:BASE#a/b@pdf, which ties it to the marketplace it was found
    // in, whatever others are configured.
    item.id = fill_in("{}:{}#{}", source.provider, base, item.id);
    item.install_id = fill_in("{}:{}#{}", source.provider, base, item.install_id);
  }
  return items;
}

// One of each in turn, and each skill once.
Items in_turns(const std::vector<Items>& lists, std::size_t limit) {
  Items merged;
  std::set<std::string> taken;
  // With a limit of 2, lists of [pdf, bare] and [tool] give pdf and tool: the first round fills
  // it, and bare isn't taken. A duplicate uses up its list's turn without adding anything.
  for (std::size_t at = 0;; ++at) {
    bool has_more = false;
    for (const Items& items : lists) {
      if (at >= items.size()) continue;
      if (merged.size() == limit) return merged;
      has_more = true;
      if (taken.insert(items[at].install_id).second) merged.push_back(items[at]);
    }
    if (!has_more) return merged;
  }
}

}  // namespace

SkillMarketResults search_skill_markets(const SkillMarketConfig& markets,
                                        const std::optional<std::string>& query,
                                        std::size_t limit) {
  struct Answer {
    std::size_t number;
    Items items;
    std::string fault;
  };
  TaskGroup<Answer> asking;
  std::size_t count = 0;
  for (const SkillMarketSource& source : markets.sources) {
    if (!source.enabled) continue;
    // Numbers count only enabled sources and follow the settings. Answers come in any order, and
    // the number puts each list back in its place, so the merged order doesn't depend on speed.
    // The faults stay in order of arrival.
    asking.spawn([number = count++, source, query, limit]() -> Answer {
      try {
        return {number, search_one(source, query, limit), ""};
      } catch (const Failure& failure) {
        return {number, {}, source.name + ": " + failure.what()};
      }
    });
  }
  SkillMarketResults results;
  std::vector<Items> lists(count);
  while (!asking.empty()) {
    Answer answer = wait_for(asking.next()).join();
    if (!answer.fault.empty()) results.source_errors.push_back(std::move(answer.fault));
    lists[answer.number] = std::move(answer.items);
  }
  results.skills = in_turns(lists, limit);
  return results;
}

MarketInstallation resolve_market_installation(const SkillMarketConfig& markets,
                                               const std::string& package) {
  const bool is_plain = !package.starts_with("skillhub:") && !package.starts_with("plumira:");
  for (const SkillMarketSource& source : markets.sources) {
    const bool is_directory = source.provider == "plumira";
    if (!source.enabled || (!is_directory && source.provider != "skillhub")) continue;
    std::string base;
    try {
      base = base_of(source);
    } catch (const Failure&) {
      continue;  // nothing ever came from there
    }
    // The # ends the base, so a base ending in /x doesn't match an id with /x2. A plain coordinate
    // such as a/b@pdf names no marketplace and goes to the first enabled directory whose URL can
    // be used.
    if (package.starts_with(fill_in("{}:{}#", source.provider, base)) ||
        (is_directory && is_plain)) {
      return {source, base};
    }
  }
  throw Failure("Marketplace changed or is disabled. Refresh marketplace results and retry.");
}

std::string hub_path(const std::string& slug) {
  // "team--tool" becomes team/tool, and "tool" becomes global/tool. Only the first -- splits, so
  // "a--b--c" gives a/b--c. The parts are encoded apart, so that the slash between them stays a
  // separator.
  const std::size_t split = slug.find("--");
  if (split == slug.npos) return "global/" + percent_encoded(slug);
  return percent_encoded(slug.substr(0, split)) + "/" + percent_encoded(slug.substr(split + 2));
}

void check_hub_status(int status) {
  if (status == 403) {
    throw Failure("You do not have permission to access this SkillHub resource.");
  }
  if (status == 401) throw Failure("SkillHub authentication failed. Check the API token.");
  // The two above have texts of their own; whatever else lies outside 200 to 299 fails here, a
  // leftover redirect too.
  if (status / 100 != 2) throw Failure(fill_in("SkillHub request failed with status {}", status));
}

}  // namespace brask
