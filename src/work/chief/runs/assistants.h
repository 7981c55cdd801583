// Which assistants there are, and who is meant when somebody gives work to one.
#pragma once

#include "sessions/records/session_metadata.h"
#include "sessions/store/session_store.h"
#include "work/chief/memory/chief_memory.h"
#include "work/chief/records/missions.h"
#include "work/chief/records/session_choice.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

// The id of the assistant whose id or name that is. Throws Failure when there is none; where the
// Chief himself may be meant, an unknown one stays as it is.
std::string resolve_assistant(const WorkspaceStore& workspaces, const std::string& wanted,
                              bool or_chief);
// The path, or that of the workspace. Throws Failure for a workspace on another machine.
std::optional<std::string> resolve_project_path(const WorkspaceStore& workspaces,
                                                const std::optional<std::string>& path,
                                                const std::optional<std::string>& workspace_id);
// Puts in who leads the mission, and where. Throws Failure.
void resolve_targets(const WorkspaceStore& workspaces, DispatchMissionRequest& request);

// All but the Chief, each once.
std::vector<KnownAssistant> known_assistants(const WorkspaceCatalog& catalog);

AssistantSessionSummary summary_of(const SessionMetadata& session, const std::string& assistant_id);
// Throws Failure.
Json list_assistant_sessions(SessionStore& sessions, const ListAssistantSessionsRequest& request);

}  // namespace brask
