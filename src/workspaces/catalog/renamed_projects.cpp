#include "workspaces/catalog/renamed_projects.h"

#include <algorithm>

#include "base/files/canonical_text.h"
#include "base/files/drive_answers.h"
#include "base/files/is_within.h"
#include "base/files/json_file.h"
#include "base/git/moved_trees.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "settings/moved_projects.h"
#include "workspaces/catalog/opened_workspaces.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

bool is_here(const WorkspaceInfoDto& record) {
  return !record.has_remote_identity() && record.root_path.starts_with('/');
}

// Assistants are where we put them.
bool is_project(const WorkspaceInfoDto& record) {
  return is_here(record) && !record.is_assistant();
}

// Null when there is none.
const WorkspaceInfoDto* project_at(const WorkspaceCatalog& catalog, const std::string& root) {
  const auto found = std::ranges::find_if(catalog.workspaces, [&](const auto& it) {
    return is_project(it.second) && it.second.root_path == root;
  });
  return found == catalog.workspaces.end() ? nullptr : &found->second;
}

// The innermost project that has the directory. Null when there is none.
const WorkspaceInfoDto* project_around(const WorkspaceCatalog& catalog, const fs::path& directory) {
  const WorkspaceInfoDto* project = nullptr;
  for (const auto& [id, record] : catalog.workspaces) {
    if (is_project(record) && is_within(directory, record.root_path) &&
        (!project || record.root_path.size() > project->root_path.size())) {
      project = &record;
    }
  }
  return project;
}

std::vector<std::string> roots_of_projects(const WorkspaceCatalog& catalog) {
  std::vector<std::string> roots;
  for (const auto& [id, record] : catalog.workspaces) {
    if (is_project(record)) roots.push_back(record.root_path);
  }
  return roots;
}

// With those that were below the same folder, and still lie there in the same way.
std::vector<ProjectMove> with_neighbours(const StorageRoots& roots, const ProjectMove& found,
                                         const std::vector<std::string>& projects) {
  fs::path before = found.before, now = found.now;
  while (before.has_relative_path() && now.has_relative_path() &&
         before.filename() == now.filename()) {
    before = before.parent_path();
    now = now.parent_path();
  }
  std::vector<ProjectMove> moves = {found};
  for (const std::string& other : projects) {
    if (other == found.before || !is_within(other, before)) continue;
    const fs::path place = now / fs::path(other).lexically_relative(before);
    if (renamed_project(roots, {other}, place)) moves.push_back({other, place.native()});
  }
  return moves;
}

// Says what somebody has begun to follow, as long as he isn't done.
fs::path begun_file(const WorkspaceStore& store) {
  return store.roots().user_data_dir / "renamed_projects.json";
}

void follow_all(WorkspaceStore& store, const std::vector<ProjectMove>& moves,
                const FollowProject& follow) {
  JsonArray begun;
  for (const ProjectMove& move : moves) begun.push_back(JsonArray{move.before, move.now});
  write_json_file(begun_file(store), Json(std::move(begun)));

  std::vector<MovedFolder> places;
  for (const ProjectMove& move : moves) {
    log_debug("workspaces", [&] { return move.before + " is " + move.now + " now"; });
    if (follow) follow(move);
    places.push_back({move.before, move.now});
  }
  mend_moved_trees(places);

  // By its data and its record a project is known again. They come last, so that whoever is killed
  // before leaves all to the next.
  const auto catalog = store.catalog_snapshot();
  for (const ProjectMove& move : moves) {
    for (const auto& [id, record] : catalog->workspaces) {
      if (!is_here(record)) continue;
      if (const auto now = move.follow(record.root_path)) {
        take_along(store.roots(), {record.root_path, *now});
      }
    }
  }

  CatalogUpdate update = store.begin_catalog_update();
  for (const ProjectMove& move : moves) {
    for (auto& [id, record] : update.catalog.workspaces) {
      const auto now = is_here(record) ? move.follow(record.root_path) : std::nullopt;
      if (!now) continue;
      if (record.name == fs::path(record.root_path).filename()) {
        record.name = fs::path(*now).filename();
      }
      record.root_path = *now;
      if (record.worktree) move.follow_in(*record.worktree);
    }
  }
  update.commit();
  fs::remove(begun_file(store));
}

std::vector<ProjectMove> begun_moves(const WorkspaceStore& store) {
  std::vector<ProjectMove> moves;
  try {
    const Json begun = read_json_file(begun_file(store)).value_or(Json());
    for (const Json& move : begun.array() ? *begun.array() : JsonArray()) {
      const JsonArray* const places = move.array();
      if (!places || places->size() != 2) continue;
      moves.push_back({std::string((*places)[0].text().value_or("")),
                       std::string((*places)[1].text().value_or(""))});
    }
  } catch (const Failure& failure) {
    log_warning("workspaces", failure.what());
  }
  return moves;
}

// Whoever follows projects does so alone, and begins with what another one has left who was killed.
FileLock begin_following(WorkspaceStore& store, const FollowProject& follow) {
  FileLock alone = lock_json_file(begun_file(store));
  const auto left = begun_moves(store);
  if (!left.empty()) follow_all(store, left, follow);
  return alone;
}

// Whether there is nothing to follow. Who opens such a project doesn't wait for those who follow
// others: git may have many working trees to mend, or one on a disk that doesn't answer.
bool is_settled(const WorkspaceStore& store, const std::string& root) {
  const auto concerns = [&](const ProjectMove& move) {
    return is_within(root, move.before) || is_within(root, move.now);
  };
  return project_at(*store.catalog_snapshot(), root) && is_in_its_place(store.roots(), root) &&
         std::ranges::none_of(begun_moves(store), concerns);
}

// A place beside another one that no folder has, and no project. Its name may be longer than any
// folder's.
std::string free_place_beside(const WorkspaceStore& store, const std::string& root) {
  const auto catalog = store.catalog_snapshot();
  std::error_code error;
  for (std::string place = root + ".moving";; place += "-") {
    const bool is_taken = fs::exists(fs::symlink_status(place, error));
    if (!is_taken && !project_at(*catalog, place)) return place;
  }
}

// A project that only chats have named gets a record when its folder has another name beside its
// old place. So it is followed as any other.
void list_if_renamed(WorkspaceStore& store, const std::string& root) {
  if (project_at(*store.catalog_snapshot(), root)) return;
  if (const auto now = renamed_beside(store.roots(), root)) list_renamed_project(store, root, *now);
}

// Has the project that was there go along with its folder, and before it the one whose name that
// has now. Whether none is left.
bool make_room(WorkspaceStore& store, const std::string& root, const FollowProject& follow,
               std::vector<std::string> asked = {}) {
  list_if_renamed(store, root);
  const auto catalog = store.catalog_snapshot();
  const WorkspaceInfoDto* const project = project_at(*catalog, root);
  if (!project) return true;
  const auto now = renamed_beside(store.roots(), root);
  if (!now) return false;
  asked.push_back(root);
  if (asked.size() > 1 && *now == asked.front()) {
    // Each has the name of the next. The first one waits elsewhere until the others have theirs,
    // and is found there as well if that never happens.
    follow_all(store, {{*now, free_place_beside(store, *now)}}, follow);
    mend_moved_trees({{*now, asked[1]}});
  } else if (std::ranges::find(asked, *now) != asked.end() ||
             !make_room(store, *now, follow, asked)) {
    return false;
  }
  const auto known = store.find_workspace_any(project->id);
  if (known) follow_all(store, {{known->root_path, *now}}, follow);
  return known.has_value();
}

}  // namespace

void follow_renamed_projects(WorkspaceStore& store, const fs::path& directory,
                             const FollowProject& follow) {
  std::error_code error;
  if (!fs::is_directory(directory, error)) return;
  const std::string root = canonical_text(directory);
  if (is_settled(store, root)) return;
  const FileLock alone = begin_following(store, follow);
  if (!make_room(store, root, follow)) return;
  for (const std::string& before : store.former_roots(root)) {
    if (project_at(*store.catalog_snapshot(), before))
      return follow_all(store, {{before, root}}, follow);
  }
  auto projects = roots_of_projects(*store.catalog_snapshot());
  std::ranges::move(places_in_chats(store.roots(), root), std::back_inserter(projects));
  if (const auto before = renamed_project(store.roots(), projects, root)) {
    list_renamed_project(store, *before, root);
    follow_all(store, with_neighbours(store.roots(), {*before, root}, projects), follow);
  }
}

void follow_renamed_project(WorkspaceStore& store, const std::string& id,
                            const FollowProject& follow) {
  const auto known = store.find_workspace_any(id);
  if (known && is_settled(store, known->root_path)) return;
  const FileLock alone = begin_following(store, follow);
  const auto catalog = store.catalog_snapshot();
  const WorkspaceInfoDto* const record = catalog->find(id);
  if (record && is_project(*record)) make_room(store, record->root_path, follow);
}

std::optional<ProjectMove> follow_missing_project(WorkspaceStore& store, const fs::path& directory,
                                                  const FollowProject& follow) {
  list_if_renamed(store, directory);
  const auto catalog = store.catalog_snapshot();
  const WorkspaceInfoDto* const project = project_around(*catalog, directory);
  // Another folder may have the old name of the project.
  if (!project || is_in_its_place(store.roots(), project->root_path)) return std::nullopt;
  for (const auto& [id, record] : catalog->workspaces) {
    if (!is_project(record) || !is_within(directory, record.root_path)) continue;
    follow_renamed_project(store, id, follow);
    const auto now = store.find_workspace_any(id);
    if (now && now->root_path != record.root_path)
      return ProjectMove{record.root_path, now->root_path};
  }
  return std::nullopt;
}

FindMove watch_project(WorkspaceStore& store, const std::string& directory, FollowProject follow) {
  const auto catalog = store.catalog_snapshot();
  const WorkspaceInfoDto* const project = project_around(*catalog, directory);
  if (!project) return [] { return std::nullopt; };
  return [&store, directory, follow = std::move(follow), id = project->id,
          before = project->root_path]() -> std::optional<ProjectMove> {
    follow_missing_project(store, directory, follow);
    const auto now = store.find_workspace_any(id);
    if (!now || now->root_path == before) return std::nullopt;
    return ProjectMove{before, now->root_path};
  };
}

namespace {

// An earlier version followed nobody. Where the user has gone on in a renamed project, that has a
// record of its own, and only gets what was said before.
void bring_earlier_chats(const WorkspaceStore& store, const std::vector<std::string>& projects,
                         const FollowProject& follow) {
  const Deadline soon = after(std::chrono::seconds(2));
  std::vector<std::string> known;
  for (const std::string& root : projects) {
    if (is_directory_by(soon, root) != true) continue;
    note_directory(store.roots(), root);  // so that its data are nobody else's
    known.push_back(root);
  }
  if (known.size() == projects.size()) return;  // none has left its place
  for (const std::string& root : known) {
    for (const std::string& before : places_in_chats(store.roots(), root)) {
      const ProjectMove move{before, root};
      if (follow) follow(move);
      take_along(store.roots(), move);
    }
  }
}

}  // namespace

void follow_moved_data(WorkspaceStore& store, const FollowProject& follow) try {
  const FileLock alone = begin_following(store, follow);
  const StorageRoots& roots = store.roots();
  const fs::path note = roots.user_data_dir / "data_places.json";
  const JsonArray places = {canonical_text(roots.user_root),
                            canonical_text(roots.product_home_dir)};
  const Json noted = read_json_file(note).value_or(Json());
  if (noted == Json(places)) return;
  auto projects = roots_of_projects(*store.catalog_snapshot());
  std::vector<ProjectMove> moves;
  for (std::size_t at = 0; noted.array() && at < std::min(places.size(), noted.array()->size());
       ++at) {
    const std::string before((*noted.array())[at].text().value_or(""));
    const std::string now(places[at].text().value());
    std::error_code error;
    if (before == now || fs::status(before, error).type() != fs::file_type::not_found) continue;
    const ProjectMove move{before, now};
    follow_in_all_sessions(roots, move);
    for (ProjectMove& it : with_neighbours(roots, move, projects)) {
      std::erase(projects, it.before);  // it has moved with both places, and is followed once
      moves.push_back(std::move(it));
    }
  }
  if (!moves.empty()) follow_all(store, moves, follow);
  if (noted.is_null()) bring_earlier_chats(store, projects, follow);
  write_json_file(note, Json(places));
} catch (const Failure& failure) {
  log_warning("workspaces", failure.what());  // who needs the damaged file says so
}

void require_project_at(const WorkspaceStore& store, const std::string& root) {
  std::error_code error;
  if (fs::status(root, error).type() != fs::file_type::not_found) return;
  auto now = renamed_beside(store.roots(), root);
  const auto catalog = store.catalog_snapshot();
  const auto left = catalog->left_places.find(root);
  const auto* const project =
      left == catalog->left_places.end() ? nullptr : catalog->find(left->second);
  if (!now && project) now = project->root_path;
  throw Failure(now && now != root
                    ? fill_in("The folder {} is {} now. Open it there", root, *now)
                    : fill_in("The folder {} isn't there. Is its disk connected?", root));
}

void require_projects_around(const WorkspaceStore& store, const std::vector<fs::path>& places) {
  const auto catalog = store.catalog_snapshot();
  std::vector<fs::path> roots;
  for (const auto& [id, record] : catalog->workspaces) {
    if (is_here(record)) roots.push_back(record.root_path);
  }
  for (const auto& [root, id] : catalog->left_places) roots.push_back(root);
  for (const fs::path& place : places) {
    std::error_code error;
    // Links may lead to the folder, or be part of its name.
    for (const fs::path& path : {place.lexically_normal(), fs::weakly_canonical(place, error)}) {
      for (const fs::path& root : roots) {
        // Somebody may make the folder itself anew, by its name.
        if (path != root && is_within(path, root)) require_project_at(store, root);
      }
    }
  }
}

}  // namespace brask
