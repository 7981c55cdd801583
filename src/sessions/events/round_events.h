// One model round of a turn while it runs: a request, and what streams back.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "sessions/events/event_ids.h"
#include "sessions/events/tool_event.h"

namespace brask {

// The order must match that of the words below: summary is 1 and has the second word.
enum class ReasoningContentKind { reasoning, summary };
constexpr auto words(ReasoningContentKind) { return std::array{"reasoning", "summary"}; }

struct ModelRoutingDecision {
  std::string route;
  std::uint64_t latency_ms = 0;
  std::optional<std::string> fallback_reason;

  // These names are in camel case, although the event that carries the decision,
  // ModelRoundStarted, writes its own in snake case. The same holds for the diagnostics below.
  static void fields(auto& f, auto& it) {
    f("route", it.route, required);
    f("latencyMs", it.latency_ms, required);
    f("fallbackReason", it.fallback_reason);
  }
};

// A tool call of an attempt that failed.
struct ModelRoundAttemptToolDiagnostic {
  // All four are optional and none is marked required, so a diagnostic may carry just the part of
  // the call that is known, such as raw arguments without an id.
  std::optional<std::string> tool_id;
  std::optional<std::string> tool_name;
  std::optional<std::string> raw_arguments;
  std::optional<std::string> validation_error;

  static void fields(auto& f, auto& it) {
    f("toolId", it.tool_id);
    f("toolName", it.tool_name);
    f("rawArguments", it.raw_arguments);
    f("validationError", it.validation_error);
  }
};

// What went wrong in an attempt at a round.
struct ModelRoundAttemptDiagnostic {
  std::string attempt_id;
  std::uint32_t attempt_index = 0;
  std::string category;
  std::optional<std::string> raw_error;
  // Empty when the attempt had no calls to tell of; there is no separate state for a list that
  // isn't known.
  std::vector<ModelRoundAttemptToolDiagnostic> tool_calls;

  static void fields(auto& f, auto& it) {
    f("attemptId", it.attempt_id, required);
    f("attemptIndex", it.attempt_index, required);
    f("category", it.category, required);
    f("rawError", it.raw_error);
    // An empty list is left out, so a diagnostic without calls has just attemptId, attemptIndex
    // and category, and rawError if there is one.
    f("toolCalls", it.tool_calls, omit_if(it.tool_calls.empty()));
  }
};

namespace events {

struct ModelRoundStarted {
  // Stands apart from the members and isn't listed in fields, so a visitor doesn't meet it there.
  static constexpr std::string_view tag = "ModelRoundStarted";
  std::string session_id;
  std::string turn_id;
  std::string round_id;
  std::optional<std::string> round_group_id;
  std::uint64_t round_index = 0;
  // Since the field is required, an unknown id is told by an empty string and not by a missing
  // member. A reader has to test for empty.
  std::string model_config_id;  // empty when it isn't known
  std::string effective_model_name;
  std::optional<ModelRoutingDecision> routing;

  static void fields(auto& f, auto& it) {
    // Takes the whole event, so the ids must keep these member names. Events that belong to a
    // single attempt use list_attempt instead.
    list_round(f, it);
    f("round_group_id", it.round_group_id);
    f("round_index", it.round_index, required);
    f("model_config_id", it.model_config_id, required);
    f("effective_model_name", it.effective_model_name, required);
    f("routing", it.routing);
  }
};

// The round is tried again.
struct ModelRoundAttemptSuperseded {
  static constexpr std::string_view tag = "ModelRoundAttemptSuperseded";
  std::string session_id;
  std::string turn_id;
  std::string round_id;
  // The event has no attempt members beside the round's ids. Which attempt is meant is told only
  // in here, by attempt_id and attempt_index.
  ModelRoundAttemptDiagnostic diagnostic;

  static void fields(auto& f, auto& it) {
    list_round(f, it);
    f("diagnostic", it.diagnostic, required);
  }
};

struct ModelRoundCompleted {
  static constexpr std::string_view tag = "ModelRoundCompleted";
  std::string session_id;
  std::string turn_id;
  std::string round_id;
  bool has_tool_calls = false;
  // A missing time means that it isn't known, which differs from 0, a time too short to count.
  std::optional<std::uint64_t> duration_ms;  // like the next ones since the round began
  std::optional<std::string> provider_id;
  std::string model_config_id;
  std::string effective_model_name;
  std::optional<std::uint64_t> first_chunk_ms;
  std::optional<std::uint64_t> first_visible_output_ms;
  std::optional<std::uint64_t> stream_duration_ms;
  std::optional<std::uint64_t> ttft_ms;
  std::optional<std::uint32_t> attempt_count;
  std::optional<std::string> failure_category;
  // Plain JSON instead of a struct, so its members are not fixed by this type.
  Json token_details;

  static void fields(auto& f, auto& it) {
    list_round(f, it);
    f("has_tool_calls", it.has_tool_calls, required);
    f("duration_ms", it.duration_ms);
    f("provider_id", it.provider_id);
    f("model_config_id", it.model_config_id, required);
    f("effective_model_name", it.effective_model_name, required);
    f("first_chunk_ms", it.first_chunk_ms);
    f("first_visible_output_ms", it.first_visible_output_ms);
    f("stream_duration_ms", it.stream_duration_ms);
    f("ttft_ms", it.ttft_ms);
    f("attempt_count", it.attempt_count);
    f("failure_category", it.failure_category);
    f("token_details", it.token_details);
  }
};

struct TextChunk {
  static constexpr std::string_view tag = "TextChunk";
  std::string session_id;
  std::string turn_id;
  std::string round_id;
  // Both attempt members are optional, so a chunk can be told with only its round. They are here
  // because list_attempt is given the event, in place of the list_round used above.
  std::optional<std::string> attempt_id;
  std::optional<std::uint32_t> attempt_index;
  std::string text;

  static void fields(auto& f, auto& it) {
    list_attempt(f, it);
    f("text", it.text, required);
  }
};

// A type of its own with content where TextChunk has text. The application doesn't see that
// difference in the name: it hears a text-chunk whose contentType is "thinking".
struct ThinkingChunk {
  static constexpr std::string_view tag = "ThinkingChunk";
  std::string session_id;
  std::string turn_id;
  std::string round_id;
  std::optional<std::string> attempt_id;
  std::optional<std::uint32_t> attempt_index;
  std::string content;
  // Absent when the kind isn't told, so a reader must not take absence for reasoning, although
  // that is the value 0.
  std::optional<ReasoningContentKind> reasoning_kind;
  // Not marked required, and false unless it is set. The closing chunk may have empty content, so
  // an empty chunk can't be dropped without looking at this.
  bool is_end = false;  // closes the thinking

  static void fields(auto& f, auto& it) {
    list_attempt(f, it);
    f("content", it.content, required);
    f("reasoning_kind", it.reasoning_kind);
    f("is_end", it.is_end);
  }
};

struct ToolEvent {
  static constexpr std::string_view tag = "ToolEvent";
  std::string session_id;
  std::string turn_id;
  std::string round_id;
  std::optional<std::string> attempt_id;
  std::optional<std::uint32_t> attempt_index;
  // Nested under tool_event, so the call's own members don't mix with the ids of session, turn and
  // round.
  ToolEventData tool_event;

  static void fields(auto& f, auto& it) {
    list_attempt(f, it);
    f("tool_event", it.tool_event, required);
  }
};

}  // namespace events
}  // namespace brask
