// WorkPlace: the one answer to "whose project is this?", for whatever a request or a session names.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "models/working_directory.h"
#include "sessions/store/session_store.h"
#include "workspaces/catalog/project.h"

namespace brask {

class FileRouting;

struct WorkPlace {
  WorkingDirectory root;   // where work happens: in the project, or in a working tree of it
  std::string connection;  // to the machine it's on, unless that is this one
  // Whether the session's record puts it there, as when the user moves a chat into a worktree.
  bool is_chosen = false;
  Project project = {};
  std::optional<WorkspaceInfoDto> assistant = {};  // whose home was named
};

// The workspace whose id the caller names counts, else that of the session's record, else the
// directory that either names, and what project that belongs to: see project_of(). The current
// workspace stands in only where nobody names anything, and `scratch` where there is none.
//
// Whatever anybody has written down of another machine decides where it is: what is meant for that
// one must never run here. Throws Failure when nobody knows how to reach it, or when it could be on
// several; and for a workspace that nobody knows, unless a directory that exists is named with it.
WorkPlace work_place(const WorkspaceStore& workspaces, const FileRouting& files,
                     const SessionScope& scope, const std::optional<SessionMetadata>& metadata,
                     const std::filesystem::path& scratch);

// Where the record of a session puts it on this machine. Nothing when that says nothing.
std::optional<std::filesystem::path> session_root(const WorkspaceStore& workspaces,
                                                  const SessionMetadata& session);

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
// Whether work_place() takes the scope for one on another machine, whatever else is known.
bool leads_elsewhere(const SessionScope& scope);

}  // namespace brask
