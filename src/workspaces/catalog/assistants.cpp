/*
 * Makes, finds and updates the catalogue records of assistants from their directories on disk. A
 * record's id is derived from its directory, so finding the same directory again leads to the same
 * record. Changes go through a `CatalogUpdate`, and take effect with its `commit`. Names are
 * settled by `name_assistant` within that update, because the numbers it gives out are shared by
 * the whole catalogue.
 */
#include "workspaces/catalog/assistants.h"

#include <algorithm>
#include <filesystem>
#include <set>

#include "base/crypto/random.h"
#include "base/files/replace_file.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/or_os_error.h"
#include "base/text/os_error.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "settings/assistant_workspaces.h"
#include "settings/workspace_keys.h"
#include "workspaces/catalog/assistant_identity.h"
#include "workspaces/catalog/assistant_names.h"

namespace brask {

namespace {

using std::filesystem::path;

// The path with links resolved, or as given when it can't be resolved.
std::string display_path(const path& directory) {
  std::error_code error;
  const path resolved = std::filesystem::canonical(directory, error);
  return to_utf8((error ? directory : resolved).native());
}

// The empty metadata object is needed: `name_assistant` and `note_chosen_name` write into it
// without asking whether it is there.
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

// An identity file that can't be read counts as none.
DiskIdentity read_identity(const WorkspaceInfoDto& record) {
  // One bad file must not keep `find_assistants` from handling the other assistants.
  try {
    return load_identity_from_workspace_root_sync(record.root_path);
  } catch (const Failure& failure) {
    log_warning("workspaces", fill_in("Ignoring unreadable IDENTITY.md: workspace_id={} error={}",
                                      record.id, failure.what()));
    return {};
  }
}

std::vector<WorkspaceInfoDto> discover_assistant_workspaces(const StorageRoots& roots) {
  const path base = assistant_workspace_base_dir(roots);
  std::vector<WorkspaceInfoDto> found;
  std::error_code error;
  std::filesystem::directory_iterator entry(base, error);
  for (; !error && entry != std::filesystem::directory_iterator(); entry.increment(error)) {
    // Kept apart from `error`, so that one entry that can't be looked at is skipped and doesn't
    // end the loop.
    std::error_code ignored;
    if (!entry->is_directory(ignored)) continue;
    if (auto record = assistant_in(roots, entry->path())) found.push_back(*std::move(record));
  }
  // No base directory just means that there are no assistants yet.
  if (error && error != std::errc::no_such_file_or_directory) {
    throw Failure(
        fill_in("Failed to list assistant workspaces '{}': {}", base.string(), os_error(error)));
  }
  // Directories are listed in no particular order. Sorting makes the numbers that
  // `find_assistants` gives out repeatable.
  std::ranges::sort(found, {}, &WorkspaceInfoDto::root_path);
  return found;
}

}  // namespace

std::optional<WorkspaceInfoDto> assistant_in(const StorageRoots& roots, const path& directory) {
  constexpr std::string_view kPrefix = "workspace-";
  const std::string name = directory.filename();
  const bool is_first = name == "workspace";
  // "workspace-ab12" is the assistant "ab12". "workspace" alone is one without an id, and
  // "workspace-" with nothing behind it is none.
  const bool is_other = name.starts_with(kPrefix) && !is_blank(name.substr(kPrefix.size()));
  std::error_code error;
  if (!is_utf8(name) || !(is_first || is_other) ||
      !std::filesystem::equivalent(directory.parent_path(), assistant_workspace_base_dir(roots),
                                   error)) {
    return std::nullopt;
  }
  return new_record(directory, "Assistant",
                    is_other ? std::optional(name.substr(kPrefix.size())) : std::nullopt,
                    "Inactive");
}

bool was_deleted(const WorkspaceStore& store, const std::string& workspace) {
  const auto catalog = store.catalog_snapshot();
  // A path is turned into the id that `new_record` would give it.
  const std::string id =
      workspace.starts_with('/')
          ? local_workspace_stable_storage_id(canonical_workspace_root_norm(workspace))
          : workspace;
  // A record in the catalogue outweighs an older note of deletion.
  return !catalog->find(id) && std::ranges::count(catalog->deleted_assistants, id) > 0;
}

WorkspaceInfoDto create_assistant_workspace(WorkspaceStore& store, const NewAssistant& wanted,
                                            std::string_view language) {
  // The id goes into the directory's name; the files are made before the catalogue is taken for
  // the update.
  const std::string id = new_hex_id().substr(0, 8);
  const path directory = resolve_assistant_workspace_dir(store.roots(), id);
  or_os_error(fill_in("Failed to create assistant workspace directory '{}'", directory.string()),
              [&] { std::filesystem::create_directories(directory); });
  if (const auto soul = filled(wanted.system_prompt)) create_file(directory / "SOUL.md", *soul);

  WorkspaceInfoDto record =
      new_record(directory, filled(wanted.name).value_or("Assistant"), id, "Active");
  record.description = filled(wanted.description);
  // Has to come before `name_assistant`. Without the note, a chosen name such as "Assistant" would
  // pass for an old default and could get a number.
  if (filled(wanted.name)) note_chosen_name(record);
  CatalogUpdate update = store.begin_catalog_update();
  name_assistant(update.catalog, record, language);
  // Stored after naming, so that the catalogue's copy and the returned one have the same name and
  // number.
  update.catalog.workspaces[record.id] = record;
  update.catalog.add_opened(record.id);
  update.catalog.record_recent(record.id);
  // A new assistant is opened, but doesn't push aside the workspace that is current.
  if (!update.catalog.current_workspace_id) update.catalog.current_workspace_id = record.id;
  update.commit();
  return record;
}

void find_assistants(WorkspaceStore& store, std::string_view language) {
  const auto discovered = discover_assistant_workspaces(store.roots());

  CatalogUpdate update = store.begin_catalog_update();
  auto& workspaces = update.catalog.workspaces;
  // Keys of the local directories that have a record, under whatever id. Remote ones are left out,
  // since an equal path there is another directory.
  std::set<std::string> roots;
  for (const auto& [id, record] : workspaces) {
    if (!record.has_remote_identity()) roots.insert(workspace_path_key(record.root_path));
  }
  for (const WorkspaceInfoDto& record : discovered) {
    const auto& deleted = update.catalog.deleted_assistants;
    if (workspaces.contains(record.id) || std::ranges::count(deleted, record.id) > 0) continue;
    // `insert` tells whether the directory is new and notes it in one step, so two spellings of it
    // don't give two records.
    if (!roots.insert(workspace_path_key(record.root_path)).second) continue;
    workspaces[record.id] = record;
    // Names the stored record and not the loop's copy, so that the next one sees this number when
    // it looks for the highest.
    name_assistant(update.catalog, workspaces[record.id], language);  // numbers in their order
  }
  // This pass covers the newly added ones too. A name from an identity file replaces the default
  // just given, and default names are made again in `language`, with the same numbers.
  for (auto& [id, record] : workspaces) {
    if (!record.is_assistant() || record.has_remote_identity()) continue;
    apply_disk_identity_to_workspace(record, read_identity(record));
    name_assistant(update.catalog, record, language);
  }
  update.commit();
}

void sync_identity_for_file_path(WorkspaceStore& store, const path& file, const EventBus& events) {
  if (!is_identity_markdown_path(file)) return;
  // The record may hold the resolved path or the one that the writer used, so either key counts.
  const std::string keys[] = {workspace_path_key(display_path(file.parent_path())),
                              workspace_path_key(to_utf8(file.parent_path().native()))};
  CatalogUpdate update = store.begin_catalog_update();
  for (auto& [id, record] : update.catalog.workspaces) {
    const std::string root = workspace_path_key(record.root_path);
    if (!record.is_assistant() || record.has_remote_identity()) continue;
    if (std::ranges::find(keys, root) == std::end(keys)) continue;
    const auto changed = apply_disk_identity_to_workspace(record, read_identity(record));
    // Nothing is committed when the file says what the record has already.
    if (changed.empty()) return;
    // The copy is taken before the commit, and the event goes out after it, so that a listener who
    // asks the store finds the new identity.
    const WorkspaceInfoDto synced = record;
    update.commit();
    return emit_workspace_identity_changed(events, synced, changed);
  }
}

}  // namespace brask
