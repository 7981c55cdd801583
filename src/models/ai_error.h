// Failures of model calls, as the desktop application and the history know them:
// a category, what the provider said, and what the user can do about it.
#pragma once

#include <array>
#include <cstdint>
#include <exception>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"

namespace brask {

enum class ErrorCategory {
  network,
  auth,
  rate_limit,
  context_overflow,
  timeout,
  provider_quota,
  provider_billing,
  provider_unavailable,
  permission,
  invalid_request,
  content_policy,
  model_error,
  unknown
};
constexpr auto words(ErrorCategory) {
  return std::array{"network",          "auth",
                    "rate_limit",       "context_overflow",
                    "timeout",          "provider_quota",
                    "provider_billing", "provider_unavailable",
                    "permission",       "invalid_request",
                    "content_policy",   "model_error",
                    "unknown"};
}

struct AiErrorDetail {
  ErrorCategory category{};
  std::optional<std::string> provider;
  std::optional<std::string> provider_code;
  std::optional<std::string> provider_message;
  std::optional<std::string> request_id;
  std::optional<std::uint16_t> http_status;
  std::optional<bool> retryable;
  std::vector<std::string> action_hints;
  std::optional<std::string> recovery_constraint;  // why going on is not simply possible

  static void fields(auto& f, auto& it) {
    f("category", it.category, required);
    f("provider", it.provider);
    f("providerCode", it.provider_code);
    f("providerMessage", it.provider_message);
    f("requestId", it.request_id);
    f("httpStatus", it.http_status);
    f("retryable", it.retryable);
    f("actionHints", it.action_hints, omit_if(it.action_hints.empty()));
    f("recoveryConstraint", it.recovery_constraint);
  }
  bool operator==(const AiErrorDetail&) const = default;
};

// What a model provider or an external agent reports.
struct AiProviderError {
  bool delivery_uncertain = false;  // the model may have got the request all the same
  std::string message;
  ErrorCategory category{};
  std::optional<std::string> provider;
  std::optional<std::string> provider_code;
  std::optional<std::uint16_t> http_status;
  std::optional<std::uint64_t> retry_after_ms;

  static void fields(auto& f, auto& it) {
    f("deliveryUncertain", it.delivery_uncertain);
    f("message", it.message, required);
    f("category", it.category, required);
    f("provider", it.provider);
    f("providerCode", it.provider_code);
    f("httpStatus", it.http_status);
    f("retryAfterMs", it.retry_after_ms);
  }

  // Finds the category from everything that is known.
  static AiProviderError from_parts(std::string message, std::optional<std::string> provider,
                                    std::optional<std::string> provider_code,
                                    std::optional<std::uint16_t> http_status);
  AiErrorDetail detail() const;
};

// The category of a failure of which only the text is known.
ErrorCategory classify_ai_error(std::string_view message);

// Whether the text leaves no doubt that the conversation is too long for the model, so that a
// shorter one would help.
bool says_context_overflow(std::string_view message);

// What the text itself tells about the provider, the status and the request.
AiErrorDetail ai_error_detail(std::string_view message, ErrorCategory category);

// A failure that brings its detail along.
struct AiFailure : Failure {
  AiFailure(const std::string& text, AiErrorDetail detail)
      : Failure(text), detail(std::move(detail)) {}

  static AiFailure provider(const AiProviderError& error);

  AiErrorDetail detail;
};

// The detail of any failure.
AiErrorDetail error_detail(const std::exception& failure);

}  // namespace brask
