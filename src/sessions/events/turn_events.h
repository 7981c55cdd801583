// How the turns of a session go.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

#include "models/ai_error.h"
#include "sessions/events/event_ids.h"
#include "sessions/events/workspace_binding.h"
#include "sessions/records/background_delivery.h"

namespace brask {

// How a child session may be used again.
enum class SessionContinuationPolicy { reusable, fresh_only };
// The parameter has no name because only its type matters: it picks the overload for this enum.
// The words stand in the order of the enumerators, so fresh_only, which is 1, has its word at
// index 1. Add a new enumerator and its word at the same place.
constexpr auto words(SessionContinuationPolicy) { return std::array{"reusable", "fresh_only"}; }

enum class TurnBudgetResource { steps, tokens, model_requests, tool_calls };
// model_requests has the value 2, and its word stands at index 2. If the order changed in one of
// the two lists alone, a budget would get the wrong name.
constexpr auto words(TurnBudgetResource) {
  return std::array{"steps", "tokens", "model_requests", "tool_calls"};
}

// The budget that ended a turn.
struct TurnBudgetStop {
  // The braces make this steps, the enumerator with the value 0, so a stop that nobody filled in
  // looks like one for steps with 0 of 0 consumed.
  TurnBudgetResource resource{};
  std::uint64_t consumed = 0;
  std::uint64_t limit = 0;
  std::optional<std::uint64_t> next_input_tokens;  // of the request that wasn't made

  static void fields(auto& f, auto& it) {
    f("resource", it.resource, required);
    f("consumed", it.consumed, required);
    f("limit", it.limit, required);
    // This key is in camelCase, as are those of SubagentParentInfo below, while the events use
    // snake_case. Whoever reads the listed form depends on the spelling, so don't make it uniform.
    f("nextInputTokens", it.next_input_tokens);
  }
};

// The call of a parent session's tool that a sub-agent works for.
struct SubagentParentInfo {
  std::string tool_call_id;
  std::string session_id;
  std::string dialog_turn_id;

  static void fields(auto& f, auto& it) {
    f("toolCallId", it.tool_call_id, required);
    f("sessionId", it.session_id, required);
    f("dialogTurnId", it.dialog_turn_id, required);
  }
};

namespace events {

struct DialogTurnStarted {
  static constexpr std::string_view tag = "DialogTurnStarted";
  std::string session_id;
  std::string turn_id;
  std::uint64_t turn_index = 0;
  std::string user_input;
  std::optional<std::string> original_user_input;  // where it was changed
  Json user_message_metadata;
  std::optional<SessionWorkspaceBinding> session_binding;

  static void fields(auto& f, auto& it) {
    list_turn(f, it);
    f("turn_index", it.turn_index, required);
    f("user_input", it.user_input, required);
    f("original_user_input", it.original_user_input, required_in_array);
    f("user_message_metadata", it.user_message_metadata, required_in_array);
    // Passed under a key of its own, so the binding stays one nested value here, while
    // SessionCreated spreads the same members flat and with a mark.
    f("session_binding", it.session_binding);
  }
};

// Belongs to the session of the sub-agent.
struct SubagentSessionLinked {
  static constexpr std::string_view tag = "SubagentSessionLinked";
  std::string session_id;
  std::string subagent_dialog_turn_id;
  std::string parent_session_id;
  std::string parent_dialog_turn_id;
  std::string parent_tool_call_id;
  std::optional<std::string> agent_type;
  std::optional<std::string> model_id;
  std::optional<std::string> focused_review_display_label;
  // Optional, so a policy that wasn't stated differs from reusable, the enumerator with the value
  // 0.
  std::optional<SessionContinuationPolicy> continuation_policy;

  static void fields(auto& f, auto& it) {
    // Uses list_session and not list_turn: the struct has no turn_id, and the two turns it names,
    // the child's and the parent's, need keys that tell them apart.
    list_session(f, it);
    f("subagent_dialog_turn_id", it.subagent_dialog_turn_id, required);
    f("parent_session_id", it.parent_session_id, required);
    f("parent_dialog_turn_id", it.parent_dialog_turn_id, required);
    f("parent_tool_call_id", it.parent_tool_call_id, required);
    f("agent_type", it.agent_type, required_in_array);
    f("model_id", it.model_id, required_in_array);
    f("focused_review_display_label", it.focused_review_display_label, required_in_array);
    f("continuation_policy", it.continuation_policy);
  }
};

// A sub-agent's background task reports to the turn.
struct SubagentWakeup {
  static constexpr std::string_view tag = "SubagentWakeup";
  std::string session_id;
  std::string turn_id;
  std::string agent_id;
  std::string bg_task_id;
  // A free text, with no enum or words function to limit it, so a reader must cope with a status
  // it doesn't know.
  std::string status;
  std::string summary;

  static void fields(auto& f, auto& it) {
    list_turn(f, it);
    f("agent_id", it.agent_id, required);
    f("bg_task_id", it.bg_task_id, required);
    f("status", it.status, required);
    f("summary", it.summary, required);
  }
};

struct DialogTurnCompleted {
  static constexpr std::string_view tag = "DialogTurnCompleted";
  std::string session_id;
  std::string turn_id;
  std::uint64_t total_rounds = 0;
  std::uint64_t total_tools = 0;
  std::uint64_t duration_ms = 0;
  std::optional<std::string> partial_recovery_reason;
  // Has three states: true, false and not known. An optional converts to bool by whether it holds
  // a value, so a plain if (success) is also taken for a known false. Compare it with true or use
  // value_or. The same holds for has_final_response.
  std::optional<bool> success;
  std::optional<std::string> finish_reason;
  std::optional<bool> has_final_response;
  std::optional<BackgroundDelivery> background_delivery;

  static void fields(auto& f, auto& it) {
    list_turn(f, it);
    f("total_rounds", it.total_rounds, required);
    f("total_tools", it.total_tools, required);
    f("duration_ms", it.duration_ms, required);
    f("partial_recovery_reason", it.partial_recovery_reason, required_in_array);
    f("success", it.success, required_in_array);
    f("finish_reason", it.finish_reason, required_in_array);
    f("has_final_response", it.has_final_response, required_in_array);
    f("background_delivery", it.background_delivery);
  }
};

struct TurnBudgetStopped {
  static constexpr std::string_view tag = "TurnBudgetStopped";
  std::string session_id;
  std::string turn_id;
  TurnBudgetStop budget;

  static void fields(auto& f, auto& it) {
    list_turn(f, it);
    // Listed as one value under its own key, so the budget's keys, such as limit, can't clash with
    // those of the event.
    f("budget", it.budget, required);
  }
};

struct DialogTurnCancelled {
  static constexpr std::string_view tag = "DialogTurnCancelled";
  std::string session_id;
  std::string turn_id;

  static void fields(auto& f, auto& it) { list_turn(f, it); }
};

// The turn may go on later.
struct DialogTurnInterrupted {
  static constexpr std::string_view tag = "DialogTurnInterrupted";
  std::string session_id;
  std::string turn_id;
  // DialogTurnRecovered has the same member in the same width, so the two numbers compare without
  // a conversion.
  std::uint32_t execution_generation = 0;
  std::optional<std::string> model_id;

  static void fields(auto& f, auto& it) {
    list_turn(f, it);
    f("execution_generation", it.execution_generation, required);
    f("model_id", it.model_id, required_in_array);
  }
};

struct DialogTurnRecovered {
  static constexpr std::string_view tag = "DialogTurnRecovered";
  std::string session_id;
  std::string turn_id;
  std::uint32_t execution_generation = 0;

  static void fields(auto& f, auto& it) {
    list_turn(f, it);
    f("execution_generation", it.execution_generation, required);
  }
};

struct DialogTurnFailed {
  static constexpr std::string_view tag = "DialogTurnFailed";
  std::string session_id;
  std::string turn_id;
  // The text is there for each failure. The category and the detail are optional and independent
  // of each other, so one may be set without the other.
  std::string error;
  std::optional<ErrorCategory> error_category;
  std::optional<AiErrorDetail> error_detail;

  static void fields(auto& f, auto& it) {
    list_turn(f, it);
    f("error", it.error, required);
    f("error_category", it.error_category, required_in_array);
    f("error_detail", it.error_detail, required_in_array);
  }
};

// The user said something to the running turn.
struct UserSteeringInjected {
  static constexpr std::string_view tag = "UserSteeringInjected";
  std::string session_id;
  std::string turn_id;
  std::uint64_t round_index = 0;
  std::string steering_id;
  std::string content;          // for the model
  std::string display_content;  // for the user

  static void fields(auto& f, auto& it) {
    list_turn(f, it);
    f("round_index", it.round_index, required);
    f("steering_id", it.steering_id, required);
    // Both texts are marked required, even where they are equal, so neither reader has to fall
    // back on the other's.
    f("content", it.content, required);
    f("display_content", it.display_content, required);
  }
};

}  // namespace events
}  // namespace brask
