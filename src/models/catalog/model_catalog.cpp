#include "models/catalog/model_catalog.h"

#include "base/text/trim.h"
#include "models/reasoning/request_options.h"

namespace brask {

ResolvedModelConfig resolved_config(const ParsedModel& model, const ParsedProxy& proxy) {
  std::optional<std::string> key = model.api_key;
  if (!key && model.api_key_env) key = environment_value(*model.api_key_env);
  if (!key) key = usual_api_key(model.kind);
  if (!key && model.kind == ProviderKind::gemini) key = environment_value("GOOGLE_API_KEY");
  return {.catalog_model_id = model.id,
          .model = model.model_name,
          .provider = model.kind,
          .api_base = model.base_url,
          .request_url = model.request_url,
          .api_key = key,
          .custom_headers = model.custom_headers,
          .skip_ssl_verify = model.skip_ssl_verify,
          .proxy_url = proxy.url,
          .proxy_username = proxy.username,
          .proxy_password = proxy.password,
          .context_window = model.context_window,
          .max_output_tokens = model.max_output_tokens,
          .provider_identity = model.provider_identity};
}

std::shared_ptr<const ConfiguredModels> DaemonModelCatalog::configured() const {
  auto document = settings_.document();
  {
    const auto parsed = parsed_.lock();
    if (parsed->document == document) return parsed->models;
  }
  auto models = std::make_shared<const ConfiguredModels>((*document)["ai"]);
  *parsed_.lock() = {std::move(document), models};
  return models;
}

std::vector<ModelCatalogEntry> DaemonModelCatalog::list_models() const {
  std::vector<ModelCatalogEntry> entries;
  const auto known = configured();
  for (const ParsedModel& model : known->models) {
    entries.push_back({.model_id = model.id,
                       .model_name = model.model_name,
                       .provider_label = model.provider_label,
                       .display_name = model.provider_label + " / " + model.model_name,
                       .context_window = model.context_window});
  }
  return entries;
}

std::optional<std::string> DaemonModelCatalog::default_model_id() const {
  const auto configured = this->configured();
  const ParsedModel* model = configured->default_model();
  return model ? std::optional(model->id) : std::nullopt;
}

std::optional<ResolvedModelConfig> DaemonModelCatalog::resolve_model(
    std::string_view reference) const {
  const auto configured = this->configured();
  const auto model = configured->resolve(reference);
  if (!model) return std::nullopt;
  return resolved(*model, configured->proxy);
}

std::optional<ReasoningCatalogProjection> DaemonModelCatalog::reasoning_of(
    std::string_view reference) const {
  const auto model = configured()->resolve(reference);
  if (!model) return std::nullopt;
  return project_reasoning(model->thinking, *known_.current().catalog);
}

ResolvedModelConfig DaemonModelCatalog::resolved(const ParsedModel& model,
                                                 const ParsedProxy& proxy) const {
  ResolvedModelConfig config = resolved_config(model, proxy);
  config.catalog_request_policy = request_policy(model.thinking, *known_.current().catalog);
  return config;
}

DaemonModelCatalog::Resolved DaemonModelCatalog::resolve_model_with_fallback(
    std::string_view reference) const {
  reference = trim(reference);
  const auto configured = this->configured();
  if (const auto model = configured->resolve(reference)) {
    return {resolved(*model, configured->proxy), std::nullopt};
  }
  const ParsedModel* model = configured->default_model();
  if (!model) {
    throw Failure("unable to resolve configured model `" + std::string(reference) + "`");
  }
  return {resolved(*model, configured->proxy), std::string(reference)};
}

}  // namespace brask
