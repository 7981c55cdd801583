/*
 * Reads, caches, changes and restores the workspace catalogue file, and answers look-ups from it.
 * Readers share a constant snapshot for as long as the file's stamp stays the same. Writers queue
 * within the process and then for the file's lock, edit their own copy, and publish it to the
 * cache once it is saved. A damaged file is replaced under that lock; one that merely can't be
 * read is left alone.
 */
#include "workspaces/catalog/workspace_store.h"

#include <algorithm>
#include <system_error>

#include "base/files/canonical_text.h"
#include "base/files/copy_file.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/save_with_backup.h"
#include "base/json/first_member.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "base/text/utf8.h"
#include "settings/moved_projects.h"
#include "settings/workspace_keys.h"
#include "workspaces/catalog/availability.h"

namespace brask {

namespace {

// There is a file, but no catalogue in it.
struct DamagedCatalog : Failure {
  using Failure::Failure;
};

// Nothing when there is no file. A link that leads nowhere is one that can't be read.
std::optional<std::string> read_catalog(const std::filesystem::path& path) {
  const auto fault = [&](const std::error_code& error) {
    return fill_in("Failed to read workspace catalog '{}': {}", path.string(), os_error(error));
  };
  // For the one case that leaves the block below without an exception: nothing was read, yet the
  // name exists, so it is a link without a target.
  std::error_code error(ENOENT, std::generic_category());
  try {
    auto text = read_file(path);
    if (text && is_utf8(*text)) return text;
    if (!text && !std::filesystem::exists(std::filesystem::symlink_status(path))) return text;
    // Wrong encoding counts as damage and may lead to a restore. Read errors become a plain
    // Failure, which load_or_restore() lets through, so a file that is only out of reach isn't
    // replaced.
    if (text) throw DamagedCatalog(fault(std::make_error_code(std::errc::illegal_byte_sequence)));
  } catch (const std::system_error& failure) {
    error = failure.code();
  }
  throw Failure(fault(error));
}

WorkspaceCatalog parse_catalog(const std::filesystem::path& path, const std::string& text) {
  try {
    return parse_record<WorkspaceCatalog>(text);
  } catch (const JsonError& error) {
    throw DamagedCatalog(
        fill_in("Failed to parse workspace catalog '{}': {}", path.string(), error.what()));
  }
}

// A backup would tell of deleted assistants, and bring them back.
void forget_in_backups(const std::filesystem::path& path, const std::vector<std::string>& deleted) {
  for (const auto& backup : backups_of(path.parent_path(), path.stem())) {
    attempt("workspaces", "", [&] {
      WorkspaceCatalog catalog = parse_catalog(backup, read_catalog(backup).value_or(""));
      for (const std::string& id : deleted) catalog.forget(id);
      catalog.deleted_assistants = deleted;
      replace_file(backup, write_json_pretty(to_json(catalog)) + "\n");
    });
  }
}

// The result points into `catalog` and lasts no longer than that.
const WorkspaceInfoDto* find_root(const WorkspaceCatalog& catalog, std::string_view path) {
  const std::string key = workspace_path_key(path);
  const auto found = std::ranges::find_if(catalog.workspaces, [&](const auto& entry) {
    return workspace_path_key(entry.second.root_path) == key;
  });
  return found == catalog.workspaces.end() ? nullptr : &found->second;
}

std::optional<WorkspaceInfoDto> answer(const WorkspaceInfoDto* record) {
  if (!record) return std::nullopt;
  DirectoryProbe is_directory;
  return with_availability(*record, is_directory);
}

}  // namespace

// The turn comes before the file's lock, and both before the body, as load_or_restore() needs the
// lock. Destruction runs the other way: the lock goes before the turn.
CatalogUpdate::CatalogUpdate(WorkspaceStore& store, FairMutex::Held turn)
    : store_(store), turn_(std::move(turn)), lock_(lock_json_file(store.path_)) {
  WorkspaceStore::Known now = store.load_or_restore();
  before_ = std::move(now.catalog);
  next_start_ = std::move(now.next_start);
  catalog = *before_;
}

void CatalogUpdate::commit() {
  if (catalog == *before_) return;
  std::vector<std::string> moved;
  for (const auto& [id, before] : before_->workspaces) {
    const auto* const now = catalog.find(id);
    // Only a local entry that is still there under its id, but with another root, has moved. From
    // /a/app to /b/app, left_places["/a/app"] becomes its id.
    if (!now || now->root_path == before.root_path || before.has_remote_identity()) continue;
    catalog.left_places[before.root_path] = id;
    moved.push_back(id);
  }
  catalog.repair();
  // Set after the comparison above, so that the time alone never causes a save.
  catalog.saved_at = current_iso8601_utc();
  const bool chooses = catalog.current_workspace_id != before_->current_workspace_id;
  // The file's choice stays unless this update has made another workspace current or the stored
  // one is gone. With A in the file and B current here, a mere rename saves A again; making C
  // current saves C.
  if (chooses || !next_start_ || !catalog.find(*next_start_)) {
    next_start_ = catalog.current_workspace_id;
  }
  WorkspaceCatalog saved = catalog;
  saved.current_workspace_id = next_start_;
  constexpr std::size_t kMostBackups = 5;
  save_with_backup(store_.path_.parent_path(), store_.path_.stem(),
                   write_json_pretty(to_json(saved)) + "\n", kMostBackups);
  const bool has_deleted = catalog.deleted_assistants != before_->deleted_assistants;
  // Reached only after a successful save: a throw above leaves the cache and the process's current
  // workspace as they were. The file's lock is still held, so the stamp belongs to what was just
  // written.
  before_ = std::make_shared<const WorkspaceCatalog>(catalog);
  *store_.current_.lock() = catalog.current_workspace_id;
  *store_.known_.lock() = {json_file_stamp(store_.path_), before_, next_start_};
  store_.revision_.update([](std::uint64_t& revision) { ++revision; });
  // The update still holds its turn and the file's lock, so a listener must not wait for another
  // update here.
  for (const std::string& id : moved) store_.tell_(id, "moved");
  // Comes after the save, which may itself have put the former content among the backups.
  if (has_deleted) forget_in_backups(store_.path_, catalog.deleted_assistants);
}

WorkspaceStore::WorkspaceStore(const StorageRoots& roots)
    : roots_(roots), path_(roots.user_data_dir / "workspace_data.json") {}

WorkspaceStore::Known WorkspaceStore::load() const {
  // Written after this look, the content is newer than the stamp: the next look reads again.
  const auto stamp = json_file_stamp(path_);
  const auto text = read_catalog(path_);
  WorkspaceCatalog catalog = text ? parse_catalog(path_, *text) : WorkspaceCatalog();
  // Taken before the process's own choice replaces it, so that a later commit() can write back
  // what the file had.
  const CurrentId next_start = catalog.current_workspace_id;
  {
    const auto current = current_.lock();
    // The outer optional tells whether there was a choice yet, the inner one which, and that may
    // be none. One lock spans the look and the store, so two first loads can't choose differently.
    if (*current) catalog.current_workspace_id = **current;
    catalog.repair();
    if (!*current) *current = catalog.current_workspace_id;
  }
  return {stamp, std::make_shared<const WorkspaceCatalog>(std::move(catalog)), next_start};
}

WorkspaceStore::Known WorkspaceStore::load_or_restore() const {
  try {
    return load();
  } catch (const DamagedCatalog& damaged) {
    for (const auto& backup : backups_of(path_.parent_path(), path_.stem())) {
      std::string text;
      try {
        text = read_catalog(backup).value_or("");
        // Parsed only as a test; the text itself is written back. DamagedCatalog is a Failure too,
        // so a bad backup is passed over for the next.
        parse_catalog(backup, text);
      } catch (const Failure& failure) {
        log_warning("workspaces", failure.what());
        continue;
      }
      // The file is never missing meanwhile: that would be a list without any workspace.
      const auto copy = backup.parent_path() / path_.filename();
      try {
        // The damaged content must be copied before anything overwrites it. If that fails, the
        // original error goes out and the file stays.
        std::filesystem::remove(copy);
        copy_file_like(path_, copy);
      } catch (const std::system_error&) {
        throw damaged;
      }
      set_aside(copy, damaged.what());
      write_json_text(path_, text);
      log_warning("workspaces", "The list of workspaces is again that of " + backup.string());
      tell_(std::nullopt, "restored_from_backup");
      return load();
    }
    // Chats and projects are still there, and a project is in the list again once it is opened.
    set_aside(path_, damaged.what());
    return load();
  }
}

WorkspaceStore::Catalog WorkspaceStore::catalog_snapshot() const {
  const auto stamp = json_file_stamp(path_);
  if (const auto known = known_.lock(); known->catalog && known->stamp == stamp) {
    return known->catalog;
  }
  Known now;
  try {
    now = load();
  } catch (const DamagedCatalog&) {
    const FileLock lock = lock_json_file(path_);
    // Reads once more under the lock: another process may have restored the file since, and then
    // nothing is replaced.
    now = load_or_restore();
  }
  Catalog catalog = now.catalog;
  *known_.lock() = std::move(now);
  return catalog;
}

CatalogUpdate WorkspaceStore::begin_catalog_update() { return {*this, writers_.lock()}; }

WorkspaceStore::Catalog WorkspaceStore::catalog_or_null() const {
  try {
    return catalog_snapshot();
  } catch (const Failure& failure) {
    log_warning("workspaces", failure.what());
    // An empty catalogue, not a null pointer, so the look-ups can use it unchecked.
    return std::make_shared<const WorkspaceCatalog>();
  }
}

std::optional<WorkspaceInfoDto> WorkspaceStore::get_active() const {
  const auto catalog = catalog_or_null();
  return answer(catalog->current());
}

std::optional<WorkspaceInfoDto> WorkspaceStore::find_workspace_any(const std::string& id) const {
  const auto catalog = catalog_or_null();
  return answer(catalog->find(std::string(trim(id))));
}

std::optional<WorkspaceInfoDto> WorkspaceStore::find_workspace_by_path(
    const std::string& path) const {
  if (is_blank(path)) return std::nullopt;
  const auto catalog = catalog_or_null();
  const WorkspaceInfoDto* record = find_root(*catalog, path);
  // Links are followed only when the text itself matches nothing. They are links of this machine,
  // so a remote workspace with the resolved path is no match.
  if (!record && path.starts_with('/')) {
    record = find_root(*catalog, canonical_text(path));
    if (record && record->has_remote_identity()) record = nullptr;
  }
  return answer(record);
}

std::vector<std::string> WorkspaceStore::former_roots(
    const std::filesystem::path& directory) const {
  const std::string root = canonical_text(directory);
  std::vector<std::string> former;
  const auto catalog = catalog_or_null();
  DirectoryProbe is_directory;
  for (const auto& [id, record] : catalog->workspaces) {
    // If /old/app is now a link to /new/app, asking for /new/app gives /old/app, provided
    // may_have_moved() agrees. The comparisons that need no disk stand first.
    if (!record.has_remote_identity() && record.root_path != root &&
        is_directory(record.root_path) && canonical_text(record.root_path) == root &&
        may_have_moved(roots_, record.root_path, root)) {
      former.push_back(record.root_path);
    }
  }
  return former;
}

std::optional<WorkspaceInfoDto> WorkspaceStore::find_assistant_workspace(
    const std::string& text) const {
  const std::string key(trim(text));
  if (key.empty()) return std::nullopt;
  const auto catalog = catalog_or_null();
  auto assistants = catalog->assistants();
  std::erase_if(assistants, [](const auto* record) { return record->has_remote_identity(); });
  const auto first = [&](auto fits) {
    const auto found = std::ranges::find_if(assistants, [&](const auto* it) { return fits(*it); });
    return found == assistants.end() ? nullptr : *found;
  };
  // The order decides between several matches: an exact id wins over an assistant id, that over a
  // name in any case, and the special "assistant-default" comes last.
  const auto* record = first([&](const auto& it) { return it.id == key; });
  if (!record) record = first([&](const auto& it) { return it.assistant_id == key; });
  if (!record) {
    record = first([&](const auto& it) { return equal_ignoring_case(trim(it.name), key); });
  }
  if (!record && key == "assistant-default") {
    record = first([](const auto& it) { return !it.assistant_id; });
  }
  return answer(record);
}

std::optional<WorkspaceInfoDto> WorkspaceStore::resolve_project_storage_info(
    const std::string& id) const {
  const auto catalog = catalog_or_null();
  const WorkspaceInfoDto* record = catalog->find(std::string(trim(id)));
  if (!record || equal_ignoring_case(record->workspace_kind, "remote")) return answer(record);
  const Json worktree = record->worktree.value_or(Json());
  // A missing flag gives no boolean, which also differs from false: only an explicit false marks a
  // linked tree.
  if (first_member(worktree, {"isMain", "is_main"}).boolean() != false) return answer(record);

  const auto main_id =
      trimmed_text(first_member(worktree, {"mainWorkspaceId", "main_workspace_id"}));
  const auto main_path = trimmed_text(first_member(worktree, {"mainRepoPath", "main_repo_path"}));
  if (const auto* main = main_id ? catalog->find(*main_id) : nullptr) return answer(main);
  if (!main_path) return answer(record);
  if (const auto* main = find_root(*catalog, *main_path)) return answer(main);
  // The main tree isn't in the catalogue, so its record is made from the linked one. With
  // mainRepoPath "/src/app" it gets that root, and the id named there or else one derived from the
  // path. Other fields, such as the name, stay those of the linked tree.
  WorkspaceInfoDto main = *record;
  main.root_path = *main_path;
  main.id = main_id.value_or(
      local_workspace_stable_storage_id(canonical_workspace_root_norm(*main_path)));
  return answer(&main);
}

}  // namespace brask
