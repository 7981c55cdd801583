// The workspaces of the personal assistants. Each is a directory that the daemon made, with
// the files that make up its persona.
#pragma once

#include <optional>
#include <string>

#include "base/rpc/event_bus.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

struct NewAssistant {
  std::optional<std::string> name;
  std::optional<std::string> description;
  std::optional<std::string> system_prompt;  // becomes its "SOUL.md"
};

// Makes the directory, and opens it. Without a name it gets the usual one in that language. Throws
// Failure.
WorkspaceInfoDto create_assistant_workspace(WorkspaceStore& store, const NewAssistant& wanted,
                                            std::string_view language = "en-US");

// Adds the assistants that have a directory but no record, unless the user has deleted them. Reads
// the identities of all, and names those that have none. Throws Failure.
void find_assistants(WorkspaceStore& store, std::string_view language = "en-US");

// The record of an assistant that lives in that directory; nothing for any other directory.
std::optional<WorkspaceInfoDto> assistant_in(const StorageRoots& roots,
                                             const std::filesystem::path& directory);

// Whether the user has deleted the assistant whose workspace has that id, or was at that path.
// Throws Failure.
bool was_deleted(const WorkspaceStore& store, const std::string& workspace);

// After somebody has written a file: if it is the identity of an assistant, the catalogue gets
// it, and the application hears what has changed. Throws Failure.
void sync_identity_for_file_path(WorkspaceStore& store, const std::filesystem::path& file,
                                 const EventBus& events);

}  // namespace brask
