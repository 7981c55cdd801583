#include "models/catalog/resolved_model_config.h"

#include "models/engine_settings.h"

namespace brask {

void ResolvedModelConfig::apply_to(EngineSettings& config) const {
  config.catalog_model_id = catalog_model_id;
  config.model = model;
  config.provider = provider;
  config.api_base = api_base;
  config.request_url = request_url;
  config.api_key = api_key;
  config.custom_headers = custom_headers;
  config.skip_ssl_verify = skip_ssl_verify;
  config.proxy_url = proxy_url;
  config.proxy_username = proxy_username;
  config.proxy_password = proxy_password;
  config.context_window = context_window;
  config.max_output_tokens = max_output_tokens;
  config.provider_identity = provider_identity;
  config.catalog_request_policy = catalog_request_policy;
  config.current_key = current_key;
  config.count_reply = count_reply;
  config.stand_ins.clear();
  for (const ResolvedModelConfig& other : stand_ins) {
    config.stand_ins.emplace_back([other](EngineSettings& moved) { other.apply_to(moved); });
  }
  config.reasoning_effort.reset();  // it was chosen for the former model
}

}  // namespace brask
