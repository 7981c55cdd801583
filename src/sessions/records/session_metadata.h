// SessionMetadata: what is known of a chat session besides its turns. Every part of
// the application reads and writes it, and some versions add members of their own:
// what this one doesn't know is kept.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"
#include "sessions/records/turn_status.h"

namespace brask {

enum class SessionKind { standard, subagent, ephemeral_child };
constexpr auto words(SessionKind) { return std::array{"standard", "subagent", "ephemeral_child"}; }

enum class SessionStatus { active, archived, completed };
constexpr auto words(SessionStatus) { return std::array{"active", "archived", "completed"}; }

enum class SessionRelationshipKind { btw, review, deep_review, miniapp, subagent };
constexpr auto words(SessionRelationshipKind) {
  return std::array{"btw", "review", "deep_review", "miniapp", "subagent"};
}

// Where a child session comes from.
struct SessionRelationship {
  std::optional<SessionRelationshipKind> kind;
  std::optional<std::string> parent_session_id;
  std::optional<std::string> parent_request_id;
  std::optional<std::string> parent_dialog_turn_id;
  std::optional<std::uint64_t> parent_turn_index;
  std::optional<std::string> parent_tool_call_id;
  std::optional<std::string> subagent_type;
  std::optional<std::string> continuation_policy;  // "reusable" or "fresh_only"
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("kind", it.kind);
    f("parentSessionId", it.parent_session_id, alias("parent_session_id"));
    f("parentRequestId", it.parent_request_id, alias("parent_request_id"));
    f("parentDialogTurnId", it.parent_dialog_turn_id, alias("parent_dialog_turn_id"));
    f("parentTurnIndex", it.parent_turn_index, alias("parent_turn_index"));
    f("parentToolCallId", it.parent_tool_call_id, alias("parent_tool_call_id"));
    f("subagentType", it.subagent_type, alias("subagent_type"));
    f("continuationPolicy", it.continuation_policy, alias("continuation_policy"));
    f.others(it.others);
  }
};

// The latest turn in short.
struct SessionLastTurn {
  std::string turn_id;
  std::uint64_t turn_index = 0;
  TurnStatus status = TurnStatus::completed;
  std::optional<std::uint64_t> end_time;  // in milliseconds since 1970, as all times here
  std::optional<std::uint32_t> execution_generation;
  std::optional<bool> recovery_pending;
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("turnId", it.turn_id, alias("turn_id"));
    f("turnIndex", it.turn_index, alias("turn_index"));
    f("status", it.status);
    f("endTime", it.end_time, alias("end_time"));
    f("executionGeneration", it.execution_generation, alias("execution_generation"));
    f("recoveryPending", it.recovery_pending, alias("recovery_pending"));
    f.others(it.others);
  }
};

// The title of a session that has none yet.
inline constexpr std::string_view kNewSessionTitle = "New Session";
// That of one where the user has sent nothing but pictures.
inline constexpr std::string_view kImageTitle = "[Image]";

struct SessionMetadata {
  static constexpr bool object_only = true;

  std::string session_id;
  std::string session_name;
  std::string agent_type = "Standard";
  std::optional<std::string> last_user_dialog_agent_type;
  std::optional<std::string> last_submitted_agent_type;
  SessionKind session_kind = SessionKind::standard;
  std::string model_name;  // empty when none is known
  std::uint64_t created_at = 0;
  std::uint64_t last_active_at = 0;
  std::optional<std::uint64_t> last_finished_at;
  std::optional<SessionLastTurn> last_turn;
  std::uint64_t turn_count = 0;
  std::uint64_t message_count = 0;
  std::uint64_t tool_call_count = 0;
  SessionStatus status = SessionStatus::active;
  std::vector<std::string> tags;
  std::optional<Json> custom_metadata;  // see custom()
  std::optional<Json> current_context_usage;
  std::optional<SessionRelationship> relationship;
  std::optional<Json> todos;
  std::optional<Json> review_action_state;
  std::optional<std::string> workspace_id;
  std::optional<std::string> project_workspace_id;
  std::optional<std::string> workspace_path;
  std::optional<std::string> project_workspace_path;
  std::optional<std::string> remote_connection_id;
  std::optional<std::string> remote_ssh_host;
  std::optional<std::string> workspace_hostname;
  std::optional<std::string> unread_completion;
  std::optional<std::string> needs_user_attention;
  std::optional<std::string> created_by;
  std::optional<std::string>
      memory_mode;  // "enabled", which is the default, "disabled", "polluted"
  std::optional<std::string> terminal_session_id;
  std::optional<std::string> snapshot_session_id;
  std::optional<Json> execution_target;
  std::optional<Json> deep_review_run_manifest;
  std::optional<Json> review_target_evidence;
  std::optional<Json> deep_review_cache;
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required, alias("session_id"));
    f("sessionName", it.session_name, alias("session_name"));
    f("agentType", it.agent_type, alias("agent_type"));
    f("lastUserDialogAgentType", it.last_user_dialog_agent_type,
      alias("last_user_dialog_agent_type"));
    f("lastSubmittedAgentType", it.last_submitted_agent_type, alias("last_submitted_agent_type"));
    f("sessionKind", it.session_kind, alias("session_kind"));
    f("modelName", it.model_name, alias("model_name"));
    f("createdAt", it.created_at, alias("created_at"));
    f("lastActiveAt", it.last_active_at, alias("last_active_at"));
    f("lastFinishedAt", it.last_finished_at, alias("last_finished_at"));
    f("lastTurn", it.last_turn, alias("last_turn"));
    f("turnCount", it.turn_count, alias("turn_count"));
    f("messageCount", it.message_count, alias("message_count"));
    f("toolCallCount", it.tool_call_count, alias("tool_call_count"));
    f("status", it.status);
    f("tags", it.tags);
    f("customMetadata", it.custom_metadata, alias("custom_metadata"));
    f("currentContextUsage", it.current_context_usage, alias("current_context_usage"));
    f("relationship", it.relationship, alias("sessionRelationship"), alias("session_relationship"));
    f("todos", it.todos);
    f("reviewActionState", it.review_action_state, alias("review_action_state"));
    f("workspaceId", it.workspace_id, alias("workspace_id"));
    f("projectWorkspaceId", it.project_workspace_id, alias("project_workspace_id"));
    f("workspacePath", it.workspace_path, alias("workspace_path"));
    f("projectWorkspacePath", it.project_workspace_path, alias("project_workspace_path"));
    f("remoteConnectionId", it.remote_connection_id, alias("remote_connection_id"));
    f("remoteSshHost", it.remote_ssh_host, alias("remote_ssh_host"));
    f("workspaceHostname", it.workspace_hostname, alias("workspace_hostname"));
    f("unreadCompletion", it.unread_completion, alias("unread_completion"));
    f("needsUserAttention", it.needs_user_attention, alias("needs_user_attention"));
    f("createdBy", it.created_by, alias("created_by"));
    f("memoryMode", it.memory_mode, alias("memory_mode"));
    f("terminalSessionId", it.terminal_session_id, alias("terminal_session_id"));
    f("snapshotSessionId", it.snapshot_session_id, alias("sandboxSessionId"),
      alias("sandbox_session_id"));
    f("executionTarget", it.execution_target, alias("execution_target"));
    f("deepReviewRunManifest", it.deep_review_run_manifest, alias("deep_review_run_manifest"));
    f("reviewTargetEvidence", it.review_target_evidence, alias("review_target_evidence"));
    f("deepReviewCache", it.deep_review_cache, alias("deep_review_cache"));
    f.others(it.others);
  }

  // A member of the custom metadata; null when there is none.
  const Json& custom(std::string_view name) const;
  // Null takes it out.
  void set_custom(std::string_view name, Json value);
  // All of them, to be changed and put back.
  JsonObject custom_members() const;

  // Whether its mode only reads, and what it says of tools, as far as anybody has noted it.
  bool only_reads() const;
  const Json& mode_tools() const;
  void set_mode_limits(bool only_reads, const Json& tools);

  // The user may want to be asked before the conversation is cut short.
  bool allows_automatic_compaction() const;

  bool is_subagent() const;
  bool is_hidden_from_user_lists() const;
  // The user opened it and has done nothing with it yet.
  bool is_unpublished_draft() const;
  // Whether it belongs into the index.
  bool published_in_history() const {
    return !is_hidden_from_user_lists() && !is_unpublished_draft();
  }
  // Whether it belongs beside the others of its workspace.
  bool visible_in_navigation() const {
    return status != SessionStatus::archived && published_in_history();
  }
  // Nobody has given it a title, so one may be made from the first message.
  bool has_default_title() const;
  std::optional<std::string> parent_session_id() const;
  // The same in lists, where only some kinds stand below their parents.
  std::optional<std::string> catalog_parent_id() const;
  // The program that the session comes from: "marivex" for our own.
  std::string source() const;

  // Brings in line what older versions wrote: names of agents and models, titles.
  void normalize();
};

// The same of the wishes that a session is made with, which name it in several ways.
bool allows_automatic_compaction(const Json& config);

// One of many, which their readers share.
using SessionRecord = std::shared_ptr<const SessionMetadata>;

// Whether the agent of another program answers in a session, as far as its id and what is stored
// of it tell.
bool is_external_session(std::string_view id, const std::optional<SessionMetadata>& session);

// Which of the user's models hears what is said in the session, as its record names it. Nothing
// where the agent of another program has a service of its own; Corvale is none of these.
std::optional<std::string> own_model_of(const SessionMetadata& session);

}  // namespace brask
