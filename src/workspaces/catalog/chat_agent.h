// chat_agent_type: who answers in a new chat.
#pragma once

#include <optional>
#include <string>

#include "workspaces/catalog/workspace_store.h"

namespace brask {

// `wanted` is a mode of ours, or an agent of another program such as "acp:codex". Where the user
// has such an agent work for an assistant, that one answers unless another is named.
std::string chat_agent_type(const WorkspaceStore& workspaces,
                            const std::optional<std::string>& workspace_id,
                            const std::optional<std::string>& workspace_path,
                            const std::string& wanted);

}  // namespace brask
