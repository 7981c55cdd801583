// Usage statistics: what was spent, when, on which models, for whom and through whom.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "models/catalog/model_summaries.h"
#include "sessions/usage/token_ledger.h"

namespace brask {

struct UsageCounters {
  std::uint64_t input_tokens = 0;
  std::uint64_t output_tokens = 0;
  std::uint64_t cached_tokens = 0;
  std::uint64_t cache_write_tokens = 0;
  std::uint64_t cache_reported_input_tokens = 0;
  // Of the requests that tell how much of which input came from the cache.
  std::uint64_t cache_comparable_read_tokens = 0;
  std::uint64_t cache_comparable_input_tokens = 0;
  std::uint64_t cache_comparable_raw_input_tokens = 0;
  std::uint32_t cache_uncomparable_requests = 0;
  std::uint64_t tokens = 0;
  std::uint32_t requests = 0;

  static void fields(auto& f, auto& it) {
    f("inputTokens", it.input_tokens);
    f("outputTokens", it.output_tokens);
    f("cachedTokens", it.cached_tokens);
    f("cacheWriteTokens", it.cache_write_tokens);
    f("cacheReportedInputTokens", it.cache_reported_input_tokens);
    f("cacheComparableReadTokens", it.cache_comparable_read_tokens);
    f("cacheComparableInputTokens", it.cache_comparable_input_tokens);
    f("cacheComparableRawInputTokens", it.cache_comparable_raw_input_tokens);
    f("cacheUncomparableRequests", it.cache_uncomparable_requests);
    f("tokens", it.tokens);
    f("requests", it.requests);
  }

  void add(const UsageCounters& other);
  // Of the comparable input: from 0 to 1.
  std::optional<double> cache_hit_rate;
};

// Whether we know which of the configured models served a request.
enum class UsageAttributionStatus { resolved, config_missing, config_id_missing };
constexpr auto words(UsageAttributionStatus) {
  return std::array{"resolved", "config_missing", "config_id_missing"};
}

struct UsageStatisticsEntry {
  std::string key;
  std::string name;
  std::optional<std::string> provider_name;
  UsageAttributionStatus attribution_status{};
  std::uint32_t unknown_usage_requests = 0;
  UsageCounters counters;
  std::optional<std::string> authentication;
  std::optional<double> reference_cost_usd;
  std::optional<std::uint64_t> sessions;

  static void fields(auto& f, auto& it) {
    f("key", it.key);
    f("name", it.name);
    f("providerName", it.provider_name, null_when_absent);
    f("attributionStatus", it.attribution_status);
    f("unknownUsageRequests", it.unknown_usage_requests);
    UsageCounters::fields(f, it.counters);
    f("cacheHitRate", it.counters.cache_hit_rate, null_when_absent);
    f("authentication", it.authentication);
    f("referenceCostUsd", it.reference_cost_usd);
    f("sessions", it.sessions);
  }
};

enum class UsageGranularity { hour, day };
constexpr auto words(UsageGranularity) { return std::array{"hour", "day"}; }

struct UsageStatistics {
  UsageCounters total;
  std::uint32_t unknown_usage_requests = 0;
  std::uint32_t failed_requests = 0;
  std::uint64_t main_tokens = 0;  // without those of sub-agents
  std::uint64_t fresh_input_tokens = 0;
  std::uint64_t total_sessions = 0;
  std::vector<std::uint64_t> hour_of_day = std::vector<std::uint64_t>(24);
  std::vector<UsageStatisticsEntry> by_model;
  std::vector<UsageStatisticsEntry> by_group;
  std::vector<UsageStatisticsEntry> by_endpoint;
  std::vector<UsageStatisticsEntry> by_assistant;
  std::vector<UsageStatisticsEntry> unrouted_models;
  JsonArray by_channel;            // the ways to reach models, with what went over each
  JsonArray by_assistant_channel;  // what one assistant has spent on one model over one of them
  JsonArray trend;
  UsageGranularity granularity{};
  // The application asks for them, but there is nothing that they would show.
  JsonArray by_account;
  JsonArray recent_attempts;
  bool attempts_truncated = false;

  static void fields(auto& f, auto& it) {
    auto& total = it.total;
    f("totalRequests", total.requests);
    f("unknownUsageRequests", it.unknown_usage_requests);
    f("failedRequests", it.failed_requests);
    f("byAccount", it.by_account);
    f("byChannel", it.by_channel);
    f("byAssistant", it.by_assistant);
    f("byAssistantChannel", it.by_assistant_channel);
    f("unroutedModels", it.unrouted_models);
    f("mainTokens", it.main_tokens);
    f("freshInputTokens", it.fresh_input_tokens);
    f("totalSessions", it.total_sessions);
    f("hourOfDay", it.hour_of_day);
    f("cacheHitRate", total.cache_hit_rate, null_when_absent);
    f("recentAttempts", it.recent_attempts);
    f("attemptsTruncated", it.attempts_truncated);
    f("totalTokens", total.tokens);
    f("totalInputTokens", total.input_tokens);
    f("totalOutputTokens", total.output_tokens);
    f("totalCachedTokens", total.cached_tokens);
    f("totalCacheWriteTokens", total.cache_write_tokens);
    f("totalCacheReportedInputTokens", total.cache_reported_input_tokens);
    f("totalCacheComparableReadTokens", total.cache_comparable_read_tokens);
    f("totalCacheComparableInputTokens", total.cache_comparable_input_tokens);
    f("totalCacheComparableRawInputTokens", total.cache_comparable_raw_input_tokens);
    f("totalCacheUncomparableRequests", total.cache_uncomparable_requests);
    f("byModel", it.by_model);
    f("byGroup", it.by_group);
    f("byEndpoint", it.by_endpoint);
    f("trend", it.trend);
    f("granularity", it.granularity);
  }
};

// An address without logins and keys; nothing when nobody can tell them from the rest.
std::optional<std::string> public_endpoint(const std::optional<std::string>& address);

// `query` has the parameters of "get_token_usage_statistics". Throws Failure when they make no
// sense.
UsageStatistics usage_statistics(const UsageRecords& records, const Json& query,
                                 const ModelSummaries& models);

}  // namespace brask
