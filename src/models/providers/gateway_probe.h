// Looks for a Devuzi gateway, which serves models on this machine or nearby.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"
#include "models/catalog/configured_models.h"
#include "models/public_catalog/public_catalog.h"

namespace brask {

enum class GatewayStatus {
  ready,
  empty,
  unreachable,
  access_denied,
  unrecognized,   // something answers, but no gateway
  catalog_error,  // its list of models can't be read
  invalid_address
};
constexpr auto words(GatewayStatus) {
  return std::array{"ready",        "empty",         "unreachable",    "access_denied",
                    "unrecognized", "catalog_error", "invalid_address"};
}

struct GatewayModel {
  static constexpr bool object_only = true;
  std::string id;
  std::optional<std::string> display_name;
  std::optional<std::string> owned_by;
  std::optional<std::uint64_t> context_window;
  std::optional<std::uint64_t> max_output_tokens;
  std::optional<bool> tool_call;
  std::optional<bool> reasoning;
  std::optional<CatalogModalities> modalities;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("display_name", it.display_name, null_when_absent);
    f("owned_by", it.owned_by, null_when_absent);
    f("context_window", it.context_window, null_when_absent);
    f("max_output_tokens", it.max_output_tokens, null_when_absent);
    f("tool_call", it.tool_call, null_when_absent);
    f("reasoning", it.reasoning, null_when_absent);
    f("modalities", it.modalities, null_when_absent);
  }
};

struct GatewayProbeResult {
  GatewayStatus status = GatewayStatus::unreachable;
  std::string base_url;
  std::optional<std::string> version;
  std::vector<GatewayModel> models;

  static void fields(auto& f, auto& it) {
    f("status", it.status);
    f("base_url", it.base_url);
    f("version", it.version, null_when_absent);
    f("models", it.models);
  }
};

// Takes the address with or without "/v1". An empty key is that of a gateway as it is installed.
GatewayProbeResult probe_gateway(std::string_view address, std::string_view api_key,
                                 const ParsedProxy& proxy);

}  // namespace brask
