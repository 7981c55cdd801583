#include "settings/moved_projects.h"

#include <algorithm>
#include <functional>
#include <system_error>

#include "base/files/entries_in.h"
#include "base/files/file_lock.h"
#include "base/files/json_file.h"
#include "base/files/readable_json.h"
#include "base/log/attempt.h"
#include "base/text/utf8.h"
#include "settings/chats_in_git.h"
#include "settings/directory_identity.h"
#include "settings/project_move.h"
#include "settings/workspace_directories.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Moves what `to` lacks, and leaves the rest. Locks and what is made anew go with the directory.
void move_missing(const fs::path& from, const fs::path& to) {
  bool is_empty = true;
  std::vector<fs::path> entries;
  for (const auto& entry : fs::directory_iterator(from)) entries.push_back(entry.path());
  fs::create_directories(to);
  for (const fs::path& entry : entries) {
    const fs::path name = entry.filename();
    if (name == "index.json" || name.extension() == ".lock") continue;
    if (!fs::exists(fs::symlink_status(to / name))) {
      fs::rename(entry, to / name);
    } else {
      is_empty = false;
    }
  }
  fs::remove(to / "index.json");
  if (is_empty) fs::remove_all(from);
}

// Keeps all others from changing the sessions at both places, as far as there are any. Whoever
// needs the locks of several takes them in the order of their paths.
std::vector<FileLock> lock_sessions(const fs::path& from, const fs::path& to) {
  while (true) {
    const bool has_data = fs::exists(to);
    std::vector<fs::path> places = {from / "sessions"};
    if (has_data) places.push_back(to / "sessions");
    std::ranges::sort(places);
    std::vector<FileLock> locks;
    for (const fs::path& place : places) locks.push_back(lock_json_file(place / ".index"));
    if (fs::exists(to) == has_data) return locks;
  }
}

// Has sessions say where they are. For who has their lock.
void follow_in_sessions(const fs::path& sessions, const ProjectMove& move) {
  bool has_changed = false;
  for (const auto& session : fs::directory_iterator(sessions)) {
    if (!session.is_directory()) continue;
    const fs::path file = session.path() / "metadata.json";
    try {
      auto metadata = read_json_file(file);
      if (!metadata || !move.follow_in(*metadata)) continue;
      write_json_text(file, write_json_pretty(*metadata));
      has_changed = true;
    } catch (const Failure& failure) {  // it stays as it is
      log_warning("storage", failure.what());
    }
  }
  std::error_code ignored;
  if (has_changed) fs::remove(sessions / "index.json", ignored);  // which is made anew
}

// Moves the data of a project, or its sessions to those that are there already, if it `goes`.
// `prepare` is called when nobody else can change the sessions.
void bring(const StorageRoots& roots, const fs::path& from, const fs::path& now,
           const std::function<bool()>& goes, const std::function<void()>& prepare) {
  const fs::path to = project_data(roots, now);
  if (from == to || !goes()) return;
  attempt("storage", "Failed to take along the data of a project at " + now.string(), [&] {
    const auto lock = FileLock::acquire(projects_root(roots) / ".migration.lock");
    if (!goes()) return;
    const auto locks = lock_sessions(from, to);
    prepare();
    note_identity(from, now);  // so that whoever is killed in between leaves the rest to the next
    if (!fs::exists(to)) return fs::rename(from, to);
    const char* const memories = ".brask";  // and their history
    if (fs::exists(from / memories)) move_missing(from / memories, to / memories);
    move_missing(from / "sessions", to / "sessions");
  });
}

// The path after which the data of a project are named. Their chats have it, beside others.
std::optional<std::string> place_in_chats(const StorageRoots& roots, const fs::path& data) {
  for (const fs::path& session : entries_in(data / "sessions")) {
    // Of a damaged one others may tell.
    const Json metadata = readable_json(session / "metadata.json");
    for (const auto& [name, value] : metadata.object() ? *metadata.object() : JsonObject()) {
      const std::string place(value.text().value_or(""));
      if (place.starts_with('/') && data_named_after(roots, place) == data) return place;
    }
  }
  return std::nullopt;
}

// Whether somebody has renamed the directory of that place while an earlier version worked here,
// which noted no identities. Where nothing lies beside the place either, its disk may be away.
bool was_renamed(const ChatsInGit& chats, const fs::path& data, const fs::path& place) {
  std::error_code error;
  if (fs::status(place, error).type() != fs::file_type::not_found) return false;
  if (fs::is_empty(place.parent_path(), error) || error) return false;
  return std::ranges::any_of(entries_in(data / "sessions"), [&](const fs::path& session) {
    return chats.contains(session.filename());
  });
}

}  // namespace

void note_directory(const StorageRoots& roots, const fs::path& project) {
  note_identity(project_data(roots, project), project);
}

bool is_in_its_place(const StorageRoots& roots, const fs::path& project) {
  const auto noted = noted_identity(data_named_after(roots, project)), now = identity_of(project);
  return noted && now && noted->is_same(*now);
}

bool may_have_moved(const StorageRoots& roots, const fs::path& before, const fs::path& root) {
  // What "link/../app" says and where it leads are two projects.
  if (std::ranges::any_of(before, [](const fs::path& part) { return part == ".."; })) return false;
  const auto noted = noted_identity(data_named_after(roots, before)), now = identity_of(root);
  if (!noted || !now) return true;
  if (noted->device == now->device) return noted->number == now->number;
  if (!noted->mark.empty() && !now->mark.empty()) return noted->mark == now->mark;
  std::error_code ignored;
  return !fs::is_directory(local_workspace_sessions_dir(roots, root), ignored);
}

std::optional<std::string> renamed_project(const StorageRoots& roots,
                                           const std::vector<std::string>& projects,
                                           const fs::path& now) {
  const auto found = identity_of(now);
  if (!found) return std::nullopt;
  std::optional<std::string> marked;
  for (const std::string& before : projects) {
    const auto noted = noted_identity(data_named_after(roots, before));
    if (!noted) continue;
    if (noted->is_same(*found)) {
      const auto there = identity_of(before);  // by a link
      if (!there || !there->is_same(*found)) return before;
    } else if (!noted->mark.empty() && noted->mark == found->mark && is_gone(before, *noted)) {
      marked = before;
    }
  }
  return noted_identity(project_data(roots, now)) ? std::nullopt : marked;
}

std::optional<std::string> renamed_beside(const StorageRoots& roots, const fs::path& before) {
  const auto found = find_beside(data_named_after(roots, before), before);
  return found ? std::optional(to_utf8(found->native())) : std::nullopt;
}

std::vector<std::string> places_in_chats(const StorageRoots& roots, const fs::path& now) {
  std::vector<std::string> places;
  const auto found = identity_of(now);
  const ChatsInGit chats(now);
  if (!found) return places;
  for (const fs::path& data : entries_in(projects_root(roots))) {
    const auto noted = noted_identity(data);
    const bool may_be =
        noted ? noted->is_same(*found) || (!noted->mark.empty() && noted->mark == found->mark)
              : !chats.empty();
    if (!may_be || data == project_data(roots, now)) continue;
    const auto place = place_in_chats(roots, data);
    if (!place || (!noted && !was_renamed(chats, data, *place))) continue;
    if (!noted) note_identity(data, now);
    places.push_back(*place);
  }
  return places;
}

void follow_project(const StorageRoots& roots, const fs::path& before, const fs::path& root) {
  note_directory(roots, root);
  const fs::path from = data_named_after(roots, before);
  const auto goes = [&] {
    std::error_code ignored;
    return fs::is_directory(from / "sessions", ignored) && may_have_moved(roots, before, root);
  };
  bring(roots, from, root, goes, [] {});
}

void take_along(const StorageRoots& roots, const ProjectMove& move) {
  const fs::path from = data_named_after(roots, move.before);
  std::error_code ignored;
  bring(
      roots, from, move.now, [&] { return fs::is_directory(from, ignored); },
      [&] {
        follow_in_sessions(from / "sessions", move);
        fs::remove(from / "config/runtime_layout_state.json", ignored);  // which is made anew
      });
}

void follow_in_all_sessions(const StorageRoots& roots, const ProjectMove& move) {
  for (const fs::path& data : entries_in(projects_root(roots))) {
    const fs::path sessions = data / "sessions";
    std::error_code ignored;
    if (!fs::is_directory(sessions, ignored)) continue;
    const auto lock = lock_json_file(sessions / ".index");
    follow_in_sessions(sessions, move);
  }
}

}  // namespace brask
