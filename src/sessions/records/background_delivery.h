// BackgroundDelivery: how the result of a scheduled run reaches the user.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/record.h"

namespace brask {

// In the metadata of a message that a schedule has sent, and nobody.
inline constexpr const char* kScheduledRun = "isScheduledRun";

// One of the words of an enum, or a word that only newer versions know: it is kept.
template <class Enum>
struct OpenWord : Untagged<Enum, std::string> {
  using Untagged<Enum, std::string>::Untagged;
  static constexpr std::string_view record_name = type_name<Enum>();

  bool is(Enum value) const { return *this == OpenWord(value); }
};

enum class BackgroundReportPolicy { inherit, always, conditional };
constexpr auto words(BackgroundReportPolicy) {
  return std::array{"inherit", "always", "conditional"};
}

enum class BackgroundReportDisposition { pending, quiet, report, attention };
constexpr auto words(BackgroundReportDisposition) {
  return std::array{"pending", "quiet", "report", "attention"};
}

struct BackgroundReport {
  OpenWord<BackgroundReportDisposition> disposition;
  std::string reason;

  static void fields(auto& f, auto& it) {
    f("disposition", it.disposition, required);
    f("reason", it.reason, required);
  }
};

struct BackgroundDecisionUsage {
  std::uint32_t input_tokens = 0;
  std::uint32_t output_tokens = 0;
  std::uint32_t total_tokens = 0;
  std::optional<std::uint32_t> cached_input_tokens;

  static void fields(auto& f, auto& it) {
    f("inputTokens", it.input_tokens, required);
    f("outputTokens", it.output_tokens, required);
    f("totalTokens", it.total_tokens, required);
    f("cachedInputTokens", it.cached_input_tokens);
  }
};

struct BackgroundDelivery {
  std::uint32_t schema_version = 1;
  std::string source;
  std::string task_id;
  std::string run_id;
  std::uint32_t execution_generation = 0;
  OpenWord<BackgroundReportPolicy> policy;
  OpenWord<BackgroundReportDisposition> disposition = BackgroundReportDisposition::report;
  std::string decision_source;
  std::string reason;
  std::optional<BackgroundReport> proposal;
  std::optional<std::uint64_t> resolved_at_ms;
  std::optional<BackgroundDecisionUsage> decision_usage;

  static void fields(auto& f, auto& it) {
    f("schemaVersion", it.schema_version, required);
    f("source", it.source, required);
    f("taskId", it.task_id, required);
    f("runId", it.run_id, required);
    f("executionGeneration", it.execution_generation);
    f("policy", it.policy);
    f("disposition", it.disposition);
    f("decisionSource", it.decision_source);
    f("reason", it.reason);
    f("proposal", it.proposal);
    f("resolvedAtMs", it.resolved_at_ms);
    f("decisionUsage", it.decision_usage);
  }

  // The delivery of that run among the metadata of a turn, if it is there and sound.
  static std::optional<BackgroundDelivery> from_metadata(const Json& metadata,
                                                         std::string_view run_id);
};

}  // namespace brask
