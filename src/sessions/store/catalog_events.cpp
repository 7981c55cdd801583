/*
 * Turns changes in the session catalog into named events on the bus, each with a JSON payload. A
 * new session is told with its details, while a change or a deletion names the session by its id
 * and leaves the rest for listeners to look up.
 */
#include "sessions/store/catalog_events.h"

namespace brask {

void emit_session_created(const EventBus& events, const SessionMetadata& session) {
  // An unpublished session returns before a payload is built, so listeners don't learn its id from
  // here.
  if (!session.published_in_history()) return;
  events.emit("agentic://session-created",
              {{"sessionId", session.session_id},
               {"sessionName", session.session_name},
               {"agentType", session.agent_type},
               {"modelName", session.model_name},
               {"reasoningPreset", session.custom("reasoningPreset")},
               {"serviceTier", session.custom("serviceTier")},
               {"customMetadata", session.custom_metadata},
               {"workspacePath", session.workspace_path},
               {"projectWorkspacePath", session.project_workspace_path},
               {"executionTarget", session.execution_target},
               {"workspaceId", session.workspace_id},
               {"remoteConnectionId", session.remote_connection_id},
               {"remoteSshHost", session.remote_ssh_host}});
}

void emit_session_changed(const EventBus& events, const std::string& session_id) {
  // The null is sent and not left out.
  events.emit("agentic://session-history-changed",
              {{"sessionId", session_id}, {"settledTurnId", nullptr}});
}

void emit_session_deleted(const EventBus& events, const std::string& session_id) {
  events.emit("agentic://session-deleted", {{"sessionId", session_id}});
}

}  // namespace brask
