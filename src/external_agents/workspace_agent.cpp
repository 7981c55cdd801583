/*
 * Lets external agents take over the creation of sessions. The wrapper around "create_session"
 * tries create() first and passes the call on when the agent isn't an external one. For an
 * external one create() settles the workspace and the directory to work in, has ExternalSessions
 * make the session, and answers with what was made. workspace_wishes() gives the profile and model
 * that a workspace sets for its agents.
 */
#include "external_agents/workspace_agent.h"

#include <filesystem>

#include "base/or_say.h"
#include "external_agents/sessions/custom_fields.h"
#include "sessions/records/execution_target.h"
#include "workspaces/catalog/chat_agent.h"
#include "workspaces/catalog/project.h"

namespace brask {

namespace {

// Where the session is to work, if not in the workspace itself.
std::optional<SessionExecutionTarget> execution_target(const Json& value) {
  if (value.is_null()) return std::nullopt;
  const auto target = or_say("Invalid executionTarget for ACP session",
                             [&] { return from_json<SessionExecutionTarget>(value); });
  // With an error code a path that can't be examined doesn't throw here, but counts as no
  // directory and gets the message below.
  std::error_code ignored;
  if (!std::filesystem::is_directory(target.root_path, ignored)) {
    throw Failure("Execution target directory does not exist: '" + target.root_path + "'");
  }
  return target;
}

std::optional<Json> create(const Call& call, ExternalSessions& sessions,
                           const WorkspaceStore& workspaces) {
  SessionScope scope = SessionScope::of(call);
  std::string agent = call.optional_deciding_text("agentType", "agent_type").value_or("");
  // A subagent keeps the type that the call gives. For other sessions the workspace has a say in
  // it.
  if (call.value("sessionKind", "session_kind").text() != "subagent") {
    agent = chat_agent_type(workspaces, scope.workspace_id, scope.workspace_path, agent);
  }
  const auto client = client_of(agent);
  // Comes before the check for a workspace, so that calls meant for the other handler don't fail
  // here for lack of one.
  if (!client) return std::nullopt;
  if (!scope.names_workspace()) throw Failure("workspace_id is required for ACP session commands");

  const auto target = execution_target(call.value("executionTarget"));
  if (target) {
    // The id has to be looked up while the path is still that of the workspace, since the target's
    // path replaces it below.
    if (!scope.workspace_id) {
      const auto workspace = named_workspace(workspaces, std::nullopt, scope.workspace_path);
      if (workspace) scope.workspace_id = workspace->id;
    }
    // The order matters: with workspace /a and target /b the project keeps /a and the session
    // works in /b. A project path or id that the call gives is left alone.
    if (!scope.project_workspace_path) scope.project_workspace_path = scope.workspace_path;
    if (!scope.project_workspace_id) scope.project_workspace_id = scope.workspace_id;
    scope.workspace_path = target->root_path;
  }
  const Call config(call.value("config"), call.events());  // is read like parameters
  const SessionMetadata created = sessions.create_with_agent(
      {.client_id = *client,
       .scope = scope,
       .id = call.optional_deciding_text("sessionId", "session_id"),
       .name = call.optional_deciding_text("sessionName", "session_name")
                   .value_or(std::string(kNewSessionTitle)),
       .overrides = {.model_id = config.optional_deciding_text("modelName", "model_name"),
                     .thought_level =
                         config.optional_deciding_text("reasoningPreset", "reasoning_preset")},
       .execution_target = target ? std::optional(to_json(*target)) : std::nullopt});

  // Built from the session as created, not from the call, so defaults such as the title are
  // included.
  JsonObject answer = {{"sessionId", created.session_id},
                       {"sessionName", created.session_name},
                       {"agentType", created.agent_type},
                       {"workspacePath", created.workspace_path},
                       {"workspaceId", created.workspace_id},
                       {"projectWorkspaceId", created.project_workspace_id},
                       {"projectWorkspacePath", created.project_workspace_path}};
  const Json& model = created.custom("acpDefaultModelId");
  // The member is left out when there is no default model, rather than sent as null.
  if (!model.is_null()) answer.set("modelId", model);
  if (created.execution_target) answer.set("executionTarget", *created.execution_target);
  return answer;
}

}  // namespace

AcpSessionLaunchOverrides workspace_wishes(const WorkspaceStore& workspaces,
                                           const SessionScope& scope) {
  const auto workspace = named_workspace(workspaces, scope.workspace_id, scope.workspace_path);
  // Without a workspace there are no wishes, which is no error.
  if (!workspace) return {};
  const AcpSessionLaunchOverrides wishes{.profile_dir = workspace->harness_profile_dir,
                                         .model_id = workspace->harness_model_id};
  return wishes.normalized();
}

void let_agents_take_new_sessions(Router& router, ExternalSessions& sessions,
                                  const WorkspaceStore& workspaces) {
  // The handler keeps references to the sessions and workspaces, so both must outlive its use by
  // the router. A failure in create() goes to the caller; the other handler is not tried then.
  router.wrap("create_session", [&](Call& call, const Handler& ours) {
    auto created = create(call, sessions, workspaces);
    return created ? *std::move(created) : ours(call);
  });
}

}  // namespace brask
