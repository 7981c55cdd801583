// What is kept of jobs that the user has sent somewhere, and what the application says and reads of
// them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

// This machine.
struct LocalDispatch {
  static constexpr std::string_view tag = "local";
  static void fields(auto&, auto&) {}
};
struct SshDispatch {
  static constexpr std::string_view tag = "ssh";
  std::string connection_id;
  std::string workspace_path;
  std::optional<std::string> display_name;  // known when the job is prepared

  static void fields(auto& f, auto& it) {
    f("connectionId", it.connection_id, required);
    f("workspacePath", it.workspace_path, required);
    f("displayName", it.display_name);
  }
};
// Another device of the user's account.
struct DeviceDispatch {
  static constexpr std::string_view tag = "device";
  std::string device_id;
  std::string workspace_path;
  std::optional<std::string> display_name;

  static void fields(auto& f, auto& it) {
    f("deviceId", it.device_id, required);
    f("workspacePath", it.workspace_path, required);
    f("displayName", it.display_name);
  }
};
struct DispatchTarget : Tagged<"kind", LocalDispatch, SshDispatch, DeviceDispatch> {
  using Tagged::Tagged;

  bool is_local() const { return as<LocalDispatch>() != nullptr; }
  bool is_device() const { return as<DeviceDispatch>() != nullptr; }
};

struct DispatchSubmitRequest {
  DispatchTarget target;
  std::optional<std::string> base_ref;
  bool include_uncommitted = false;
  std::string job_id;
  std::string session_id;
  std::string agent_type;
  std::string prompt;
  std::string approval_policy;
  std::optional<std::string> model;
  std::optional<std::string> reasoning_preset;
  std::optional<std::string> title;
  std::optional<std::string> source_workspace_path;
  std::optional<std::string> source_workspace_id;
  std::vector<Json> attachments;

  static void fields(auto& f, auto& it) {
    f("target", it.target, required);
    f("baseRef", it.base_ref, null_when_absent);
    f("includeUncommitted", it.include_uncommitted);
    f("jobId", it.job_id, required);
    f("sessionId", it.session_id, required);
    f("agentType", it.agent_type, required);
    f("prompt", it.prompt, required);
    f("approvalPolicy", it.approval_policy, required);
    f("model", it.model, null_when_absent);
    f("reasoningPreset", it.reasoning_preset, null_when_absent);
    f("title", it.title, null_when_absent);
    f("sourceWorkspacePath", it.source_workspace_path, null_when_absent);
    f("sourceWorkspaceId", it.source_workspace_id, null_when_absent);
    f("attachments", it.attachments);
  }
};

struct DispatchJob {
  static constexpr std::string_view record_name = "OutboundDispatchRecord";

  std::string job_id;
  std::optional<std::string> submit_fingerprint;  // of the request
  DispatchTarget target;
  std::string session_id;
  std::optional<std::string> source_workspace_path;
  std::optional<std::string> source_workspace_id;
  // The working tree here that the job began with.
  std::optional<std::string> baseline_worktree_id;
  std::optional<std::string> baseline_worktree_path;
  std::optional<std::string> baseline_project_workspace_path;
  std::optional<std::string> base_commit;
  std::optional<std::string> branch;
  std::optional<std::string> remote_url;
  std::optional<std::string> synced_head_commit;
  std::string workspace_path;  // where it works
  std::string prompt_preview;
  std::optional<std::string> title;
  std::optional<std::string> agent_type;
  std::optional<std::string> approval_policy;
  std::optional<std::string> model;
  std::optional<std::string> reasoning_preset;
  std::uint64_t last_cursor = 0;
  std::string last_state;
  std::string created_at;
  std::string updated_at;
  JsonObject others;

  // With what the request says of it.
  static DispatchJob of(const DispatchSubmitRequest& request);

  static void fields(auto& f, auto& it) {
    f("jobId", it.job_id, required);
    f("submitFingerprint", it.submit_fingerprint);
    f("target", it.target, required);
    f("sessionId", it.session_id, required);
    f("sourceWorkspacePath", it.source_workspace_path);
    f("sourceWorkspaceId", it.source_workspace_id);
    f("baselineWorktreeId", it.baseline_worktree_id);
    f("baselineWorktreePath", it.baseline_worktree_path);
    f("baselineProjectWorkspacePath", it.baseline_project_workspace_path);
    f("baseCommit", it.base_commit);
    f("branch", it.branch);
    f("remoteUrl", it.remote_url);
    f("syncedHeadCommit", it.synced_head_commit);
    f("workspacePath", it.workspace_path, required);
    f("promptPreview", it.prompt_preview, required);
    f("title", it.title);
    f("agentType", it.agent_type);
    f("approvalPolicy", it.approval_policy);
    f("model", it.model);
    f("reasoningPreset", it.reasoning_preset);
    f("lastCursor", it.last_cursor, required);
    f("lastState", it.last_state, required);
    f("createdAt", it.created_at, required);
    f("updatedAt", it.updated_at, required);
    f.others(it.others);
  }
};

// Whether nothing more comes of a job in that state unless the user continues it.
bool is_final_state(std::string_view state);

// What has happened in a job on this machine.
struct DispatchJobEventLog {
  static constexpr bool sorted_members = true;

  std::vector<Json> events;  // the oldest first
  std::vector<Json> pending_permissions;
  std::optional<std::string> last_error;
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("events", it.events);
    f("pendingPermissions", it.pending_permissions);
    f("lastError", it.last_error, null_when_absent);
    f.others(it.others);
  }
};

// A job whose target is ready for it, but may not have got it yet.
struct PreparedDispatch {
  static constexpr bool sorted_members = true;

  std::string intent_hash;  // the fingerprint of the request
  DispatchJob record;

  static void fields(auto& f, auto& it) {
    f("intent_hash", it.intent_hash, required);
    f("record", it.record, required);
  }
};

}  // namespace brask
