/*
 * Opens, closes, activates and edits workspaces in the catalogue. Opening a path first resolves it
 * and asks git about it, and only then begins the catalogue update, in which the record is found
 * or made, named, linked to its main working tree and made current. Each change is made on the
 * update's own catalogue and counts from `commit` on; a Failure thrown before leaves it
 * uncommitted. Results are copied out before the commit, and records are found by path, by id or
 * by a former path, so that a moved project keeps its data.
 */
#include "workspaces/catalog/opened_workspaces.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/async/task.h"
#include "base/files/alike_name.h"
#include "base/files/canonical_text.h"
#include "base/files/is_within.h"
#include "base/git/run_git.h"
#include "base/git/worktree_list.h"
#include "base/json/first_member.h"
#include "base/json/json.h"
#include "base/json/only_filled.h"
#include "base/json/text_of.h"
#include "base/json/texts_in.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "settings/moved_projects.h"
#include "settings/workspace_directories.h"
#include "settings/workspace_keys.h"
#include "workspaces/catalog/assistant_identity.h"
#include "workspaces/catalog/assistant_names.h"
#include "workspaces/catalog/assistants.h"
#include "workspaces/catalog/availability.h"
#include "workspaces/catalog/project.h"

namespace brask {

namespace {

using std::filesystem::path;

// What git says of a working tree: {"path", "branch", "mainRepoPath", "isMain"}, without a branch
// when none is checked out. Null for a directory that is no whole working tree, or when git can't
// tell. `root` has no links in it.
Json look_at_worktree(const path& root) {
  std::error_code error;
  // A linked tree has a file of that name and a main one has a directory, so only existence is
  // asked for. A folder further down in a repository has neither.
  if (!std::filesystem::exists(root / ".git", error)) return {};
  try {
    // The limit keeps a git that hangs from holding up the opening for longer than five seconds.
    const Output output =
        run_git(root, kListWorktrees, {.shell_path = false, .time = std::chrono::seconds(5)});
    if (!output.status.success()) return {};
    const auto all = read_worktree_list(root, output.text);
    // Git remembers where they were made, from where links may lead by now.
    const auto own = std::ranges::find_if(all, [&](const GitWorktreeInfo& it) {
      // The plain comparison comes first and spares the disk; only other entries have their links
      // resolved.
      return it.path == root || canonical_text(it.path) == root;
    });
    if (own == all.end()) return {};
    // Nor does it know each first tree. Of a bare repository there is none.
    const path known = main_directory(root);
    // Git's first entry is used when `main_directory` gives just `root` itself, or when that entry
    // has no head. Otherwise the answer of `main_directory` takes its place.
    const bool is_told = known == root || all.front().head.empty();
    return only_filled(
        {{"path", root.native()},
         {"branch", own->branch},
         {"mainRepoPath", is_told ? canonical_text(all.front().path) : known.native()},
         {"isMain", own->is_main}});
  } catch (const std::exception& failure) {
    // A tree that can't be looked at is treated as none, so the workspace can still be opened.
    log_warning("workspaces",
                "Can't look at the working tree " + root.string() + ": " + failure.what());
    return {};
  }
}

// What kind of project it is, by the first of these files in its root.
std::string detect_workspace_type(const path& root) {
  constexpr std::pair<const char*, const char*> kMarkers[] = {
      {"Cargo.toml", "RustProject"},       {"package.json", "NodeProject"},
      {"pyproject.toml", "PythonProject"}, {"requirements.txt", "PythonProject"},
      {"setup.py", "PythonProject"},       {"pom.xml", "JavaProject"},
      {"build.gradle", "JavaProject"},     {"build.gradle.kts", "JavaProject"},
      {"CMakeLists.txt", "CppProject"},
  };
  // The order decides: a root with both "Cargo.toml" and "package.json" is a RustProject.
  for (const auto& [file, type] : kMarkers) {
    std::error_code ignored;
    if (std::filesystem::is_regular_file(root / file, ignored)) return type;
  }
  return "Other";
}

Failure not_found(const std::string& id) {
  return Failure(fill_in("Workspace not found: '{}'", id));
}

// The folder of a Spark is none of the user's projects, and stays out of the recent ones.
void make_current(const StorageRoots& roots, WorkspaceCatalog& catalog, const std::string& id) {
  catalog.make_current(id);
  std::error_code error;
  // The folder may not exist yet, which the weak form allows. Links are resolved because the roots
  // of opened records have none either.
  const path sparks = std::filesystem::weakly_canonical(sparks_dir(roots), error);
  const WorkspaceInfoDto& record = *catalog.find(id);
  if (!record.has_remote_identity() && is_within(record.root_path, sparks)) {
    // Comes after `make_current`, so that no entry made there is left behind.
    std::erase(catalog.recent_workspaces, id);
  }
}

// The id has to be in the catalogue already. The result refers into the catalogue of the update,
// so callers copy it before they commit.
WorkspaceInfoDto& open(const StorageRoots& roots, WorkspaceCatalog& catalog,
                       const std::string& id) {
  WorkspaceInfoDto& record = *catalog.find(id);
  record.last_accessed = current_iso8601_utc();
  record.is_available = true;
  record.status = "Active";
  catalog.add_opened(id);
  make_current(roots, catalog, id);
  return record;
}

// A directory of this machine, and where workspaces were that links lead here from.
struct Place {
  std::string root;
  std::vector<std::string> former;
};

// Looks at the disk, so callers that can do so call it before they begin the update.
Place place_of(const WorkspaceStore& store, const path& directory) {
  return {canonical_text(directory), store.former_roots(directory)};
}

// The record of a directory; a new one when the catalogue has none. A project that has moved keeps
// the one that it had.
WorkspaceInfoDto& record_of(WorkspaceCatalog& catalog, const Place& place) {
  // The path comes first: a record with this very root is the right one, whatever its id.
  for (auto& [id, record] : catalog.workspaces) {
    if (!record.has_remote_identity() &&
        workspace_path_key(record.root_path) == workspace_path_key(place.root)) {
      return record;
    }
  }
  std::string id = local_workspace_stable_storage_id(canonical_workspace_root_norm(place.root));
  std::error_code error;
  // The id made from the path may be taken by a record with another root. If that root is still a
  // different directory, the id is hashed again until one is free. If it is gone or leads here,
  // its record is the project that moved. With id X held by a living "/b", the directory "/a" gets
  // the id made from X.
  while (auto* record = catalog.find(id)) {
    const bool is_elsewhere = std::filesystem::is_directory(record->root_path, error) &&
                              canonical_text(record->root_path) != place.root;
    if (!is_elsewhere) return *record;
    id = local_workspace_stable_storage_id(id);
  }
  // No record has this path or a fitting id, so one whose old root is known to link here is taken
  // over.
  for (auto& [known_id, record] : catalog.workspaces) {
    const auto& former = place.former;
    if (!record.has_remote_identity() &&
        std::ranges::find(former, record.root_path) != former.end()) {
      return record;
    }
  }
  // The name stays blank here; callers recognize a new record by that and fill it in.
  WorkspaceInfoDto& record = catalog.workspaces[id];
  record.id = id;
  record.root_path = place.root;
  record.workspace_type = detect_workspace_type(place.root);
  record.opened_at = current_iso8601_utc();
  record.metadata = JsonObject();
  return record;
}

WorkspaceInfoDto& named_record_of(const StorageRoots& roots, WorkspaceCatalog& catalog,
                                  const Place& place) {
  WorkspaceInfoDto& record = record_of(catalog, place);
  // Data kept under the old roots is brought over first. It has to happen before `root_path` is
  // overwritten below, because that is the last note of the old place.
  for (const std::string& former : place.former) follow_project(roots, former, place.root);
  follow_project(roots, record.root_path, place.root);
  const std::string name = path(place.root).filename();
  record.root_path = place.root;
  // Only a blank name is filled in, so a chosen one survives a move. The root "/" has no last part
  // and is named by its whole path.
  if (is_blank(record.name)) record.name = name.empty() ? place.root : name;
  return record;
}

// The main working tree gets a record, and is neither opened nor among the recent ones by that.
void note_worktree(const StorageRoots& roots, WorkspaceCatalog& catalog, const std::string& id,
                   Json facts, const std::optional<Place>& main) {
  // Whose data it shares.
  if (main) facts.set("mainWorkspaceId", named_record_of(roots, catalog, *main).id);
  // Looked up only now, after the main tree may have got a record of its own. Null facts clear
  // what was known, as when the directory is no working tree any more.
  catalog.find(id)->worktree = facts.is_null() ? std::nullopt : std::optional(std::move(facts));
}

}  // namespace

WorkspaceInfoDto open_workspace_path(WorkspaceStore& store, const std::string& text) {
  const path directory = named_on_disk(text);
  if (is_blank(text)) throw Failure("Workspace path must not be empty");
  std::error_code error;
  // Follows links, so a link to a directory passes and one that leads nowhere counts as not
  // existing.
  const auto status = std::filesystem::status(directory, error);
  if (error || !std::filesystem::exists(status)) {
    throw Failure(fill_in("Workspace path does not exist: '{}'", directory.native()));
  }
  if (!std::filesystem::is_directory(status)) {
    throw Failure(fill_in("Workspace path is not a directory: '{}'", directory.native()));
  }
  // All that has to look at disks comes before the catalogue is locked.
  const Place place = place_of(store, std::filesystem::canonical(directory));
  const Json worktree = look_at_worktree(place.root);
  // Empty when there is no working tree, and then the check for a directory below fails.
  const path main_root = worktree["mainRepoPath"].text().value_or("");
  std::optional<Place> main;
  // Only a linked tree points to a main one, and only while that is still on disk. The main tree
  // itself and plain directories go without.
  if (worktree["isMain"] == false && std::filesystem::is_directory(main_root, error)) {
    main = place_of(store, main_root);
  }
  const auto assistant = assistant_in(store.roots(), place.root);

  CatalogUpdate update = store.begin_catalog_update();
  WorkspaceInfoDto& record = named_record_of(store.roots(), update.catalog, place);
  // A directory that was listed as an ordinary project turns out to be an assistant's. The record
  // is replaced as a whole, but keeps its id, by which the catalogue's lists refer to it.
  if (assistant && !record.is_assistant()) {
    const std::string id = record.id;
    record = *assistant;
    record.id = id;
    name_assistant(update.catalog, record, "en-US");
    // Opening it again takes back the deletion; otherwise the id would stay among the deleted
    // assistants.
    std::erase(update.catalog.deleted_assistants, id);
  }
  note_worktree(store.roots(), update.catalog, record.id, worktree, main);
  const WorkspaceInfoDto opened = open(store.roots(), update.catalog, record.id);
  update.commit();
  return opened;
}

void list_renamed_project(WorkspaceStore& store, const std::string& before, const path& now) {
  CatalogUpdate update = store.begin_catalog_update();
  // Looks under the old path, with no former places, so an existing record is found as it was
  // before the renaming.
  WorkspaceInfoDto& record = record_of(update.catalog, {before, {}});
  if (is_blank(record.name)) {
    // A blank name means that the record was just made. The type is then read at the new place,
    // since the files are no longer at the old one.
    record.name = path(before).filename();
    record.workspace_type = detect_workspace_type(now);
  }
  update.commit();
}

WorkspaceInfoDto open_workspace_by_id(WorkspaceStore& store, const std::string& id) {
  // A first look without the update, just to resolve the path. The record is looked up again
  // below, since it may have changed or gone in between.
  const auto known = store.find_workspace_any(id);
  const auto place = known && known->is_available && !known->has_remote_identity()
                         ? std::optional(place_of(store, known->root_path))
                         : std::nullopt;
  CatalogUpdate update = store.begin_catalog_update();
  const WorkspaceInfoDto* record = update.catalog.find(id);
  if (!record) throw not_found(id);
  DirectoryProbe is_directory;
  // The probe limits the wait for a drive that hangs. It is used again for the answer at the end,
  // which then needs no second look at the same root.
  if (!record->has_remote_identity() && !is_directory(record->root_path)) {
    throw Failure(
        fill_in("Workspace path does not exist or is not a directory: '{}'", record->root_path));
  }
  // The recorded path leads to another root than it names, so the new root is written and the
  // project's data follows.
  if (place && record->root_path != place->root) {
    named_record_of(store.roots(), update.catalog, *place);
  }
  const WorkspaceInfoDto opened = open(store.roots(), update.catalog, id);
  update.commit();
  return with_availability(opened, is_directory);
}

void visit_workspaces(const WorkspaceStore& store, std::function<void(const std::string&)> visit) {
  // The paths are copied out, so the task needs neither the store nor its catalogue.
  std::vector<std::string> places;
  const auto catalog = store.catalog_snapshot();
  for (const auto& [id, record] : catalog->workspaces) {
    if (!record.has_remote_identity()) places.push_back(record.root_path);
  }
  // Nobody waits for the task, and it may outlive the caller: whatever `visit` uses has to live
  // long enough by itself.
  spawn([visit = std::move(visit), places = std::move(places)] {
    for (const std::string& place : places) visit(place);
  }).abandon();
}

std::optional<std::string> close_workspace(WorkspaceStore& store,
                                           const std::optional<std::string>& id) {
  CatalogUpdate update = store.begin_catalog_update();
  // Without an id the current workspace is meant. When there is none either, nothing is changed.
  const auto target = id ? id : update.catalog.current_workspace_id;
  if (!target) return std::nullopt;
  const bool is_opened = update.catalog.is_opened(*target);
  update.catalog.remove_opened(*target);
  WorkspaceInfoDto* record = update.catalog.find(*target);
  // Only "Active" is turned back; another status says something else and stays.
  if (record && record->status == "Active") record->status = "Inactive";
  update.commit();
  // The caller learns the id only if the workspace was really open. Closing one that wasn't still
  // tidies its status.
  return is_opened ? target : std::nullopt;
}

WorkspaceInfoDto set_active_workspace(WorkspaceStore& store, const std::string& id) {
  CatalogUpdate update = store.begin_catalog_update();
  if (!update.catalog.is_opened(id)) {
    throw Failure(fill_in("Workspace is not opened: '{}'", id));
  }
  WorkspaceInfoDto& record = *update.catalog.find(id);
  record.last_accessed = current_iso8601_utc();
  record.status = "Active";
  const WorkspaceInfoDto active = record;
  make_current(store.roots(), update.catalog, id);
  update.commit();
  // The disk is looked at after the commit, so a slow drive doesn't hold up the catalogue.
  DirectoryProbe is_directory;
  return with_availability(active, is_directory);
}

WorkspaceInfoDto update_workspace_info(WorkspaceStore& store, const std::string& id,
                                       const Json& request) {
  CatalogUpdate update = store.begin_catalog_update();
  WorkspaceInfoDto* record = update.catalog.find(id);
  if (!record) throw not_found(id);

  // Members that the request lacks stay as they are, and a blank name counts as lacking.
  if (const auto name = trimmed_text(request["name"])) {
    record->name = *name;
    // Both notes are needed for the name to last: one marks it as the user's, the other keeps what
    // the identity file said, so that the same file doesn't undo the choice at the next sync.
    note_chosen_name(*record);
    note_name_in_identity_file(*record);
  }
  if (const Json* description = request.find("description")) {
    record->description = text_of(*description);
  }
  if (request["tags"].array()) record->tags = texts_in(request["tags"]);
  if (const auto* paths = first_member(request, {"relatedPaths", "related_paths"}).array()) {
    record->related_paths = *paths;
  }
  // Either spelling will do. Without both, the member stays; with one that holds no text, such as
  // null, it is cleared.
  const auto set_harness = [&](std::optional<std::string>& member, const char* name,
                               const char* other_name) {
    if (!request.find(name) && !request.find(other_name)) return;
    member = trimmed_text(first_member(request, {name, other_name}));
  };
  set_harness(record->harness_type, "harnessType", "harness_type");
  set_harness(record->harness_model_id, "harnessModelId", "harness_model_id");
  set_harness(record->harness_profile_dir, "harnessProfileDir", "harness_profile_dir");
  if (const Json* identity = request.find("identity")) {
    // Null clears the identity and an object replaces it. Anything else is refused before the
    // commit, so the members set above aren't saved either.
    if (!identity->is_null() && !identity->object())
      throw Failure("'identity' parameter must be a JSON object");
    record->identity.reset();
    if (!identity->is_null()) record->identity = *identity;
  }
  record->last_accessed = current_iso8601_utc();
  const WorkspaceInfoDto updated = *record;
  update.commit();
  return updated;
}

// Goes by what the request mentions and not by what differs. {"tags": [], "related_paths": []}
// gives "tags" and "relatedPaths".
std::vector<std::string> changed_fields_of(const Json& request) {
  std::vector<std::string> fields;
  if (request["name"].text()) fields.emplace_back("name");
  for (const char* name : {"identity", "description", "tags"}) {
    if (request.find(name)) fields.emplace_back(name);
  }
  if (request.find("relatedPaths") || request.find("related_paths")) {
    fields.emplace_back("relatedPaths");
  }
  // The list is never empty: a request with only "harnessType" gives "metadata".
  if (fields.empty()) fields.emplace_back("metadata");
  return fields;
}

}  // namespace brask
