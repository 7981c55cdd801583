#include "models/wire/wire_service.h"

#include <algorithm>
#include <limits>

#include "models/wire/anthropic.h"
#include "models/wire/attempt_error.h"
#include "models/wire/gemini.h"
#include "models/wire/openai_chat.h"
#include "models/wire/openai_responses.h"

namespace brask {

std::optional<ReportedError> ReportedError::in_member(const Json& event) {
  const Json& reported = event["error"];
  if (reported.is_null()) return std::nullopt;
  const Json error = reported.object() ? reported : Json{{"message", write_json(reported)}};
  return ReportedError{write_json({{"error", error}}), error_code(error)};
}

const WireService& wire_service(ProviderKind kind) {
  static const OpenAiResponses kResponses;
  static const Anthropic kAnthropic;
  static const OpenAiChat kChat;
  static const Gemini kGemini;
  switch (kind) {
    case ProviderKind::openai_responses:
      return kResponses;
    case ProviderKind::anthropic:
      return kAnthropic;
    case ProviderKind::gemini:
      return kGemini;
    default:
      return kChat;
  }
}

const WireFormat& wire_format(ProviderKind kind) { return wire_service(kind); }

HttpHeaders bearer(const std::optional<std::string>& api_key) {
  if (!api_key) return {};
  return {{"Authorization", "Bearer " + *api_key}};
}

std::uint64_t add_counts(std::uint64_t a, std::uint64_t b) {
  return a + std::min(b, std::numeric_limits<std::uint64_t>::max() - a);
}

}  // namespace brask
