// Whether a model service works the way the user has set it up.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json/record.h"
#include "models/providers/provider_access.h"
#include "models/public_catalog/catalog_service.h"

namespace brask {

struct ConnectionTestResult {
  bool success = false;
  std::uint64_t response_time_ms = 0;
  std::optional<std::string> model_response;
  // What the user may have to look after: "invalid_url", "missing_api_key", "network_issue",
  // "proxy_issue" or "tls_or_certificate_issue".
  std::optional<std::string> message_code;
  std::optional<std::string> error_details;

  static void fields(auto& f, auto& it) {
    f("success", it.success);
    f("response_time_ms", it.response_time_ms);
    f("model_response", it.model_response, null_when_absent);
    f("message_code", it.message_code, null_when_absent);
    f("error_details", it.error_details, null_when_absent);
  }
};

// Asks the model for a few words, or the service for its models when none is chosen. Whatever
// goes wrong is in the result. `count` hears what that has used up.
ConnectionTestResult try_connection(const ProviderAccess& access, const PublicCatalogService& known,
                                    const CountReply& count);

}  // namespace brask
