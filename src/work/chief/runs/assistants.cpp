#include "work/chief/runs/assistants.h"

#include <algorithm>
#include <set>

#include "base/text/ascii.h"
#include "base/text/case_fold.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "work/chief/records/chief_failure.h"

namespace brask {

namespace {

// The id by which the Chief knows a workspace's assistant.
std::string assistant_key(const WorkspaceInfoDto& workspace) {
  return filled(workspace.assistant_id).value_or(workspace.id);
}

std::string needed(const std::string& assistant) {
  if (is_blank(assistant)) {
    throw ChiefFailure(ChiefFault::invalid, "Missing 'leadAssistantId' parameter");
  }
  return std::string(trim(assistant));
}

}  // namespace

std::string resolve_assistant(const WorkspaceStore& workspaces, const std::string& wanted,
                              bool or_chief) {
  const std::string id = needed(wanted);
  if (const auto found = workspaces.find_assistant_workspace(id)) return assistant_key(*found);
  if (!or_chief) {
    throw ChiefFailure(
        ChiefFault::invalid,
        fill_in("Unknown target assistant '{}': no matching assistant workspace found", id));
  }
  const bool is_chief = equal_ignoring_case(id, kChiefId) || equal_ignoring_case(id, "chief");
  return is_chief ? std::string(kChiefId) : id;
}

std::optional<std::string> resolve_project_path(const WorkspaceStore& workspaces,
                                                const std::optional<std::string>& path,
                                                const std::optional<std::string>& workspace_id) {
  const auto id = filled(workspace_id);
  const auto workspace = id ? workspaces.find_workspace_any(*id) : std::nullopt;
  // The root of a workspace on another machine only looks like a directory of ours.
  if (workspace && workspace->has_remote_identity()) {
    throw ChiefFailure(ChiefFault::invalid,
                       fill_in("Project '{}' is on another machine, where the Chief's assistants "
                               "can't work",
                               workspace->name));
  }
  if (const auto given = filled(path)) return given;
  return workspace && !is_blank(workspace->root_path) ? std::optional(workspace->root_path)
                                                      : std::nullopt;
}

void resolve_targets(const WorkspaceStore& workspaces, DispatchMissionRequest& request) {
  request.lead_assistant_id = resolve_assistant(workspaces, request.lead_assistant_id,
                                                request.caller_tier != AgentTier::chief);
  request.workspace_path =
      resolve_project_path(workspaces, request.workspace_path, request.project_workspace_id);
}

std::vector<KnownAssistant> known_assistants(const WorkspaceCatalog& catalog) {
  auto workspaces = catalog.assistants();
  // Of two workspaces with one assistant, the one that is in use speaks for him.
  std::ranges::stable_sort(workspaces, {}, [](const WorkspaceInfoDto* it) {
    return std::pair(filled(it->assistant_id).has_value(), it->status != "Active");
  });
  std::vector<KnownAssistant> found;
  std::set<std::string> seen;
  for (const WorkspaceInfoDto* const it : workspaces) {
    const std::string key = assistant_key(*it);
    if (it->is_chief() || is_blank(key) || !seen.insert(key).second) continue;
    const auto agent = it->external_agent();
    found.push_back({.id = key,
                     .display_name = std::string(trim(it->name)),
                     .engine = agent ? "acp:" + *agent : "Standard",
                     .model_id = it->harness_model_id,
                     .description = it->description,
                     .root = filled(it->root_path)});
  }
  return found;
}

AssistantSessionSummary summary_of(const SessionMetadata& session,
                                   const std::string& assistant_id) {
  AssistantSessionSummary summary{.session_id = session.session_id,
                                  .title = session.session_name,
                                  .assistant_id = assistant_id,
                                  .workspace_id = session.workspace_id.value_or(""),
                                  .agent_type = session.agent_type,
                                  .model_name = session.model_name,
                                  .status = std::string(to_word(session.status)),
                                  .turn_count = session.turn_count,
                                  .message_count = session.message_count,
                                  .last_active_at = session.last_active_at,
                                  .last_turn_status = {}};
  if (session.last_turn) summary.last_turn_status = to_word(session.last_turn->status);
  return summary;
}

Json list_assistant_sessions(SessionStore& sessions, const ListAssistantSessionsRequest& request) {
  constexpr std::uint64_t kUsual = 50, kMost = 200;
  const std::string assistant(trim(request.assistant_id));
  if (assistant.empty()) {
    throw ChiefFailure(ChiefFault::invalid, "assistantId must not be empty");
  }
  const auto workspace = sessions.workspaces().find_assistant_workspace(assistant);
  if (!workspace) {
    return {{"assistantId", assistant}, {"workspaceId", ""}, {"sessions", JsonArray()}};
  }
  const auto folded = [](const std::string& text) {
    std::string same_case;
    fold_case(text, same_case);
    return same_case;
  };
  const std::string query = folded(filled(request.query).value_or(""));
  const std::uint64_t limit = std::clamp<std::uint64_t>(request.limit.value_or(kUsual), 1, kMost);
  std::vector<AssistantSessionSummary> listed;
  for (const SessionMetadata& it : sessions.list_sessions(
           {.workspace_id = workspace->id, .workspace_path = workspace->root_path})) {
    if (listed.size() == limit) break;
    if (it.session_kind != SessionKind::standard ||
        (it.status == SessionStatus::archived && !request.include_archived) ||
        (folded(it.session_name).find(query) == std::string::npos &&
         folded(it.session_id).find(query) == std::string::npos)) {
      continue;
    }
    listed.push_back(summary_of(it, assistant));
    listed.back().workspace_id = workspace->id;
  }
  return {
      {"assistantId", assistant}, {"workspaceId", workspace->id}, {"sessions", to_json(listed)}};
}

}  // namespace brask
