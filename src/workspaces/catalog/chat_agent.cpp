/*
 * Chooses the agent type of a new chat: an agent that is named wins, then the one set for the
 * workspace, then the mode that was asked for.
 */
#include "workspaces/catalog/chat_agent.h"

#include "base/text/trim.h"
#include "workspaces/catalog/project.h"

namespace brask {

std::string chat_agent_type(const WorkspaceStore& workspaces,
                            const std::optional<std::string>& workspace_id,
                            const std::optional<std::string>& workspace_path,
                            const std::string& wanted) {
  constexpr std::string_view kAgent = "acp:";
  const std::string_view type = trim(wanted);
  const bool names_agent = type.starts_with(kAgent);
  if (names_agent && type != kAgent) {
    // " acp: codex " becomes "acp:codex".
    return std::string(kAgent).append(trim(type.substr(kAgent.size())));
  }
  const auto workspace = named_workspace(workspaces, workspace_id, workspace_path);
  if (const auto agent = workspace ? workspace->external_agent() : std::nullopt) {
    return std::string(kAgent) + *agent;
  }
  // A bare "acp:" that the workspace can't complete falls back to the standard mode. Anything else
  // is passed on as it came.
  return names_agent ? "Standard" : wanted;
}

}  // namespace brask
