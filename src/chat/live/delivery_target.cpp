#include "chat/live/delivery_target.h"

#include <algorithm>

#include "base/text/ascii.h"
#include "chat/live/execution_place.h"
#include "sessions/records/session_id.h"
#include "sessions/store/session_store.h"

namespace brask {

namespace {

constexpr std::string_view kChief = "brask-chief";

bool is_chief(const WorkspaceInfoDto& workspace) {
  const auto names_it = [](std::string_view text) { return equal_ignoring_case(text, kChief); };
  return workspace.is_assistant() && workspace.is_available && !workspace.has_remote_identity() &&
         (std::ranges::any_of(workspace.tags, names_it) ||
          names_it(workspace.assistant_id.value_or("")));
}

bool is_conversation_in(const SessionMetadata& session, const std::string& workspace_id) {
  return session.workspace_id == workspace_id && session.session_kind == SessionKind::standard &&
         session.status != SessionStatus::archived && !session.relationship &&
         !session.is_hidden_from_user_lists() && !session.parent_session_id();
}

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
  const auto session = sessions.find_metadata(
      session_id, {.workspace_id = workspace->id, .workspace_path = workspace->root_path});
  if (!session || !is_conversation_in(*session, workspace->id) || !is_here(*session)) throw gone;
}

}  // namespace brask
