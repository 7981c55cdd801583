// What the application shows when the user adds a model: the providers it knows, where they
// are reached, and their models as far as the public catalogue describes them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "models/public_catalog/public_catalog.h"

namespace brask {

// Where the public catalogue in use comes from: its last download, or this program.
enum class CatalogSource { cache, bundle };
constexpr auto words(CatalogSource) { return std::array{"cache", "bundle"}; }

struct ProviderCatalogEndpoint {
  std::string id;
  std::string base_url;
  std::string api_format;
  std::string label;
  bool is_default = false;
  bool trusted_for_auto_detection = false;
  std::vector<std::string> catalog_provider_ids;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("base_url", it.base_url);
    f("api_format", it.api_format);
    f("label", it.label);
    f("is_default", it.is_default);
    f("trusted_for_auto_detection", it.trusted_for_auto_detection);
    f("catalog_provider_ids", it.catalog_provider_ids, omit_if(it.catalog_provider_ids.empty()));
  }
};

struct ProviderCatalogUpstreamProvider {
  std::string id;
  std::string name;
  std::optional<std::string> api;
  std::optional<std::string> doc;
  std::vector<std::string> env;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("name", it.name);
    f("api", it.api);
    f("doc", it.doc);
    f("env", it.env, omit_if(it.env.empty()));
  }
};

struct ProviderCatalogModelCapabilities {
  bool chat = true;
  bool tool_call = false;
  bool reasoning = false;
  bool attachment = false;
  bool structured_output = false;
  std::vector<std::string> input_modalities;
  std::vector<std::string> output_modalities;

  static void fields(auto& f, auto& it) {
    f("chat", it.chat);
    f("tool_call", it.tool_call);
    f("reasoning", it.reasoning);
    f("attachment", it.attachment);
    f("structured_output", it.structured_output);
    f("input_modalities", it.input_modalities, omit_if(it.input_modalities.empty()));
    f("output_modalities", it.output_modalities, omit_if(it.output_modalities.empty()));
  }
};

// Who says that the model exists: the public catalogue, this program, or both.
enum class ProviderCatalogModelSource { models_dev, marivex, merged };
constexpr auto words(ProviderCatalogModelSource) {
  return std::array{"models_dev", "marivex", "merged"};
}

struct ProviderCatalogModel {
  std::string id;
  std::optional<std::string> display_name;
  std::optional<std::string> description;
  bool recommended = false;
  ProviderCatalogModelSource source = ProviderCatalogModelSource::marivex;
  std::optional<std::string> family;
  std::optional<std::string> status;
  std::optional<std::string> release_date;
  std::optional<std::string> last_updated;
  std::optional<std::string> knowledge;
  std::optional<bool> open_weights;
  std::vector<std::string> catalog_provider_ids;
  std::vector<std::string> endpoint_ids;
  ProviderCatalogModelCapabilities capabilities;
  std::optional<CatalogLimits> limits;
  std::optional<CatalogPrices> pricing;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("display_name", it.display_name);
    f("description", it.description);
    f("recommended", it.recommended);
    f("source", it.source);
    f("family", it.family);
    f("status", it.status);
    f("release_date", it.release_date);
    f("last_updated", it.last_updated);
    f("knowledge", it.knowledge);
    f("open_weights", it.open_weights);
    f("catalog_provider_ids", it.catalog_provider_ids, omit_if(it.catalog_provider_ids.empty()));
    f("endpoint_ids", it.endpoint_ids, omit_if(it.endpoint_ids.empty()));
    f("capabilities", it.capabilities);
    f("limits", it.limits);
    f("pricing", it.pricing);
  }
};

struct ProviderCatalogProvider {
  std::string id;
  std::int32_t display_order = 0;
  std::string name;
  std::string description;
  std::optional<std::string> help_url;
  bool requires_api_key = true;
  std::vector<std::string> catalog_provider_ids;
  std::vector<ProviderCatalogUpstreamProvider> catalog_providers;
  std::vector<ProviderCatalogEndpoint> endpoints;
  std::vector<ProviderCatalogModel> models;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("display_order", it.display_order);
    f("name", it.name);
    f("description", it.description);
    f("help_url", it.help_url);
    f("requires_api_key", it.requires_api_key);
    f("catalog_provider_ids", it.catalog_provider_ids, omit_if(it.catalog_provider_ids.empty()));
    f("catalog_providers", it.catalog_providers, omit_if(it.catalog_providers.empty()));
    f("endpoints", it.endpoints);
    f("models", it.models);
  }
};

struct ProviderCatalog {
  std::string revision;
  CatalogSource source = CatalogSource::bundle;
  std::vector<ProviderCatalogProvider> providers;

  static void fields(auto& f, auto& it) {
    f("revision", it.revision);
    f("source", it.source);
    f("providers", it.providers, omit_if(it.providers.empty()));
  }
};

// The models of the public catalogue that think before they answer.
struct ModelsDevReasoningModel {
  std::string id;
  std::optional<std::string> display_name;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("display_name", it.display_name);
  }
};
struct ModelsDevReasoningProvider {
  std::string id;
  std::string name;
  std::vector<ModelsDevReasoningModel> models;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("name", it.name);
    f("models", it.models, omit_if(it.models.empty()));
  }
};
struct ModelsDevReasoningCatalog {
  std::string revision;
  CatalogSource source = CatalogSource::bundle;
  std::vector<ModelsDevReasoningProvider> providers;

  static void fields(auto& f, auto& it) {
    f("revision", it.revision);
    f("source", it.source);
    f("providers", it.providers, omit_if(it.providers.empty()));
  }
};

ProviderCatalog provider_catalog(const PublicCatalog& catalog, std::string_view revision,
                                 CatalogSource source);
ModelsDevReasoningCatalog reasoning_catalog(const PublicCatalog& catalog, std::string_view revision,
                                            CatalogSource source);

// The model of the public catalogue that a configured one is, when its address is that of a
// provider we know.
struct CatalogBinding {
  std::string provider;
  std::string model;
};
std::optional<CatalogBinding> trusted_binding(const PublicCatalog& catalog,
                                              std::string_view protocol, std::string_view url,
                                              std::string_view model);

}  // namespace brask
