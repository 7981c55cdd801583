// What an agent is told to do, and how it is to run.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"
#include "models/hearers.h"

namespace brask {

// The conversation of the Chief that is to hear of the result.
struct ChiefDeliveryTarget {
  std::string session_id;
  std::string workspace_id;

  bool operator==(const ChiefDeliveryTarget&) const = default;
  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required);
    f("workspaceId", it.workspace_id, required);
  }
};

// Whether an assistant goes on in a session that it has on the subject.
enum class SessionReusePolicy { automatic, reuse, fresh };
constexpr auto words(SessionReusePolicy) { return std::array{"auto", "reuse", "new"}; }

// How an agent is to run, in all requests and records that say anything of it.
struct ExecutionWish {
  std::optional<std::string> model_id;
  std::optional<std::string> reasoning_effort;
  std::optional<std::string> service_tier;
  std::optional<bool> fast_mode;
  std::optional<std::string> preset_id;
  std::optional<std::string> target_session_id;
  std::optional<SessionReusePolicy> session_policy;
  // Of the chat that gives the order, where that is on this machine. Our own engine has it then,
  // whatever else is wished for: no other service hears what was said there.
  std::optional<std::string> local_model;

  // In the words that the engine knows; what is blank isn't set.
  ExecutionWish normalized() const;
  // Who may hear what comes of it.
  Hearers hearers() const { return local_model ? Hearers::here_only() : Hearers::as_chosen(); }

  static void fields(auto& f, auto& it) {
    f("modelId", it.model_id);
    f("reasoningEffort", it.reasoning_effort, alias("reasoningPreset"), alias("reasoning_effort"),
      alias("reasoning_preset"));
    f("serviceTier", it.service_tier, alias("service_tier"), alias("speedTier"),
      alias("speed_tier"));
    f("fastMode", it.fast_mode, alias("fast_mode"));
    f("presetId", it.preset_id, alias("preset_id"), alias("harnessPreset"),
      alias("harness_preset"));
    f("targetSessionId", it.target_session_id);
    f("sessionPolicy", it.session_policy);
    f("localModel", it.local_model);
  }
};

struct WorkerMandate {
  std::optional<ChiefDeliveryTarget> chief_delivery;
  std::string goal;
  std::string summary;
  std::vector<std::string> allowed_paths;
  std::vector<std::string> forbidden_paths;
  std::string done_means;
  bool isolate_worktree = false;
  bool readonly = false;
  ExecutionWish wish;
  std::optional<std::string> resumed_from;  // the run or the turn that was interrupted

  static void fields(auto& f, auto& it) {
    f("chiefDelivery", it.chief_delivery);
    f("goal", it.goal);
    f("summary", it.summary);
    f("allowedPaths", it.allowed_paths);
    f("forbiddenPaths", it.forbidden_paths);
    f("doneMeans", it.done_means);
    f("isolateWorktree", it.isolate_worktree);
    f("readonly", it.readonly);
    ExecutionWish::fields(f, it.wish);
    f("resumedFrom", it.resumed_from);
  }

  // What the agent reads.
  std::string execution_prompt() const;
};

// Reads what is stored of one. Throws Failure.
WorkerMandate parse_worker_mandate(std::string_view text);

// What may still be changed before an agent begins.
struct DelegationExecutionOptions {
  std::optional<std::string> reasoning_effort;
  std::optional<std::string> service_tier;
  std::optional<bool> fast_mode;
  std::optional<std::string> preset_id;

  static DelegationExecutionOptions from(const WorkerMandate& mandate) {
    const ExecutionWish& wish = mandate.wish;
    return {wish.reasoning_effort, wish.service_tier, wish.fast_mode, wish.preset_id};
  }
  static void fields(auto& f, auto& it) {
    f("reasoningEffort", it.reasoning_effort);
    f("serviceTier", it.service_tier);
    f("fastMode", it.fast_mode);
    f("presetId", it.preset_id);
  }
};

std::optional<std::string> normalize_reasoning_effort(const std::optional<std::string>& effort);
// A tier that nobody knows stays as it is written.
std::optional<std::string> normalize_service_tier(const std::optional<std::string>& tier,
                                                  std::optional<bool> fast_mode);
std::optional<bool> resolve_effective_fast_mode(const std::optional<std::string>& tier,
                                                std::optional<bool> fast_mode);

}  // namespace brask
