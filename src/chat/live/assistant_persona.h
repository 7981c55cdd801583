// assistant_persona: an assistant that works in its own workspace knows who it is.
#pragma once

#include <filesystem>

#include "agent/turn/extension_runtime.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

// What joins a session that works in that directory; nothing unless it is an assistant's.
ExtensionRuntime::Extensions assistant_persona(const WorkspaceStore& workspaces,
                                               const std::filesystem::path& directory);

}  // namespace brask
