/*
 * Decides whether a prompt about delegated work may still go to a session, and logs what became of
 * such prompts. The check goes from the id alone to the workspace record, and then to the metadata
 * of the session as found within that workspace. Each step that fails throws the same Failure, so
 * the caller learns that the target is gone, but not which condition ruled it out.
 */
#include "chat/live/delivery_target.h"

#include "base/json/json.h"
#include "base/log/log.h"
#include "sessions/place/work_place.h"
#include "sessions/records/session_id.h"
#include "sessions/store/session_store.h"

namespace brask {

namespace {

bool is_chief(const WorkspaceInfoDto& workspace) {
  return workspace.is_chief() && workspace.is_available && !workspace.has_remote_identity();
}

bool is_conversation_in(const SessionMetadata& session, const std::string& workspace_id) {
  return session.workspace_id == workspace_id && session.session_kind == SessionKind::standard &&
         session.status != SessionStatus::archived && !session.relationship &&
         !session.is_hidden_from_user_lists() && !session.parent_session_id();
}

// Several fields can point to another machine, and one that does is enough for a no. The custom
// value counts only when the session has no execution target of its own.
bool is_here(const SessionMetadata& session) {
  const Json target = session.execution_target.value_or(session.custom("executionTarget"));
  return !session.remote_connection_id && !is_remote_host(session.remote_ssh_host) &&
         !is_remote_host(session.workspace_hostname) && target["kind"] != "remote" &&
         !names_other_machine({{"projectWorkspaceId", session.project_workspace_id}}) &&
         !names_other_machine(target);
}

}  // namespace

void require_delivery_target(SessionStore& sessions, const std::string& session_id,
                             const std::string& workspace_id) {
  const Failure gone{std::string(kNoDeliveryTarget)};
  if (is_internal_session_id(session_id) || session_id.starts_with("brask-delegation-")) throw gone;
  const auto workspace = sessions.workspaces().find_workspace_any(workspace_id);
  if (!workspace || !is_chief(*workspace)) throw gone;
  // The lookup uses the id and root of the workspace just found, so its record decides the scope
  // and not what a caller has put together.
  const auto session = sessions.find_metadata(
      session_id, {.workspace_id = workspace->id, .workspace_path = workspace->root_path});
  if (!session || !is_conversation_in(*session, workspace->id) || !is_here(*session)) throw gone;
}

void log_delivery(const DeliveryLog& it) {
  log_line("chief_delivery " + write_json({{"chief_session_id", it.chief_session_id},
                                           {"delegation_id", it.delegation_id},
                                           {"delivery_status", it.status},
                                           {"mission_id", it.mission_id},
                                           {"skip_reason", it.reason},
                                           {"turn_id", it.turn_id}}));
}

}  // namespace brask
