// Lets a service that makes images make one, to see whether it is set up well.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json/record.h"

namespace brask {

struct ImageTestResult {
  bool success = false;
  std::uint64_t elapsed_ms = 0;
  // "config", "auth", "timeout", "transport", "rate_limited", "invalid_request",
  // "content_filtered", "provider" or "empty_result"
  std::optional<std::string> error_kind;
  std::optional<std::string> message;
  std::optional<std::string> mime;
  std::optional<std::string> image_base64;

  static void fields(auto& f, auto& it) {
    f("success", it.success);
    f("elapsed_ms", it.elapsed_ms);
    f("error_kind", it.error_kind, null_when_absent);
    f("message", it.message, null_when_absent);
    f("mime", it.mime, null_when_absent);
    f("image_base64", it.image_base64, null_when_absent);
  }
};

// `request` describes the service, or has it as its member "service". Whatever goes wrong is in
// the result, without a word of what the service said.
ImageTestResult test_image_service(const Json& request, const Json& settings);

}  // namespace brask
