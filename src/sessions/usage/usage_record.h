// StoredTokenUsageRecord: what one request to a model has used up, as it stands in files and
// travels to the application.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "base/time/rfc3339.h"

namespace brask {

// Whether the input that was counted includes what came from the cache or went into it.
enum class CacheInputSemantics : std::uint8_t { inclusive, exclusive };
constexpr auto words(CacheInputSemantics) { return std::array{"inclusive", "exclusive"}; }

// Who asked, and whom: the same for many records.
struct UsageOrigin {
  std::string model_config_id;
  std::string effective_model_name;
  std::optional<std::string> response_model;
  std::optional<std::string> provider_name;
  std::optional<std::string> group;
  std::optional<std::string> provider_instance_id;
  std::optional<std::string> endpoint;
  std::optional<std::string> workspace_id;
  std::optional<std::string> assistant_id;
  std::optional<std::string> channel_name;
  std::optional<std::string> binding_fingerprint;
  std::optional<std::string> protocol;
  std::optional<std::string> authentication;
  std::optional<std::string> engine_kind;
  std::string session_id;
  bool is_subagent = false;

  bool operator==(const UsageOrigin&) const = default;
};

struct UsageCounts {
  Moment timestamp{};
  std::uint64_t input_tokens = 0;
  std::uint64_t output_tokens = 0;
  std::uint64_t cached_tokens = 0;
  std::uint64_t cache_write_tokens = 0;
  std::uint64_t total_tokens = 0;
  // The input that the cache's figures are about, where it was told by itself.
  std::optional<std::uint64_t> cache_reported_input_tokens;
  std::optional<CacheInputSemantics> cache_input_semantics;
  bool cached_tokens_available = false;  // else zero means that nobody said
  bool failed = false;
  bool unknown_usage = false;

  // Nothing is counted where nothing is known.
  void clear_if_unknown();

  bool operator==(const UsageCounts&) const = default;
};

struct StoredTokenUsageRecord : UsageOrigin, UsageCounts {
  std::string id;
  std::optional<std::string> attempt_id;  // a request may take several attempts
  std::optional<std::string> request_id;
  std::string turn_id;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("attemptId", it.attempt_id, alias("attempt_id"), null_when_absent);
    f("requestId", it.request_id, alias("request_id"), null_when_absent);
    f("modelConfigId", it.model_config_id, alias("model_config_id"));
    f("effectiveModelName", it.effective_model_name, alias("effective_model_name"));
    f("responseModel", it.response_model, alias("response_model"), null_when_absent);
    f("providerName", it.provider_name, alias("provider_name"), null_when_absent);
    f("group", it.group, null_when_absent);
    f("providerInstanceId", it.provider_instance_id, alias("provider_instance_id"),
      null_when_absent);
    f("endpoint", it.endpoint, null_when_absent);
    f("workspaceId", it.workspace_id, alias("workspace_id"), null_when_absent);
    f("assistantId", it.assistant_id, alias("assistant_id"), null_when_absent);
    f("channelName", it.channel_name, alias("channel_name"), null_when_absent);
    f("bindingFingerprint", it.binding_fingerprint, alias("binding_fingerprint"), null_when_absent);
    f("protocol", it.protocol, null_when_absent);
    f("authentication", it.authentication, null_when_absent);
    f("engineKind", it.engine_kind, alias("engine_kind"), null_when_absent);
    f("sessionId", it.session_id, alias("session_id"));
    f("turnId", it.turn_id, alias("turn_id"));
    f("timestamp", it.timestamp, required);
    f("inputTokens", it.input_tokens, alias("input_tokens"), required);
    f("outputTokens", it.output_tokens, alias("output_tokens"), required);
    f("cachedTokens", it.cached_tokens, alias("cached_tokens"));
    f("cachedTokensAvailable", it.cached_tokens_available, alias("cached_tokens_available"));
    f("cacheReportedInputTokens", it.cache_reported_input_tokens,
      alias("cache_reported_input_tokens"), null_when_absent);
    f("cacheInputSemantics", it.cache_input_semantics, alias("cache_input_semantics"),
      null_when_absent);
    f("cacheWriteTokens", it.cache_write_tokens, alias("cache_write_tokens"));
    f("totalTokens", it.total_tokens, alias("total_tokens"));
    f("isSubagent", it.is_subagent, alias("is_subagent"));
    f("failed", it.failed);
    f("unknownUsage", it.unknown_usage, alias("unknown_usage"));
  }
  bool operator==(const StoredTokenUsageRecord&) const = default;

  // Reads an element of a usage file of any version. Nothing when it is no record.
  static std::optional<StoredTokenUsageRecord> parse(Json value);

  // By either of these a record is known for sure: none, one or two.
  std::vector<std::string> strong_keys() const;
  // What records that have no such key go by.
  std::string scalar_identity() const;
};

// Where the sum doesn't fit, the largest number there is.
template <class Number>
constexpr Number saturating_sum(Number a, Number b) {
  return a > Number(~Number(0)) - b ? Number(~Number(0)) : Number(a + b);
}

}  // namespace brask
