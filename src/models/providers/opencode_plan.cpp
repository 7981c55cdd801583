/*
 * Turns the public catalogue's entries for the two plans into models that carry their own format
 * and request address. list_opencode_models takes a catalogue from current_catalog, which keeps
 * the last one for the whole process behind a lock, and hands it to read_opencode_models. That
 * reads the plan's provider, lets format_of choose how a model is spoken to and leaves out those
 * without a format. Both tables are used by position, so the order of their rows matters.
 */
#include "models/providers/opencode_plan.h"

#include <algorithm>
#include <map>

#include "base/async/fair_guarded.h"
#include "base/files/json_file.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/without_slashes.h"
#include "models/public_catalog/catalog_service.h"

namespace brask {

namespace {

struct Plan {
  const char* key;  // in the catalogue
  const char* base_url;
};
// The value of an OpenCodePlan is the index here, so the rows have to stand in the order of that
// enum.
constexpr Plan kPlans[] = {{"opencode", "https://opencode.ai/zen/v1"},
                           {"opencode-go", "https://opencode.ai/zen/go/v1"}};
const Plan& of(OpenCodePlan plan) { return kPlans[static_cast<std::size_t>(plan)]; }

struct Format {
  const char* name;
  const char* path;
};
// format_of picks rows by number, and the order of the rows is also the order of the groups in the
// listing.
constexpr Format kFormats[] = {
    {"openai", "/chat/completions"}, {"responses", "/responses"}, {"anthropic", "/messages"}};

// How a model is reached: what it says itself, or else what its provider says.
struct Access {
  std::optional<std::string> npm;
  std::optional<std::string> api;
  static void fields(auto& f, auto& it) {
    f("npm", it.npm);
    f("api", it.api);
  }
};
struct Model {
  std::optional<std::string> id;
  std::optional<std::string> name;
  std::optional<std::string> status;
  std::optional<Access> provider;
  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("name", it.name);
    f("status", it.status);
    f("provider", it.provider);
  }
  // A model without a status compares unequal and so stays.
  bool is_retired() const { return status == "deprecated"; }
};
struct Provider {
  Access access;
  std::map<std::string, Model> models;
  static void fields(auto& f, auto& it) {
    // The provider's own npm and api stand beside "models" in one object, so they are read in
    // place and not as a nested member.
    Access::fields(f, it.access);
    f("models", it.models);
  }
};

Provider read_provider(const Json& catalog, OpenCodePlan plan) {
  const char* key = of(plan).key;
  if (!catalog.object()) throw Failure("OpenCode base catalog must be an object");
  const Json* provider = catalog.find(key);
  if (!provider) throw Failure(fill_in("OpenCode base catalog is missing {}", key));
  try {
    return RecordCode<Provider>::read(*provider);
  } catch (const JsonError& error) {
    throw Failure(fill_in("parse OpenCode base provider {}: {}", key, error.what()));
  }
}

// Nothing for one that we can't speak with.
const Format* format_of(const Model& model, const Access& usual) {
  const Access own = model.provider.value_or(Access());
  // An own value wins even when it is empty: a model with npm "" doesn't fall back on its
  // provider's package and is judged by its address instead.
  const std::string npm = to_lower(own.npm ? *own.npm : usual.npm.value_or(""));
  std::string api = own.api ? *own.api : usual.api.value_or("");
  if (contains_any(npm, {"openai-compatible"})) return &kFormats[0];
  if (contains_any(npm, {"anthropic"})) return &kFormats[2];
  // Compared at the end, so that "@ai-sdk/openai" matches while a longer name that merely begins
  // like it doesn't.
  if (npm.ends_with("/openai")) return &kFormats[1];
  api.resize(without_slashes_at_end(api).size());
  const auto found =
      std::ranges::find_if(kFormats, [&](const Format& it) { return api.ends_with(it.path); });
  return found == std::end(kFormats) ? nullptr : found;
}

constexpr auto kKept = std::chrono::hours(1);

// What the catalogue says of the plans.
struct Plans {
  // Holds just the entries of the two plans, under the keys that they have in the whole catalogue.
  JsonObject catalog;
  // When the catalogue was last read with success, not when it runs out; empty before that.
  std::optional<Deadline> read;
};

// Tries the known document, then the file that the environment names, then its address. A file
// that yields nothing becomes null, which read_provider refuses as no object.
Json newest_catalog(const PublicCatalogService& known, const HttpClient& client) {
  if (const auto document = known.document(kKept)) return parse_json(*document);
  const CatalogOrigin origin = CatalogOrigin::from_environment();
  if (!origin.file.empty()) return read_json_file(origin.file).value_or(Json());
  std::optional<Fetched> answer;
  try {
    answer = within(std::chrono::seconds(15), [&] { return fetch(client, origin.url, {}); });
  } catch (const HttpError& error) {
    throw Failure(std::string("fetch OpenCode base catalog: ") + error.what());
  }
  if (!answer) throw Failure("fetch OpenCode base catalog: the request timed out");
  if (answer->status / 100 != 2) {
    throw Failure("OpenCode base catalog request failed: HTTP " + std::to_string(answer->status));
  }
  try {
    return parse_json(answer->body);
  } catch (const JsonError& error) {
    throw Failure(std::string("decode OpenCode base catalog: ") + error.what());
  }
}

// Several who ask at once share one request.
Json current_catalog(const PublicCatalogService& known, const HttpClient& client) {
  // Never destroyed, so a thread that is still running when the process ends doesn't find it gone.
  static auto& last = *new FairGuarded<Plans>();
  // Held during the request as well. Who waits here finds the fresh catalogue afterwards; after a
  // failure nothing was stored, and the next one tries again.
  const auto plans = last.lock();
  if (plans->read && Clock::now() < *plans->read + kKept) return plans->catalog;
  const Json catalog = newest_catalog(known, client);
  Plans found{.read = Clock::now()};
  for (const OpenCodePlan plan : {OpenCodePlan::zen, OpenCodePlan::go}) {
    // Called for its exceptions alone. Both plans have to be readable before the catalogue is
    // kept, whichever of them was asked for.
    read_provider(catalog, plan);
    found.catalog.set(of(plan).key, catalog[of(plan).key]);
  }
  *plans = std::move(found);
  return plans->catalog;
}

}  // namespace

// The rest has to match exactly: ".../zen/go/v1//" is a plan's address,
// ".../zen/v1/chat/completions" isn't.
std::optional<OpenCodePlan> opencode_plan(std::string_view base_url) {
  base_url = without_slashes_at_end(base_url);
  for (const OpenCodePlan plan : {OpenCodePlan::zen, OpenCodePlan::go}) {
    if (base_url == of(plan).base_url) return plan;
  }
  return std::nullopt;
}

std::vector<ListedModel> read_opencode_models(const Json& catalog, OpenCodePlan plan) {
  const Provider provider = read_provider(catalog, plan);
  const std::string base = of(plan).base_url;
  std::vector<ListedModel> models;
  // One pass for each format groups the result by format, in the order of the table.
  for (const Format& format : kFormats) {
    std::map<std::string, ListedModel> found;  // by id in lower case
    for (const auto& [key, model] : provider.models) {
      const std::string id(trim(model.id.value_or(key)));
      // format_of returns pointers into kFormats, so comparing addresses is enough. A null one
      // never matches, which drops the model.
      if (id.empty() || model.is_retired() || format_of(model, provider.access) != &format)
        continue;
      ListedModel listed{
          .id = id, .api_format = format.name, .base_url = base, .request_url = base + format.path};
      const std::string name(trim(model.name.value_or("")));
      if (!name.empty() && name != id) listed.display_name = name;
      // Of ids that differ only in case the first stays, in the order of the catalogue's keys.
      found.try_emplace(to_lower(id), std::move(listed));
    }
    std::vector<ListedModel> sorted;
    for (auto& [id, model] : found) sorted.push_back(std::move(model));
    // By the name that people see, whatever its case; the id settles ties.
    std::ranges::stable_sort(sorted, {}, [](const ListedModel& it) {
      return std::pair(to_lower(it.display_name.value_or(it.id)), it.id);
    });
    std::ranges::move(sorted, std::back_inserter(models));
  }
  return models;
}

std::vector<ListedModel> list_opencode_models(OpenCodePlan plan, const PublicCatalogService& known,
                                              const HttpClient& client) {
  return read_opencode_models(current_catalog(known, client), plan);
}

}  // namespace brask
