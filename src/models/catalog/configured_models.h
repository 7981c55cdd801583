// ConfiguredModels: what the "ai" section of the settings says about models.
//
// The section is read leniently, since people and other versions write it: names in
// snake_case or camelCase, and whatever can't be used is left out.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "models/catalog/model_summaries.h"
#include "models/provider_kind.h"
#include "settings/config/model_config.h"
#include "settings/config/parsed_proxy.h"

namespace brask {

// What the models of one provider have in common.
struct ParsedProviderDefaults {
  std::optional<std::string> base_url;
  std::optional<std::string> api_key;
  std::optional<std::string> api_key_env;
  std::map<std::string, std::string> custom_headers;
  bool skip_ssl_verify = false;
  std::optional<ProviderKind> kind;
};
using ParsedProviders = std::map<std::string, ParsedProviderDefaults>;  // by id in lower case

// Null when the settings don't know the provider.
const ParsedProviderDefaults* find_provider(const ParsedProviders& providers,
                                            std::string_view name);

struct ParsedModel {
  std::string provider;  // as written; may be empty
  ProviderKind kind = ProviderKind::openai_chat;
  std::string base_url;
  std::string model_name;  // on the wire
  std::string id;
  std::string name;
  std::optional<std::string> request_url;
  std::optional<std::string> api_key;
  std::optional<std::string> api_key_env;
  std::map<std::string, std::string> custom_headers;
  bool skip_ssl_verify = false;
  std::optional<std::uint64_t> context_window;
  std::optional<std::uint32_t> max_output_tokens;
  std::string provider_label;  // for people
  ProviderIdentity provider_identity;
  AIModelConfig thinking;  // what is said about how it thinks; see described_model()
};

// Where requests for a model go.
struct ModelRoute {
  ProviderKind kind;
  std::string base_url;
};

struct ConfiguredModels {
  explicit ConfiguredModels(const Json& ai);

  ParsedProviders providers;
  std::vector<ParsedModel> models;  // in the order of the settings; ids may repeat
  std::vector<ParsedModel> switched_off;
  // By the ids of models that are left out, since nobody knows how to speak with them.
  std::map<std::string, std::string> unknown_providers;
  ModelSummaries summaries;  // of all
  ParsedProxy proxy;
  // What the user chose for "primary", "fast" and "economy": a reference each.
  std::map<std::string, std::string, std::less<>> default_models;

  // The model with that id, else the first that has that name, with its provider or not.
  const ParsedModel* find(std::string_view reference) const { return find_in(models, reference); }
  const ParsedModel* find_off(std::string_view reference) const {
    return find_in(switched_off, reference);
  }
  // Also takes "fast" and the like, and "acme/coder-2" for a model of a known provider
  // that isn't in the settings itself.
  std::optional<ParsedModel> resolve(std::string_view reference) const;
  // The one for "primary", else the first; null when there are none.
  const ParsedModel* default_model() const;
  // For an entry as the settings have them. Nothing when its provider is unknown.
  std::optional<ModelRoute> route(const Json& entry) const;

 private:
  static const ParsedModel* find_in(const std::vector<ParsedModel>& models,
                                    std::string_view reference);
  const ParsedModel* find_default(std::string_view slot) const;
};

}  // namespace brask
