#include "settings/workspace_directories.h"

#include <unistd.h>

#include <algorithm>
#include <ranges>
#include <system_error>

#include "base/crypto/hash.h"
#include "base/failure.h"
#include "base/files/entries_in.h"
#include "base/files/file_lock.h"
#include "base/files/json_file.h"
#include "base/files/readable_json.h"
#include "base/json/first_member.h"
#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/text/without_slashes.h"
#include "settings/chats_in_git.h"
#include "settings/directory_identity.h"
#include "settings/project_move.h"
#include "settings/workspace_keys.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

std::string text(const fs::path& path) { return to_utf8(path.native()); }

std::string source_and_destination(const fs::path& from, const fs::path& to) {
  return ": source=" + text(from) + ", destination=" + text(to);
}

// How older versions named the directory of a local workspace: "/home/jo/My App" was
// in "home-jo-my-app", and a longer name than 120 letters ended in a part of its hash.
std::string build_project_runtime_slug(const std::string& root) {
  std::string slug;
  for (const char c : root) {
    const char lower = to_lower(c);
    if ((lower >= 'a' && lower <= 'z') || (lower >= '0' && lower <= '9')) {
      slug += lower;
    } else if ((c & 0xC0) != 0x80) {  // one for a character, however many bytes it has
      slug += '-';
    }
  }
  slug.erase(0, slug.find_first_not_of('-'));
  slug.erase(slug.find_last_not_of('-') + 1);
  if (slug.empty()) return "workspace";
  if (slug.size() <= 120) return slug;
  slug.resize(107);
  slug.erase(slug.find_last_not_of('-') + 1);
  return slug + '-' + sha256_hex(root, 12);
}

std::string sanitize_remote_mirror_path_component(std::string_view component) {
  std::string name(trim(component));
  if (name.empty()) return "_";
  if (name == ".") return "_dot_";
  if (name == "..") return "_dotdot_";
  std::ranges::replace_if(
      name, [](char c) { return c == '/' || c == '\0'; }, '-');
  return name;
}

// How older versions named the directory of a remote workspace: by its own path.
fs::path remote_root_to_mirror_subpath(std::string_view root) {
  fs::path subpath;
  for (const auto part : std::views::split(root, '/')) {
    const std::string_view name(part.begin(), part.end());
    if (name.empty() || name == ".") continue;
    if (name == "..") {
      subpath = subpath.parent_path();
    } else {
      subpath /= sanitize_remote_mirror_path_component(name);
    }
  }
  return subpath.empty() ? "_root" : subpath;
}

struct Places {
  fs::path now, older;
};

// Where the data of the project lie to which the path leads.
fs::path data_of(const StorageRoots& roots, const fs::path& workspace) {
  return projects_root(roots) /
         local_workspace_runtime_key(canonical_workspace_root_norm(workspace));
}

// Where the data of a project lie that was at this very path, wherever a link there leads today.
fs::path data_named_after(const StorageRoots& roots, const fs::path& path) {
  std::string written = to_utf8(path.lexically_normal().native());
  std::ranges::replace(written, '\\', '/');
  return projects_root(roots) / local_workspace_runtime_key(directory_without_slashes(written));
}

Places places_of(const StorageRoots& roots, const fs::path& workspace) {
  const std::string root = canonical_workspace_root_norm(workspace);
  Places places = {projects_root(roots) / local_workspace_runtime_key(root),
                   projects_root(roots) / build_project_runtime_slug(root)};
  std::error_code ignored;
  const fs::path before = data_named_after(roots, workspace);
  if (before != places.now && fs::is_directory(before, ignored) &&
      may_have_moved(roots, workspace, workspace)) {
    places.older = before;
  }
  return places;
}

Places places_of(const StorageRoots& roots, std::string_view host, std::string_view workspace) {
  const std::string root = normalize_remote_workspace_path(workspace);
  return {projects_root(roots) / remote_workspace_runtime_key(host, root),
          remote_ssh_mirror_root_dir(roots) /
              sanitize_remote_mirror_path_component(to_lower(host)) /
              remote_root_to_mirror_subpath(root)};
}

// Why the directory is still at its older place, if it is.
std::error_code move_directory(const Places& places) {
  std::error_code error;
  if (fs::exists(places.now, error) || !fs::is_directory(places.older, error)) return {};
  fs::rename(places.older, places.now, error);
  // Another task or process may have been quicker.
  std::error_code ignored;
  return fs::exists(places.now, ignored) ? std::error_code() : error;
}

// The sessions of an older directory, as far as they are those of one workspace or of others. Its
// name may stand for several: "dev/api/server" and "dev/api-server" had one, and so had all names
// in one folder that have no Latin letters.
struct SharedSessions {
  std::vector<fs::path> own;
  bool has_others = false;
};

SharedSessions sessions_in(const fs::path& older, const fs::path& workspace) {
  const std::string root = canonical_workspace_root_norm(workspace);
  SharedSessions found;
  for (const fs::path& session : entries_in(older / "sessions")) {
    std::error_code ignored;
    if (!fs::is_directory(session, ignored)) continue;
    // A damaged one goes with the others.
    const Json metadata = readable_json(session / "metadata.json");
    std::string theirs = first_text(metadata, {"workspacePath", "workspace_path"}).value_or("");
    // One that works elsewhere, as in a working tree of its own, is no other workspace's.
    if (!theirs.empty()) theirs = canonical_workspace_root_norm(theirs);
    const bool is_other = !theirs.empty() && theirs != root &&
                          build_project_runtime_slug(theirs) == older.filename().native();
    if (is_other) {
      found.has_others = true;
    } else {
      found.own.push_back(session);
    }
  }
  return found;
}

// Moves what belongs to the workspace. The directory gets its name at last, so whoever is killed in
// between leaves the rest to be moved the next time.
std::error_code move_project(const StorageRoots& roots, const Places& places,
                             const fs::path& workspace) {
  std::error_code error;
  const auto is_settled = [&] {
    std::error_code ignored;
    return fs::exists(places.now, ignored) || !fs::is_directory(places.older, ignored);
  };
  if (is_settled()) return {};
  const auto lock = FileLock::acquire(projects_root(roots) / ".migration.lock");
  if (is_settled()) return {};
  const SharedSessions sessions = sessions_in(places.older, workspace);
  fs::path partly = places.now;
  partly += ".moving";
  const bool was_begun = fs::exists(partly, error);
  if (!sessions.has_others && !was_begun) return move_directory(places);

  fs::create_directories(partly / "sessions", error);
  for (const fs::path& session : sessions.own) {
    if (!error) fs::rename(session, partly / "sessions" / session.filename(), error);
  }
  if (error) return error;
  fs::remove(places.older / "sessions/index.json", error);  // which is made anew from what is there
  fs::rename(partly, places.now, error);
  return error;
}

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

// Moves the data of a project, or its sessions to those that are there already. For who has locked
// all of these.
void bring(const fs::path& from, const fs::path& to) {
  if (!fs::exists(to)) return fs::rename(from, to);
  const char* const memories = ".brask";
  if (fs::exists(from / memories) && !fs::exists(to / memories)) {
    fs::rename(from / memories, to / memories);
  }
  move_missing(from / "sessions", to / "sessions");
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

// What there is to move of a remote workspace. Its older directory also holds those of
// the workspaces below it, which stay.
std::vector<std::string> parts_in(const fs::path& directory) {
  std::vector<std::string> parts;
  for (const char* name : {"sessions", "request-traces", "snapshots", "locks", "config", "plans"}) {
    std::error_code ignored;
    if (fs::is_directory(directory / name, ignored)) parts.push_back(name);
  }
  return parts;
}

// Moves all parts, or throws and leaves them where they are.
void move_parts(const Places& places) {
  const auto& [now, older] = places;
  const auto parts = parts_in(older);
  for (const auto& part : parts) {
    if (fs::exists(now / part)) {
      throw Failure("Cannot migrate legacy remote workspace runtime into an existing directory" +
                    source_and_destination(older / part, now / part));
    }
  }
  std::error_code error;
  fs::create_directories(now, error);
  if (error) {
    throw Failure("Failed to prepare new remote workspace runtime: runtime_root=" + text(now) +
                  ", error=" + error.message());
  }
  for (auto part = parts.begin(); part != parts.end(); ++part) {
    fs::rename(older / *part, now / *part, error);
    if (!error) continue;
    const Failure failure("Failed to migrate legacy remote workspace runtime directory" +
                          source_and_destination(older / *part, now / *part) +
                          ", error=" + error.message());
    while (part != parts.begin()) {
      --part;
      fs::rename(now / *part, older / *part, error);
      if (!error) continue;
      log_error("storage", "Failed to roll back remote runtime migration" +
                               source_and_destination(now / *part, older / *part) +
                               ", error=" + error.message());
    }
    throw failure;
  }
  ::rmdir(older.c_str());  // fails, as it should, while there is more in it
}

}  // namespace

fs::path projects_root(const StorageRoots& roots) { return roots.product_home_dir / "projects"; }

fs::path worktrees_root(const StorageRoots& roots) { return roots.product_home_dir / "worktrees"; }

fs::path remote_ssh_mirror_root_dir(const StorageRoots& roots) {
  return roots.product_home_dir / "remote_ssh";
}

bool may_have_moved(const StorageRoots& roots, const fs::path& before, const fs::path& root) {
  // What "link/../app" says and where it leads are two projects.
  if (std::ranges::any_of(before, [](const fs::path& part) { return part == ".."; })) return false;
  const auto noted = noted_identity(data_named_after(roots, before)), now = identity_of(root);
  if (!noted || !now) return true;
  if (noted->device == now->device) return noted->number == now->number;
  if (!noted->mark.empty() && !now->mark.empty()) return noted->mark == now->mark;
  std::error_code ignored;
  return !fs::is_directory(data_of(roots, root) / "sessions", ignored);
}

void follow_project(const StorageRoots& roots, const fs::path& before, const fs::path& root) {
  const fs::path from = data_named_after(roots, before), to = data_of(roots, root);
  note_identity(to, root);
  const auto is_settled = [&] {
    std::error_code ignored;
    return from == to || !fs::is_directory(from / "sessions", ignored) ||
           !may_have_moved(roots, before, root);
  };
  if (is_settled()) return;
  try {
    const auto lock = FileLock::acquire(projects_root(roots) / ".migration.lock");
    if (is_settled()) return;
    note_identity(from, root);  // so that whoever is killed in between leaves the rest to the next
    const auto locks = lock_sessions(from, to);
    bring(from, to);
  } catch (const std::exception& failure) {
    log_warning("storage", "Failed to take along the data of a project that has moved" +
                               source_and_destination(from, to) + ", error=" + failure.what());
  }
}

void note_directory(const StorageRoots& roots, const fs::path& project) {
  note_identity(data_of(roots, project), project);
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
  return noted_identity(data_of(roots, now)) ? std::nullopt : marked;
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
    if (!may_be || data == data_of(roots, now)) continue;
    const auto place = place_in_chats(roots, data);
    if (!place || (!noted && !was_renamed(chats, data, *place))) continue;
    if (!noted) note_identity(data, now);
    places.push_back(*place);
  }
  return places;
}

bool is_in_its_place(const StorageRoots& roots, const fs::path& project) {
  const auto noted = noted_identity(data_named_after(roots, project)), now = identity_of(project);
  return noted && now && noted->is_same(*now);
}

std::optional<std::string> renamed_beside(const StorageRoots& roots, const fs::path& before) {
  const auto found = find_beside(data_named_after(roots, before), before);
  return found ? std::optional(text(*found)) : std::nullopt;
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

void take_along(const StorageRoots& roots, const ProjectMove& move) {
  const fs::path from = data_named_after(roots, move.before), to = data_of(roots, move.now);
  std::error_code error;
  if (from == to || !fs::is_directory(from, error)) return;
  try {
    const auto lock = FileLock::acquire(projects_root(roots) / ".migration.lock");
    const auto locks = lock_sessions(from, to);
    follow_in_sessions(from / "sessions", move);
    fs::remove(from / "config/runtime_layout_state.json", error);  // which is made anew
    note_identity(from, move.now);
    bring(from, to);
  } catch (const std::exception& failure) {
    log_warning("storage", "Failed to take along the data of a project that was renamed" +
                               source_and_destination(from, to) + ", error=" + failure.what());
  }
}

fs::path project_runtime_root(const StorageRoots& roots, const fs::path& workspace) {
  follow_project(roots, workspace, workspace);
  const Places places = places_of(roots, workspace);
  std::error_code error;
  try {
    error = move_project(roots, places, workspace);
  } catch (const std::system_error& failure) {
    error = failure.code();
  }
  if (!error) return places.now;
  log_warning("storage",
              "Failed to migrate legacy workspace runtime: legacy_root=" + text(places.older) +
                  ", runtime_root=" + text(places.now) + ", error=" + error.message());
  return places.older;
}

fs::path remote_workspace_runtime_root(const StorageRoots& roots, std::string_view host,
                                       std::string_view workspace) {
  const Places places = places_of(roots, host, workspace);
  if (parts_in(places.older).empty()) return places.now;
  try {
    // Whoever looked while they move would find some of them at each place.
    const auto lock = FileLock::acquire(remote_ssh_mirror_root_dir(roots) / ".migration.lock");
    move_parts(places);
    return places.now;
  } catch (const std::exception& failure) {
    log_warning("storage", failure.what());
    return places.older;
  }
}

fs::path local_workspace_sessions_dir(const StorageRoots& roots, const fs::path& workspace) {
  return data_of(roots, workspace) / "sessions";
}

fs::path remote_workspace_sessions_dir(const StorageRoots& roots, std::string_view host,
                                       std::string_view workspace) {
  return places_of(roots, host, workspace).now / "sessions";
}

fs::path legacy_local_workspace_sessions_dir(const StorageRoots& roots, const fs::path& workspace) {
  return places_of(roots, workspace).older / "sessions";
}

bool shares_legacy_sessions(const StorageRoots& roots, const fs::path& workspace) {
  return sessions_in(places_of(roots, workspace).older, workspace).has_others;
}

fs::path legacy_remote_workspace_sessions_dir(const StorageRoots& roots, std::string_view host,
                                              std::string_view workspace) {
  return places_of(roots, host, workspace).older / "sessions";
}

fs::path sparks_dir(const StorageRoots& roots) {
  const Places places = {roots.user_data_dir / "sparks", roots.user_data_dir / "miniapps"};
  const auto error = move_directory(places);
  if (!error) return places.now;
  log_error("storage", "Failed to migrate Spark data directory " + text(places.older) + " -> " +
                           text(places.now) + ": " + error.message());
  return places.older;
}

}  // namespace brask
