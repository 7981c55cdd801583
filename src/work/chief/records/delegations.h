// Delegations: missions that the Chief gives to an assistant, who works on them in a session of
// his.
#pragma once

#include <cstdint>

#include "work/chief/records/mandate.h"

namespace brask {

// The order carries meaning. is_live takes everything from starting to waiting as one range, and
// words() lists the texts in this same order. A new state has to go to the same place in both, and
// on the right side of that range.
enum class DelegationStatus {
  queued,
  starting,
  running,
  waiting,  // the turn has ended, and jobs will wake the session
  completed,
  failed,
  interrupted,
  cancelled,
};
constexpr auto words(DelegationStatus) {
  return std::array{"queued",    "starting", "running",     "waiting",
                    "completed", "failed",   "interrupted", "cancelled"};
}
// By position: queued is 0, starting to waiting are 1 to 3, and the four ends are 4 to 7. So 1 to
// 3 are live; waiting counts since jobs will wake the session, and queued doesn't since nothing
// has begun.
constexpr bool is_live(DelegationStatus it) {
  return it >= DelegationStatus::starting && it <= DelegationStatus::waiting;
}

enum class DelegationPhase { model, thinking, responding, tool, planning, unknown };
constexpr auto words(DelegationPhase) {
  return std::array{"model", "thinking", "responding", "tool", "planning", "unknown"};
}
// Gives unknown whatever it gets; the argument only selects the overload for this enum.
// DelegationStatus has no such overload here.
constexpr DelegationPhase unknown_word(DelegationPhase) { return DelegationPhase::unknown; }

// Everything is optional, so a count that nobody has reported stays distinct from a count of 0.
struct DelegationProgress {
  std::optional<std::uint64_t> round_index;
  std::optional<std::uint64_t> input_tokens;
  std::optional<std::uint64_t> cached_tokens;
  std::optional<std::uint64_t> context_tokens;
  std::optional<std::string> last_tool_name;
  std::optional<DelegationPhase> phase;

  static void fields(auto& f, auto& it) {
    f("roundIndex", it.round_index);
    f("inputTokens", it.input_tokens);
    f("cachedTokens", it.cached_tokens);
    f("contextTokens", it.context_tokens);
    f("lastToolName", it.last_tool_name);
    f("phase", it.phase);
  }
};

struct DelegationRecord {
  std::string delegation_id;
  std::string mission_id;
  std::string target_assistant_id;
  std::optional<std::string> target_workspace_id;
  std::optional<std::string> project_workspace_id;
  std::optional<std::string> session_id;
  std::optional<std::string> turn_id;
  std::optional<std::string> engine;
  bool reused_session = false;
  DelegationStatus status = DelegationStatus::queued;
  std::string title;
  std::string summary;
  std::optional<std::string> last_report;
  DelegationExecutionOptions execution;
  std::optional<DelegationProgress> progress;
  std::string created_at;
  std::string updated_at;

  // Optional ids, the engine and the last report are marked to be written as null when unset, so
  // whoever reads the JSON has to accept null there. progress doesn't have that mark.
  static void fields(auto& f, auto& it) {
    f("delegationId", it.delegation_id);
    f("missionId", it.mission_id);
    f("targetAssistantId", it.target_assistant_id);
    f("targetWorkspaceId", it.target_workspace_id, null_when_absent);
    f("projectWorkspaceId", it.project_workspace_id, null_when_absent);
    f("sessionId", it.session_id, null_when_absent);
    f("turnId", it.turn_id, null_when_absent);
    f("engine", it.engine, null_when_absent);
    f("reusedSession", it.reused_session);
    f("status", it.status);
    f("title", it.title);
    f("summary", it.summary);
    f("lastReport", it.last_report, null_when_absent);
    // Called directly and not through f with a key, so the four settings lie flat among the
    // delegation's own keys. A new key of the record mustn't have the name of one of them.
    DelegationExecutionOptions::fields(f, it.execution);
    f("progress", it.progress);
    f("createdAt", it.created_at);
    f("updatedAt", it.updated_at);
  }
  static void columns(auto& f, auto& it) {
    f("delegation_id", it.delegation_id);
    f("mission_id", it.mission_id);
    f("target_assistant_id", it.target_assistant_id);
    f("target_workspace_id", it.target_workspace_id);
    f("project_workspace_id", it.project_workspace_id);
    f("session_id", it.session_id);
    f("turn_id", it.turn_id);
    f("engine", it.engine);
    f("status", it.status, required);
    f("title", it.title);
    f("summary", it.summary);
    f("last_report", it.last_report);
    f("created_at", it.created_at);
    f("updated_at", it.updated_at);
    f("reused_session", it.reused_session);
    // Here the settings are kept together in one column, unlike the flat keys in fields(). In
    // spite of the column's name its type is DelegationExecutionOptions, whose four keys are those
    // that a WorkerMandate also has at its top level.
    f("mandate_json", it.execution, required);
    f("progress_json", it.progress, required);
  }
};

// Is refused when the options aren't any more what the user has seen.
struct UpdateQueuedExecutionRequest {
  std::string delegation_id;
  DelegationExecutionOptions expected;
  DelegationExecutionOptions execution;

  // Both sets of options have a key of their own here. Laid flat as in DelegationRecord they would
  // collide, since they have the same four names.
  static void fields(auto& f, auto& it) {
    f("delegationId", it.delegation_id, required);
    f("expected", it.expected, required);
    f("execution", it.execution, required);
  }
};

}  // namespace brask
