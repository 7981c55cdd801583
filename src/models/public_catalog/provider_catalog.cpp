/*
 * Joins the built-in table of providers with the public catalogue, in three forms.
 * provider_catalog() lists the built-in providers with their endpoints and models, where the table
 * decides on providers and order and the public catalogue adds what it knows of each model.
 * reasoning_catalog() goes by the public catalogue alone and keeps just the models that reason.
 * trusted_binding() goes the other way, from an address and a model name back to an entry of the
 * public catalogue. The functions keep no state, and their results own their text.
 */
#include "models/public_catalog/provider_catalog.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <set>

#include "base/crypto/hash.h"
#include "base/json/as_list.h"
#include "base/json/only_filled.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "models/public_catalog/builtin_providers.h"

namespace brask {

template struct RecordCode<CatalogLimits>;
template struct RecordCode<CatalogPrices>;

namespace {

using Names = std::set<std::string_view>;

// The provider's endpoints that serve models of one of these; all without a choice.
JsonArray endpoints_for(const BuiltinProvider& provider, const Names* upstream) {
  JsonArray ids;
  for (const BuiltinEndpoint& endpoint : provider.endpoints) {
    // An endpoint without catalogue names of its own serves none of the given ones, so it appears
    // only when the caller passes null.
    const bool serves = !upstream || std::ranges::any_of(endpoint.catalog_ids, [&](auto id) {
      return upstream->contains(id);
    });
    if (serves) ids.emplace_back(endpoint.id);
  }
  return ids;
}

// For optional records: an empty one becomes a null value instead of being dereferenced.
Json shown(const auto& record) { return record ? to_json(*record) : Json(); }

// `recommended` are those that this program names as well.
Json described(const BuiltinProvider& provider, const PublicModel& model, const Names& upstream,
               bool recommended) {
  // A model that doesn't state its modalities is treated as having none listed, and then its
  // attachment flag alone decides on "attachment".
  const CatalogModalities modalities = model.modalities.value_or(CatalogModalities());
  // Inputs of text and image make this true, so such a model is shown as taking attachments even
  // when the catalogue doesn't say so itself.
  const bool more_than_text =
      std::ranges::any_of(modalities.input, [](const auto& kind) { return kind != "text"; });
  return only_filled(
      {{"id", model.id},
       {"display_name", model.name},
       {"description", model.description},
       {"recommended", recommended},
       {"source", recommended ? "merged" : "models_dev"},
       {"family", model.family},
       {"status", model.status},
       {"release_date", model.release_date},
       {"last_updated", model.last_updated},
       {"knowledge", model.knowledge},
       {"open_weights", model.open_weights},
       {"catalog_provider_ids", as_list(upstream)},
       {"endpoint_ids", endpoints_for(provider, &upstream)},
       {"capabilities",
        only_filled({{"chat", true},
                     {"tool_call", model.tool_call.value_or(false)},
                     {"reasoning", model.reasons()},
                     {"attachment", model.attachment.value_or(false) || more_than_text},
                     {"structured_output", model.structured_output.value_or(false)},
                     {"input_modalities", as_list(modalities.input)},
                     {"output_modalities", as_list(modalities.output)}})},
       {"limits", shown(model.limit)},
       {"pricing", shown(model.cost)}});
}

// One that nothing but this program tells of.
Json recommended_model(const BuiltinProvider& provider, std::string_view id) {
  // The public catalogue gave nothing on this model, so the capabilities beyond chat are given as
  // false rather than guessed, and all endpoints of the provider are listed.
  return only_filled({{"id", id},
                      {"recommended", true},
                      {"source", "marivex"},
                      {"catalog_provider_ids", as_list(provider.catalog_ids)},
                      {"endpoint_ids", endpoints_for(provider, nullptr)},
                      {"capabilities",
                       {{"chat", true},
                        {"tool_call", false},
                        {"reasoning", false},
                        {"attachment", false},
                        {"structured_output", false}}}});
}

// Collects the chat models from all the provider's names in the public catalogue, one entry for
// each id, and puts the recommended ones first. With the recommended b and x, and a, b and c
// found, the result is b, a, c. x is left out, because the program's own list stands in only when
// nothing at all was found.
JsonArray models_of(const BuiltinProvider& provider, const PublicCatalog& catalog) {
  struct Found {
    // Points into the catalogue, which must outlive the map; the ids used as keys are views of it
    // too.
    const PublicModel* model;
    Names upstream;
  };
  std::map<std::string_view, Found> found;
  // Ids that have been met as deprecated and not as current. They matter for the fallback below,
  // which mustn't recommend a model that the catalogue has given up.
  Names outdated;
  // A curated provider isn't looked up, so nothing is found and its own list is used as it stands.
  const bool looks = provider.policy != ModelPolicy::curated;
  for (const std::string_view upstream : provider.catalog_ids) {
    const PublicProvider* const listed = looks ? catalog.provider(upstream) : nullptr;
    if (!listed) continue;
    for (const auto& [key, model] : listed->models) {
      if (!model.is_chat()) continue;
      if (equal_ignoring_case(model.status.value_or(""), "deprecated")) {
        // One current listing outweighs the deprecated ones, in either order: if it came first,
        // the id is in found and isn't noted here; if it comes later, the erase below takes the
        // note back.
        if (!found.contains(model.id)) outdated.insert(model.id);
        continue;
      }
      outdated.erase(model.id);
      // The first listing of an id supplies the details. Later ones just add their catalogue name,
      // so a model listed under two names gets the endpoints of both.
      found.try_emplace(model.id, Found{&model, {}}).first->second.upstream.insert(upstream);
    }
  }
  JsonArray models;
  const auto add = [&](const Found& it, bool recommended) {
    models.push_back(described(provider, *it.model, it.upstream, recommended));
  };
  if (!found.empty()) {
    for (const std::string_view id : provider.models) {
      // extract() takes the entry out of the map, so the loop below doesn't list it a second time.
      // An id that the catalogue lacks gives an empty node and is skipped.
      if (const auto known = found.extract(id)) add(known.mapped(), true);
    }
    // What is left comes in the order of the ids, as the map is sorted by them.
    for (const auto& [id, it] : found) add(it, false);
  } else if (provider.policy != ModelPolicy::catalog) {
    // Reached when nothing current was found, be it for a curated provider or because the public
    // catalogue doesn't list any. With the plain catalog policy the list stays empty instead.
    for (const std::string_view id : provider.models) {
      if (!outdated.contains(id)) models.push_back(recommended_model(provider, id));
    }
  }
  return models;
}

Json resolved(const BuiltinProvider& provider, const PublicCatalog& catalog) {
  JsonArray upstream, endpoints;
  for (const std::string_view id : provider.catalog_ids) {
    const PublicProvider* const known = catalog.provider(id);
    // A name that this catalogue doesn't have is passed over here, though it still stands in
    // "catalog_provider_ids".
    if (known) upstream.push_back(only_filled(*to_json(*known).object()));
  }
  for (const BuiltinEndpoint& endpoint : provider.endpoints) {
    endpoints.push_back(only_filled({{"id", endpoint.id},
                                     {"base_url", endpoint.base_url},
                                     {"api_format", endpoint.api_format},
                                     {"label", endpoint.label},
                                     {"is_default", &endpoint == &provider.endpoints.front()},
                                     {"trusted_for_auto_detection", endpoint.trusted},
                                     {"catalog_provider_ids", as_list(endpoint.catalog_ids)}}));
  }
  Json all = only_filled({{"id", provider.id},
                          {"display_order", provider.display_order},
                          {"name", provider.name},
                          {"description", provider.description},
                          {"requires_api_key", provider.requires_api_key},
                          {"catalog_provider_ids", as_list(provider.catalog_ids)},
                          {"catalog_providers", std::move(upstream)},
                          {"endpoints", std::move(endpoints)}});
  if (!provider.help_url.empty()) all.set("help_url", provider.help_url);
  all.set("models", models_of(provider, catalog));
  return all;
}

}  // namespace

Json provider_catalog(const PublicCatalog& catalog, std::string_view revision,
                      CatalogSource source) {
  // A copy, as the shared table is constant and is sorted here. Providers with the same
  // display_order keep their order from the table.
  auto providers = builtin_providers();
  std::ranges::stable_sort(providers, {}, &BuiltinProvider::display_order);
  JsonArray all;
  for (const BuiltinProvider& provider : providers) all.push_back(resolved(provider, catalog));
  // Changes with whatever is shown, and with every new catalogue.
  const std::string shown = "marivex-provider-catalog-v1\n" + write_json(all) + "\n";
  // The source isn't part of the hash: the same document gives the same revision whether it is
  // built in or from the cache.
  return {{"revision", sha256_hex(shown + std::string(revision))},
          {"source", to_word(source)},
          {"providers", std::move(all)}};
}

Json reasoning_catalog(const PublicCatalog& catalog, std::string_view revision,
                       CatalogSource source) {
  // By the names that people read, and then by their ids.
  std::multimap<std::string, Json> providers;
  // A multimap, because two providers may have the same name apart from case, and neither may push
  // out the other.
  for (const auto& [id, provider] : catalog.providers()) {
    // The id in the key keeps apart two models with the same name. Names are compared in lower
    // case, so "alpha" comes before "Beta".
    std::map<std::pair<std::string, std::string_view>, Json> models;
    Names ids;
    for (const auto& [key, model] : provider.models) {
      // A provider may list one id under several keys, of which the first that reasons counts. An
      // entry that doesn't reason is skipped before its id is noted, so it can't block a later
      // one.
      if (!model.reasons() || !ids.insert(model.id).second) continue;
      models.try_emplace({to_lower(model.name.value_or(model.id)), model.id},
                         only_filled({{"id", model.id}, {"display_name", model.name}}));
    }
    // Providers without such a model are left out, which also keeps them out of the counts in the
    // status.
    if (models.empty()) continue;
    providers.emplace(
        to_lower(provider.name),
        Json{
            {"id", id}, {"name", provider.name}, {"models", as_list(models | std::views::values)}});
  }
  return only_filled({{"revision", revision},
                      {"source", to_word(source)},
                      {"providers", as_list(providers | std::views::values)}});
}

// Finds the catalogue entry for a model that is set up by hand with a protocol and an address. The
// endpoint is settled first, by the built-in table, and then the model is looked up under that
// endpoint's catalogue names. Nothing comes back when either step fails.
std::optional<CatalogBinding> trusted_binding(const PublicCatalog& catalog,
                                              std::string_view protocol, std::string_view url,
                                              std::string_view model) {
  const std::string wanted = trusted_form(url);
  const auto serves = [&](const BuiltinEndpoint& endpoint) {
    // Case and surrounding blanks of the protocol don't matter, so " OpenAI " fits "openai". The
    // address may fit the usual form or the alias, if there is one.
    return endpoint.trusted && equal_ignoring_case(endpoint.api_format, trim(protocol)) &&
           (trusted_form(endpoint.base_url) == wanted ||
            (!endpoint.alias.empty() && trusted_form(endpoint.alias) == wanted));
  };
  // Goes in the order of the table and not by display_order. The first provider with a fitting
  // endpoint decides.
  for (const BuiltinProvider& provider : builtin_providers()) {
    const auto endpoint = std::ranges::find_if(provider.endpoints, serves);
    if (endpoint == provider.endpoints.end()) continue;
    // With several catalogue names, the first one that has the model wins, so their order in the
    // table matters.
    for (const std::string_view upstream : endpoint->catalog_ids) {
      const PublicModel* const known = catalog.model(upstream, model);
      if (known) return CatalogBinding{std::string(upstream), known->id};
    }
    // The address belongs to this provider, so a model unknown there isn't looked for under
    // others, even if one of them has the same name.
    return std::nullopt;
  }
  return std::nullopt;
}

}  // namespace brask
