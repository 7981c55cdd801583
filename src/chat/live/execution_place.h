// Where a session works.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "models/working_directory.h"
#include "sessions/store/session_store.h"

namespace brask {

class FileRouting;

struct ExecutionPlace {
  WorkingDirectory root;
  std::string connection;  // to the machine it's on, unless that is this one
  // Whether the session's record puts it there, as when the user moves a chat into a worktree.
  bool is_chosen = false;
};

// The directory that the caller names, else that of the session itself, else the current
// workspace, else `scratch`. Whatever anybody has written down of another machine decides where it
// is: what is meant for that one must never run here. Throws Failure when nobody knows how to reach
// it, or when it could be on several.
ExecutionPlace execution_place(const WorkspaceStore& workspaces, const FileRouting& files,
                               const SessionScope& scope,
                               const std::optional<SessionMetadata>& metadata,
                               const std::filesystem::path& scratch);

// What is meant for a machine that can't be reached fails with this.
[[noreturn]] void refuse_remote();
// The same where it's known how to reach it, so that it may answer later.
struct MachineUnreachable : Failure {
  explicit MachineUnreachable(std::string reason);
  std::string reason;
};

// Whether the parameters of a command name another machine.
bool names_other_machine(const Json& request);
// Throws the same Failure when they do.
void refuse_other_machines(const Json& request);
// Whether execution_place() takes the scope for one on another machine, whatever else is known.
bool leads_elsewhere(const SessionScope& scope);

}  // namespace brask
