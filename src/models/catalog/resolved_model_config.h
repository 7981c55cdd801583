// ResolvedModelConfig: one model, and all it takes to reach it.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "models/hearers.h"
#include "models/provider_kind.h"
#include "models/request_hooks.h"

namespace brask {

struct EngineSettings;

struct ResolvedModelConfig {
  std::string catalog_model_id;
  std::string model;
  ProviderKind provider = ProviderKind::openai_chat;
  std::string api_base;
  std::optional<std::string> request_url;
  std::optional<std::string> api_key;
  std::map<std::string, std::string> custom_headers;
  bool skip_ssl_verify = false;
  std::optional<std::string> proxy_url;
  std::optional<std::string> proxy_username;
  std::optional<std::string> proxy_password;
  std::optional<std::uint64_t> context_window;
  std::optional<std::uint32_t> max_output_tokens;
  ProviderIdentity provider_identity;
  CatalogRequestPolicy catalog_request_policy;
  RenewRoute renew_route = {};
  CountReply count_reply = {};
  std::vector<ResolvedModelConfig> stand_ins = {};  // asked when this one can't be, in order

  // Moves a session to this model, for a text that these may hear: stand-ins that may not are left
  // out, and where the model itself may not it throws Failure. What isn't known here is cleared
  // there, so that nothing of the former model is left; all other settings stay.
  void apply_to(EngineSettings& config, Hearers text) const;
  // Only the way to the model.
  void lead(EngineSettings& config) const;

  std::string_view address() const { return address_that_counts(request_url, api_base); }
};

}  // namespace brask
