#include "models/public_catalog/provider_catalog.h"

#include <algorithm>
#include <set>

#include "base/crypto/hash.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "models/public_catalog/builtin_providers.h"

namespace brask {

template struct RecordCode<ProviderCatalog>;
template struct RecordCode<ProviderCatalogProvider>;
template struct RecordCode<ModelsDevReasoningCatalog>;

namespace {

using Names = std::set<std::string_view>;

std::vector<std::string> texts(const auto& views) { return {views.begin(), views.end()}; }

// The provider's endpoints that serve models of one of these; all without a choice.
std::vector<std::string> endpoints_for(const BuiltinProvider& provider, const Names* upstream) {
  std::vector<std::string> ids;
  for (const BuiltinEndpoint& endpoint : provider.endpoints) {
    const bool serves = !upstream || std::ranges::any_of(endpoint.catalog_ids, [&](auto id) {
      return upstream->contains(id);
    });
    if (serves) ids.emplace_back(endpoint.id);
  }
  return ids;
}

ProviderCatalogModel described(const BuiltinProvider& provider, const PublicModel& model,
                               const Names& upstream, bool recommended) {
  const CatalogModalities modalities = model.modalities.value_or(CatalogModalities());
  const bool more_than_text =
      std::ranges::any_of(modalities.input, [](const auto& kind) { return kind != "text"; });
  using enum ProviderCatalogModelSource;
  return {.id = model.id,
          .display_name = model.name,
          .description = model.description,
          .recommended = recommended,
          .source = recommended ? merged : models_dev,
          .family = model.family,
          .status = model.status,
          .release_date = model.release_date,
          .last_updated = model.last_updated,
          .knowledge = model.knowledge,
          .open_weights = model.open_weights,
          .catalog_provider_ids = texts(upstream),
          .endpoint_ids = endpoints_for(provider, &upstream),
          .capabilities = {.tool_call = model.tool_call.value_or(false),
                           .reasoning = model.reasons(),
                           .attachment = model.attachment.value_or(false) || more_than_text,
                           .structured_output = model.structured_output.value_or(false),
                           .input_modalities = modalities.input,
                           .output_modalities = modalities.output},
          .limits = model.limit,
          .pricing = model.cost};
}

std::vector<ProviderCatalogModel> models_of(const BuiltinProvider& provider,
                                            const PublicCatalog& catalog) {
  struct Found {
    const PublicModel* model;
    Names upstream;
  };
  std::map<std::string_view, Found> found;
  Names outdated;
  const bool looks = provider.policy != ModelPolicy::curated;
  for (const std::string_view upstream : provider.catalog_ids) {
    const PublicProvider* const listed = looks ? catalog.provider(upstream) : nullptr;
    if (!listed) continue;
    for (const auto& [key, model] : listed->models) {
      if (!model.is_chat()) continue;
      if (equal_ignoring_case(model.status.value_or(""), "deprecated")) {
        if (!found.contains(model.id)) outdated.insert(model.id);
        continue;
      }
      outdated.erase(model.id);
      found.try_emplace(model.id, Found{&model, {}}).first->second.upstream.insert(upstream);
    }
  }

  std::vector<ProviderCatalogModel> models;
  const auto add = [&](const Found& it, bool recommended) {
    models.push_back(described(provider, *it.model, it.upstream, recommended));
  };
  if (!found.empty()) {
    for (const std::string_view id : provider.models) {
      if (const auto known = found.extract(id)) add(known.mapped(), true);
    }
    for (const auto& [id, it] : found) add(it, false);
  } else if (provider.policy != ModelPolicy::catalog) {
    for (const std::string_view id : provider.models) {
      if (outdated.contains(id)) continue;
      models.push_back({.id = std::string(id),
                        .recommended = true,
                        .catalog_provider_ids = texts(provider.catalog_ids),
                        .endpoint_ids = endpoints_for(provider, nullptr)});
    }
  }
  return models;
}

ProviderCatalogProvider resolved(const BuiltinProvider& provider, const PublicCatalog& catalog) {
  ProviderCatalogProvider it = {.id = std::string(provider.id),
                                .display_order = provider.display_order,
                                .name = std::string(provider.name),
                                .description = std::string(provider.description),
                                .requires_api_key = provider.requires_api_key,
                                .catalog_provider_ids = texts(provider.catalog_ids),
                                .models = models_of(provider, catalog)};
  if (!provider.help_url.empty()) it.help_url = provider.help_url;
  for (const std::string_view id : provider.catalog_ids) {
    const PublicProvider* const known = catalog.provider(id);
    if (known) {
      it.catalog_providers.push_back({known->id, known->name, known->api, known->doc, known->env});
    }
  }
  for (const BuiltinEndpoint& endpoint : provider.endpoints) {
    it.endpoints.push_back({.id = std::string(endpoint.id),
                            .base_url = std::string(endpoint.base_url),
                            .api_format = std::string(endpoint.api_format),
                            .label = std::string(endpoint.label),
                            .is_default = &endpoint == &provider.endpoints.front(),
                            .trusted_for_auto_detection = endpoint.trusted,
                            .catalog_provider_ids = texts(endpoint.catalog_ids)});
  }
  return it;
}

}  // namespace

ProviderCatalog provider_catalog(const PublicCatalog& catalog, std::string_view revision,
                                 CatalogSource source) {
  ProviderCatalog all;
  for (const BuiltinProvider& provider : builtin_providers()) {
    all.providers.push_back(resolved(provider, catalog));
  }
  std::ranges::stable_sort(all.providers, {}, &ProviderCatalogProvider::display_order);
  // Changes with whatever is shown, and with every new catalogue.
  all.revision = sha256_hex("marivex-provider-catalog-v1\n" + write_json(to_json(all.providers)) +
                            "\n" + std::string(revision));
  all.source = source;
  return all;
}

ModelsDevReasoningCatalog reasoning_catalog(const PublicCatalog& catalog, std::string_view revision,
                                            CatalogSource source) {
  ModelsDevReasoningCatalog all = {std::string(revision), source, {}};
  for (const auto& [id, provider] : catalog.providers()) {
    std::map<std::string, ModelsDevReasoningModel> models;
    for (const auto& [key, model] : provider.models) {
      if (model.reasons()) models.try_emplace(model.id, model.id, model.name);
    }
    if (models.empty()) continue;
    ModelsDevReasoningProvider listed = {id, provider.name, {}};
    for (auto& [model_id, model] : models) listed.models.push_back(std::move(model));
    std::ranges::stable_sort(listed.models, {}, [](const auto& model) {
      return to_lower(model.display_name.value_or(model.id));
    });
    all.providers.push_back(std::move(listed));
  }
  std::ranges::stable_sort(all.providers, {},
                           [](const auto& provider) { return to_lower(provider.name); });
  return all;
}

std::optional<CatalogBinding> trusted_binding(const PublicCatalog& catalog,
                                              std::string_view protocol, std::string_view url,
                                              std::string_view model) {
  const std::string wanted = trusted_form(url);
  const auto serves = [&](const BuiltinEndpoint& endpoint) {
    return endpoint.trusted && equal_ignoring_case(endpoint.api_format, trim(protocol)) &&
           (trusted_form(endpoint.base_url) == wanted ||
            (!endpoint.alias.empty() && trusted_form(endpoint.alias) == wanted));
  };
  for (const BuiltinProvider& provider : builtin_providers()) {
    const auto endpoint = std::ranges::find_if(provider.endpoints, serves);
    if (endpoint == provider.endpoints.end()) continue;
    for (const std::string_view upstream : endpoint->catalog_ids) {
      const PublicModel* const known = catalog.model(upstream, model);
      if (known) return CatalogBinding{std::string(upstream), known->id};
    }
    return std::nullopt;
  }
  return std::nullopt;
}

}  // namespace brask
