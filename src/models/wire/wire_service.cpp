/*
 * Maps a ProviderKind to the object that speaks for that service, and holds what the services
 * share. A reported error is brought into one JSON shape, calls without an answer get results made
 * by the service's own tool_result, and usage that is told in pieces is merged by taking the
 * larger number each time.
 */
#include "models/wire/wire_service.h"

#include <algorithm>
#include <limits>

#include "models/wire/attempt_error.h"
#include "models/wire/wire_items.h"

namespace brask {

// Each in its own file.
const WireService& openai_responses_service();
const WireService& anthropic_service();
const WireService& openai_chat_service();
const WireService& gemini_service();

std::optional<ReportedError> ReportedError::in_member(const Json& event) {
  const Json& reported = event["error"];
  if (reported.is_null()) return std::nullopt;
  // An error may be something else than an object, such as a bare text. It is then wrapped as
  // "message", so that error_code and the written message get the same shape either way.
  const Json error = reported.object() ? reported : Json{{"message", write_json(reported)}};
  return ReportedError{write_json({{"error", error}}), error_code(error)};
}

const WireService& wire_service(ProviderKind kind) {
  switch (kind) {
    case ProviderKind::openai_responses:
      return openai_responses_service();
    case ProviderKind::anthropic:
      return anthropic_service();
    case ProviderKind::gemini:
      return gemini_service();
    // Leaves the switch instead of returning, so that the function also ends in a return for a
    // value outside the enum.
    case ProviderKind::openai_chat:
      break;
  }
  return openai_chat_service();
}

std::size_t WireService::pair_calls(WireItems& items, std::string_view result) const {
  return answer_calls(items, [&](const std::vector<std::string>& ids) {
    WireItems results;
    for (const std::string& id : ids) results.push_back(tool_result(id, result));
    return results;
  });
}

const WireFormat& wire_format(ProviderKind kind) { return wire_service(kind); }

HttpHeaders bearer(const std::optional<std::string>& api_key) {
  if (!api_key) return {};
  return {{"Authorization", "Bearer " + *api_key}};
}

std::uint64_t add_counts(std::uint64_t a, std::uint64_t b) {
  // The subtraction can't wrap, and b is cut to the room that is left: with a five below the
  // largest number and b = 9, the sum is the largest number.
  return a + std::min(b, std::numeric_limits<std::uint64_t>::max() - a);
}

void take_usage(std::optional<ReplyUsage>& known, const std::optional<ReplyUsage>& told) {
  if (!told) return;
  if (!known) known.emplace();
  const auto take = [&](auto member) {
    (*known).*member = std::max((*known).*member, (*told).*member);
  };
  take(&ReplyUsage::total_tokens);
  take(&ReplyUsage::cost);
  take(&ReplyUsage::input_tokens);
  take(&ReplyUsage::cached_tokens);
  take(&ReplyUsage::cache_write_tokens);
  take(&ReplyUsage::output_tokens);
  take(&ReplyUsage::reasoning_tokens);
  take(&ReplyUsage::cached_tokens_available);
  // Comes after input and output are merged, as they may have been told at different times: a
  // total of 100 with 100 in and 50 out becomes 150. Where no total was told, none is made up.
  if (known->total_tokens) {
    *known->total_tokens =
        std::max(*known->total_tokens, add_counts(known->input_tokens, known->output_tokens));
  }
}

}  // namespace brask
