#include "models/catalog/resolved_model_config.h"

#include "base/failure.h"
#include "models/engine_settings.h"

namespace brask {

void ResolvedModelConfig::lead(EngineSettings& config) const {
  config.model = model;
  config.api_base = api_base;
  config.request_url = request_url;
  config.api_key = api_key;
  config.custom_headers = custom_headers;
  config.skip_ssl_verify = skip_ssl_verify;
  config.proxy_url = proxy_url;
  config.proxy_username = proxy_username;
  config.proxy_password = proxy_password;
}

void ResolvedModelConfig::apply_to(EngineSettings& config, Hearers text) const {
  if (!text.include(address())) {
    throw Failure("What is meant for a model on this machine isn't told to `" + catalog_model_id +
                  "`");
  }
  lead(config);
  config.catalog_model_id = catalog_model_id;
  config.provider = provider;
  config.context_window = context_window;
  config.max_output_tokens = max_output_tokens;
  config.provider_identity = provider_identity;
  config.catalog_request_policy = catalog_request_policy;
  config.renew_route = nullptr;
  if (renew_route) {
    config.renew_route = [renew = renew_route, text](EngineSettings& now) {
      return renew(now) && text.include(now.address());
    };
  }
  config.count_reply = count_reply;
  config.stand_ins.clear();
  for (const ResolvedModelConfig& other : stand_ins) {
    if (!text.include(other.address())) continue;
    config.stand_ins.emplace_back(
        [other, text](EngineSettings& moved) { other.apply_to(moved, text); });
  }
  config.reasoning_effort.reset();  // it was chosen for the former model
}

}  // namespace brask
