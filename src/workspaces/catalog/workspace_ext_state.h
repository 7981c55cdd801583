// What the application remembers about workspaces beside the catalogue: above all those on
// other machines.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/files/saved_document.h"
#include "base/json/record.h"
#include "settings/storage_roots.h"

namespace brask {

// The document "workspace_ext_state.json".
struct WorkspaceExtPersistedState {
  std::vector<std::string> opened_order;
  std::optional<std::string> primary_assistant_workspace_id;
  std::map<std::string, Json> remote_workspaces;
  std::vector<std::string> removed_recent_ids;
  JsonObject others;

  // A member that can't be read costs no other. Only the workspaces on other machines have to be
  // readable: without them their files would count as files of this one.
  struct Stored {
    Json opened_order;
    Json primary_assistant_workspace_id;
    std::map<std::string, Json> remote_workspaces;
    Json removed_recent_ids;
    JsonObject others;

    static void fields(auto& f, auto& it) { WorkspaceExtPersistedState::fields(f, it); }
  };
  using ReadAs = Stored;
  static WorkspaceExtPersistedState from(Stored stored);

  static void fields(auto& f, auto& it) {
    f("openedOrder", it.opened_order);
    f("primaryAssistantWorkspaceId", it.primary_assistant_workspace_id, null_when_absent);
    f("remoteWorkspaces", it.remote_workspaces);
    f("removedRecentIds", it.removed_recent_ids);
    f.others(it.others);
  }
};

using WorkspaceExtState = SavedDocument<WorkspaceExtPersistedState>;

inline std::filesystem::path workspace_ext_state_path(const StorageRoots& roots) {
  return roots.user_root / "workspace_ext_state.json";
}

}  // namespace brask
