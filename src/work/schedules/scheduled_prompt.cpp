/*
 * Turns a scheduled prompt into one that a conversation can take, together with the id of its
 * session. The target's workspace becomes the scope, with blank entries dropped. A session target
 * then only has to exist still, while a workspace target gets a new session. Nothing is created
 * before the target has been found complete.
 */
#include "work/schedules/scheduled_prompt.h"

#include "base/json/path_text.h"
#include "base/text/filled.h"
#include "sessions/records/background_delivery.h"
#include "workspaces/catalog/chat_agent.h"

namespace brask {

AddressedPrompt address(const ScheduledPrompt& prompt, SessionStore& sessions,
                        const EventBus& events) {
  const CronWorkspaceRef& workspace = prompt.target.workspace();
  AddressedPrompt addressed{
      .prompt = {.turn_id = prompt.run_id,
                 .input = {prompt.text},
                 .scope = {.workspace_id = filled(workspace.workspace_id),
                           .workspace_path = path_text(std::optional(workspace.workspace_path)),
                           .project_workspace_path = path_text(workspace.project_workspace_path),
                           .remote_connection_id = filled(workspace.remote_connection_id),
                           .remote_ssh_host = filled(workspace.remote_ssh_host)},
                 .terms = {.permission = DaemonPermissionMode::full_access},
                 .metadata = Json{{kScheduledRun, true}}}};
  const SessionScope& scope = addressed.prompt.scope;
  const auto* launch = prompt.target.as<WorkspaceTarget>();
  const auto* session = prompt.target.as<SessionTarget>();
  // A new session takes the id of the run, so whoever tries the same run again arrives at the same
  // session.
  addressed.session_id = launch ? prompt.run_id : std::string(trim(session->session_id));
  // For a new session a remote connection alone isn't enough: it needs the id or the path of a
  // workspace.
  if (addressed.session_id.empty() || (launch && !scope.workspace_id && !scope.workspace_path)) {
    throw Failure("Cron target is incomplete: missing sessionId or workspace");
  }
  if (!launch) {
    if (!sessions.find_metadata(addressed.session_id, scope)) {
      throw Failure("The session doesn't exist any more: " + addressed.session_id);
    }
    // Agent and model stay unset in the terms here; only a new session gets them from the launch
    // settings.
    return addressed;
  }
  const std::string agent = chat_agent_type(sessions.workspaces(), scope.workspace_id,
                                            scope.workspace_path, launch->launch.agent_type);
  // The turn and the new session get the same agent, as chat_agent_type() returned it.
  addressed.prompt.terms.agent_type = agent;
  addressed.prompt.terms.model = filled(launch->launch.model_id);
  sessions.create_session(scope,
                          {.session_id = addressed.session_id,
                           .session_name = filled(prompt.name).value_or("Scheduled Task"),
                           .agent_type = agent,
                           .model_name = addressed.prompt.terms.model.value_or("")},
                          events);
  return addressed;
}

}  // namespace brask
