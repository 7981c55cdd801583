// Where a session works.
#pragma once

#include <filesystem>
#include <optional>

#include "sessions/store/session_store.h"

namespace brask {

// The directory that the caller names, else that of the session itself, else the current
// workspace, else `scratch`. Throws Failure for a workspace on another machine: what is meant
// for that one must never run here.
std::filesystem::path execution_root(const WorkspaceStore& workspaces, const SessionScope& scope,
                                     const std::optional<SessionMetadata>& metadata,
                                     const std::filesystem::path& scratch);

// Throws the same Failure when the parameters of a command name another machine.
void refuse_other_machines(const Json& request);

}  // namespace brask
