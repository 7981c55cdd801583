#include "workspaces/catalog/assistants.h"

#include <algorithm>
#include <filesystem>
#include <set>

#include "base/crypto/random.h"
#include "base/files/replace_file.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/os_error.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "settings/assistant_workspaces.h"
#include "settings/workspace_keys.h"
#include "workspaces/catalog/assistant_identity.h"

namespace brask {

namespace {

using std::filesystem::path;

std::string display_path(const path& directory) {
  std::error_code error;
  const path resolved = std::filesystem::canonical(directory, error);
  return to_utf8((error ? directory : resolved).native());
}

WorkspaceInfoDto new_record(const path& directory, std::string name,
                            std::optional<std::string> assistant_id, const char* status) {
  const std::string now = current_iso8601_utc();
  return {.id = local_workspace_stable_storage_id(canonical_workspace_root_norm(directory)),
          .name = std::move(name),
          .root_path = display_path(directory),
          .workspace_kind = "assistant",
          .assistant_id = std::move(assistant_id),
          .status = status,
          .opened_at = now,
          .last_accessed = now,
          .tags = {"assistant"},
          .metadata = JsonObject()};
}

// One that can't be read counts as none.
IdentityFile read_identity(const WorkspaceInfoDto& record) {
  try {
    return load_identity_from_workspace_root_sync(record.root_path);
  } catch (const Failure& failure) {
    log_warning("workspaces", fill_in("Ignoring unreadable IDENTITY.md: workspace_id={} error={}",
                                      record.id, failure.what()));
    return {};
  }
}

std::vector<WorkspaceInfoDto> discover_assistant_workspaces(const path& base) {
  constexpr std::string_view kPrefix = "workspace-";
  std::vector<WorkspaceInfoDto> found;
  std::error_code error;
  std::filesystem::directory_iterator entry(base, error);
  for (; !error && entry != std::filesystem::directory_iterator(); entry.increment(error)) {
    const std::string name = entry->path().filename();
    const bool is_first = name == "workspace";
    const bool is_other = name.starts_with(kPrefix) && !is_blank(name.substr(kPrefix.size()));
    std::error_code ignored;
    if (!is_utf8(name) || !(is_first || is_other) || !entry->is_directory(ignored)) continue;
    const std::string id = is_other ? name.substr(kPrefix.size()) : "";
    found.push_back(is_first ? new_record(entry->path(), "Assistant", {}, "Inactive")
                             : new_record(entry->path(), "Assistant " + id, id, "Inactive"));
  }
  if (error && error != std::errc::no_such_file_or_directory) {
    throw Failure(
        fill_in("Failed to list assistant workspaces '{}': {}", base.string(), os_error(error)));
  }
  return found;
}

}  // namespace

WorkspaceInfoDto create_assistant_workspace(WorkspaceStore& store, const NewAssistant& wanted) {
  const std::string id = new_hex_id().substr(0, 8);
  const path directory = resolve_assistant_workspace_dir(store.roots(), id);
  std::error_code error;
  std::filesystem::create_directories(directory, error);
  if (error) {
    throw Failure(fill_in("Failed to create assistant workspace directory '{}': {}",
                          directory.string(), os_error(error)));
  }
  if (const auto soul = filled(wanted.system_prompt)) create_file(directory / "SOUL.md", *soul);

  WorkspaceInfoDto record =
      new_record(directory, filled(wanted.name).value_or("Assistant"), id, "Active");
  record.description = filled(wanted.description);
  CatalogUpdate update = store.begin_catalog_update();
  update.catalog.workspaces[record.id] = record;
  update.catalog.add_opened(record.id);
  update.catalog.record_recent(record.id);
  if (!update.catalog.current_workspace_id) update.catalog.current_workspace_id = record.id;
  update.commit();
  return record;
}

void find_assistants(WorkspaceStore& store) {
  const auto discovered =
      discover_assistant_workspaces(assistant_workspace_base_dir(store.roots()));

  CatalogUpdate update = store.begin_catalog_update();
  auto& workspaces = update.catalog.workspaces;
  std::set<std::string> roots;
  for (const auto& [id, record] : workspaces) {
    if (!record.has_remote_identity()) roots.insert(workspace_path_key(record.root_path));
  }
  for (const WorkspaceInfoDto& record : discovered) {
    if (workspaces.contains(record.id)) continue;
    if (roots.insert(workspace_path_key(record.root_path)).second) workspaces[record.id] = record;
  }
  for (auto& [id, record] : workspaces) {
    if (!record.is_assistant() || record.has_remote_identity()) continue;
    apply_disk_identity_to_workspace(record, read_identity(record));
  }
  update.commit();
}

void sync_identity_for_file_path(WorkspaceStore& store, const path& file, const EventBus& events) {
  if (!is_identity_markdown_path(file)) return;
  const std::string keys[] = {workspace_path_key(display_path(file.parent_path())),
                              workspace_path_key(to_utf8(file.parent_path().native()))};
  CatalogUpdate update = store.begin_catalog_update();
  for (auto& [id, record] : update.catalog.workspaces) {
    const std::string root = workspace_path_key(record.root_path);
    if (!record.is_assistant() || record.has_remote_identity()) continue;
    if (std::ranges::find(keys, root) == std::end(keys)) continue;
    const auto changed = apply_disk_identity_to_workspace(record, read_identity(record));
    if (changed.empty()) return;
    const WorkspaceInfoDto synced = record;
    update.commit();
    return emit_workspace_identity_changed(events, synced, changed);
  }
}

}  // namespace brask
