/*
 * Finds the data directory that belongs to a workspace, makes what is missing in it, and leaves a
 * small JSON file there that tells whose it is. layout_of decides on the place and the owner,
 * differently for local and remote workspaces, and prepare_runtime_layout does the rest. It can be
 * called again at any time: what exists stays, and the file is written only when it or a directory
 * was missing.
 */
#include "workspaces/catalog/runtime_layout.h"

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <system_error>

#include "base/files/json_file.h"
#include "base/json/first_member.h"
#include "base/json/record_code.h"
#include "base/or_say.h"
#include "base/text/fill_in.h"
#include "base/text/in_quotes.h"
#include "base/text/or_os_error.h"
#include "base/text/utf8.h"
#include "settings/earlier_layouts.h"
#include "settings/moved_projects.h"
#include "settings/ssh_connection_id.h"
#include "settings/workspace_keys.h"

namespace brask {

namespace {

// The defaults are those of a local workspace, whose descriptor is its root path. A remote one
// sets its own kind.
struct RuntimeLayoutState {
  std::uint32_t layout_version = 1;
  std::string runtime_root;
  std::string target_kind = "local_workspace";
  std::string target_descriptor;

  static void fields(auto& f, auto& it) {
    f("layout_version", it.layout_version);
    f("runtime_root", it.runtime_root);
    f("target_kind", it.target_kind);
    f("target_descriptor", it.target_descriptor);
  }
};

// Where they are, and whose.
std::optional<RuntimeLayoutState> layout_of(const StorageRoots& roots,
                                            const WorkspaceInfoDto& workspace) {
  if (!workspace.has_remote_identity()) {
    return RuntimeLayoutState{
        .runtime_root = to_utf8(settle_project_data(roots, workspace.root_path).native()),
        .target_descriptor = workspace.root_path};
  }
  const Json metadata = workspace.metadata.value_or(Json());
  const auto ssh_host = trimmed_text(metadata["sshHost"]);
  // Without a host there is no telling whose data it would be, so prepare_runtime_layout makes
  // nothing and returns without a failure.
  if (!ssh_host) return std::nullopt;
  const auto connection = trimmed_text(metadata["connectionId"]);
  const std::string host = ssh_workspace_identity_host(*ssh_host, connection);
  const std::string path = normalize_remote_workspace_path(workspace.root_path);
  // For the identity host "box" and the path "/srv/app" the descriptor is "box:/srv/app".
  return RuntimeLayoutState{.runtime_root = to_utf8(settle_remote_data(roots, host, path).native()),
                            .target_kind = "remote_workspace_mirror",
                            .target_descriptor = host + ":" + path};
}

}  // namespace

template struct RecordCode<RuntimeLayoutState>;

void prepare_runtime_layout(const StorageRoots& roots, const WorkspaceInfoDto& workspace) {
  const auto layout = layout_of(roots, workspace);
  if (!layout) return;
  const std::filesystem::path root = layout->runtime_root;
  bool is_new = false;
  for (const char* name :
       {"", "sessions", "request-traces", "snapshots", "snapshots/by_hash", "snapshots/metadata",
        "snapshots/baselines", "snapshots/operations", "locks", "config"}) {
    // The empty name stands for the root itself; joining it would only add a slash at the end.
    const std::filesystem::path directory = *name ? root / name : root;
    std::error_code error;
    // An error counts as missing here, so that create_directories runs into it and the failure
    // names the directory.
    if (std::filesystem::exists(directory, error)) continue;
    or_os_error("Failed to create directory " + in_quotes(directory.string()),
                [&] { std::filesystem::create_directories(directory); });
    is_new = true;
  }
  if (!workspace.has_remote_identity()) note_directory(roots, workspace.root_path);
  const std::filesystem::path state = root / "config/runtime_layout_state.json";
  std::error_code error;
  // If only "locks" was missing, for example, the file is written anew, even though it exists.
  if (!is_new && std::filesystem::exists(state, error)) return;
  or_say(fill_in("Failed to write runtime layout state '{}'", state.string()),
         [&] { write_json_text(state, write_record_pretty(*layout)); });
}

}  // namespace brask
