// The records that the "brask_kernel_" commands take. Other commands read their parameters one by
// one.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/rpc/call.h"

namespace brask {

// The smallest of the records, and the pattern for the others: fields() lists each member once
// with its JSON name, whether it is required, and the other spellings accepted.
struct KernelSessionIdRequest {
  std::string session_id;

  // Both parameters are templates, so one list can serve different visitors and both const and
  // mutable records.
  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required, alias("session_id"));
  }
};

// Only the session is required. The rest is optional, so that a member left out stays distinct
// from one that is empty.
struct OpenKernelSessionRequest {
  std::string session_id;
  std::optional<std::string> workspace_path;
  std::optional<std::string> workspace_id;
  std::optional<std::string> remote_connection_id;
  std::optional<std::string> preset_id;
  std::optional<std::string> model_id;
  std::optional<std::string> reasoning_effort;
  std::optional<std::string> service_tier;
  std::optional<std::string> permission_policy;
  std::optional<std::string> assistant_id;
  // Absent is a third state beside true and false; a plain bool would lose it.
  std::optional<bool> is_assistant_workspace;
  std::optional<bool> inject_chief_context;
  std::optional<std::string> legacy_session_dir;

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required, alias("session_id"));
    f("workspacePath", it.workspace_path, alias("workspace_path"));
    f("workspaceId", it.workspace_id, alias("workspace_id"));
    f("remoteConnectionId", it.remote_connection_id, alias("remote_connection_id"));
    f("presetId", it.preset_id, alias("preset_id"));
    f("modelId", it.model_id, alias("model_id"));
    // Has two names in use, effort and preset, each in both spellings.
    f("reasoningEffort", it.reasoning_effort, alias("reasoningPreset"), alias("reasoning_effort"),
      alias("reasoning_preset"));
    f("serviceTier", it.service_tier, alias("service_tier"));
    f("permissionPolicy", it.permission_policy, alias("permission_policy"));
    f("assistantId", it.assistant_id, alias("assistant_id"));
    f("isAssistantWorkspace", it.is_assistant_workspace, alias("is_assistant_workspace"));
    f("injectChiefContext", it.inject_chief_context, alias("inject_chief_context"));
    f("legacySessionDir", it.legacy_session_dir, alias("legacy_session_dir"));
  }
};

struct KernelSubmitTurnRequest {
  std::string session_id;
  std::string text;
  std::vector<Json> images;

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required, alias("session_id"));
    f("text", it.text, required);
    // Not required: a turn may be text alone, and the vector starts out empty.
    f("images", it.images);
  }
};

struct KernelSwitchPresetRequest {
  std::string session_id;
  std::string preset_id;

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required, alias("session_id"));
    // Required here, while opening a session may leave it out.
    f("presetId", it.preset_id, required, alias("preset_id"));
  }
};

struct KernelSwitchModelRequest {
  std::string session_id;
  std::string model_id;

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required, alias("session_id"));
    f("modelId", it.model_id, required, alias("model_id"));
  }
};

struct KernelSwitchBranchRequest {
  std::string session_id;
  std::string target_entry_id;
  // The switch passes an empty summary on when there is none.
  std::optional<std::string> branch_summary;

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required, alias("session_id"));
    f("targetEntryId", it.target_entry_id, required, alias("target_entry_id"));
    f("branchSummary", it.branch_summary, alias("branch_summary"));
  }
};

// Tells whether one tool call may run. There is no member for a lasting permission, only yes or
// no.
struct KernelResolvePermissionRequest {
  std::string call_id;
  bool allow = false;
  std::optional<std::string> reason;

  static void fields(auto& f, auto& it) {
    // Takes the id of the call or that of the request, and afterwards `call_id` doesn't show which
    // it was. A handler that needs to know must look at the parameters themselves.
    f("callId", it.call_id, required, alias("call_id"), alias("requestId"), alias("request_id"));
    // Required although the member starts as false, so that a request without a decision isn't
    // taken for a refusal.
    f("allow", it.allow, required);
    f("reason", it.reason, alias("feedback"));
  }
};

// The mode of agents in collaborations, which nobody else can give a session.
inline constexpr std::string_view kCollabMode = "collab_readonly";

// A session of a collaboration is reached through that only. Throws Failure.
void refuse_collab_session(std::string_view session_id);

}  // namespace brask
