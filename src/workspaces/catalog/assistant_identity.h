// The identity that the user gives an assistant in "IDENTITY.md" of its workspace: a name, a
// creature, a vibe, an avatar and an emoji. The catalogue keeps a copy.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/rpc/event_bus.h"
#include "workspaces/catalog/workspace_record.h"

namespace brask {

// What the identity file of an assistant says; null when that is nothing. Missing without a file.
using DiskIdentity = std::optional<Json>;

// Throws Failure when the file is there, but can't be read or has no front matter.
DiskIdentity load_identity_from_workspace_root_sync(const std::filesystem::path& root);

// Whether a file of that path would be an identity file, going by its name.
bool is_identity_markdown_path(const std::filesystem::path& path);

// Takes the identity over, and gives the names of the members that have changed. Only for
// assistants. An identity whose file is gone stays, and so does a name that the user chose in
// the application, until the file gets another one.
std::vector<std::string> apply_disk_identity_to_workspace(WorkspaceInfoDto& record,
                                                          const DiskIdentity& file);

// Notes which name the file has while the user chooses one for an assistant in the application.
void note_name_in_identity_file(WorkspaceInfoDto& record);

// Tells the application what has changed in a workspace: members of its identity or of its
// record, or "activeWorkspace" when it is the current one now.
void emit_workspace_identity_changed(const EventBus& events, const WorkspaceInfoDto& record,
                                     const std::vector<std::string>& changed_fields);

}  // namespace brask
