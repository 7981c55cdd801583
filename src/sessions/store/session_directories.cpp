/*
 * Finds the directory for the sessions of a workspace scope, and the scope that belongs to such a
 * directory. A scope is completed from the workspace catalogue first and from the registry second;
 * place_of then chooses between present and older directories, and remember notes the outcome in
 * the registry. That registry lives in known_ and is shared with other processes through
 * "scopes.json": hear_others merges the file in, save merges and writes it back. Both take the
 * lock of known_ themselves, so they are called before a caller takes it.
 */
#include "sessions/store/session_directories.h"

#include <algorithm>
#include <climits>

#include "base/containers/add_once.h"
#include "base/crypto/hash.h"
#include "base/files/atomic_write_json.h"
#include "base/files/canonical_text.h"
#include "base/files/entries_in.h"
#include "base/json/first_member.h"
#include "base/log/attempt.h"
#include "base/text/ascii.h"
#include "base/text/letters.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "settings/earlier_layouts.h"
#include "settings/moved_projects.h"
#include "settings/ssh_connection_id.h"
#include "settings/workspace_directories.h"
#include "settings/workspace_keys.h"
#include "workspaces/catalog/project.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Follows links, unlike directories_in. An error while asking counts as no directory instead of
// throwing.
bool directory_exists(const fs::path& path) {
  std::error_code ignored;
  return fs::is_directory(path, ignored);
}

std::string registered_path(std::string_view given) {
  // For a path of nothing but slashes the search gives npos, and npos + 1 is 0, so the text
  // becomes empty and the next line restores the root. "/srv/app//" becomes "/srv/app".
  std::string path(given.substr(0, given.find_last_not_of("/\\") + 1));
  if (path.empty() && given.starts_with('/')) path = "/";
  return path;
}

std::string registered_remote_path(std::string_view given) {
  std::string path = registered_path(given);
  std::ranges::replace(path, '\\', '/');
  return path;
}

constexpr std::string_view kRemoteKey = "remote:";

// A workspace's path as a key of the registry.
std::string path_key(const SessionScope& scope) {
  // The scope must have a path. Connection c1, host h1 and "/srv/app/" give
  // "remote:c1:h1:/srv/app"; an unknown connection or host leaves its place between the colons
  // empty, and relatives_of relies on this order.
  const std::string& path = *scope.workspace_path;
  if (!scope.remote_connection_id && !scope.remote_ssh_host) {
    return "local:" + registered_path(path);
  }
  return std::string(kRemoteKey) + scope.remote_connection_id.value_or("") + ":" +
         scope.remote_ssh_host.value_or("") + ":" + registered_remote_path(path);
}

// What the registry knows of the path of a scope under another host of the same connection, or
// another connection to the same host.
std::vector<SessionScope> relatives_of(const ScopeRegistry& registry, const SessionScope& scope) {
  std::vector<SessionScope> relatives;
  // The leading colon makes the whole path count: a key that ends in "/old/srv/app" doesn't match
  // "/srv/app".
  const std::string path = ":" + registered_remote_path(*scope.workspace_path);
  const std::string connection = scope.remote_connection_id.value_or("") + ":";
  const std::string host = ":" + scope.remote_ssh_host.value_or("");
  // For a scope of c1, h1 and "/srv/app", the key "remote:c1:h2:/srv/app" is cut down to "c1:h2".
  // It begins with "c1:", so the relative has connection c1 and host h2. The scope's own key
  // passes as well.
  for (const auto& [key, bucket] : registry.by_path) {
    std::string_view machine = key;
    if (!machine.starts_with(kRemoteKey) || !machine.ends_with(path)) continue;
    machine.remove_prefix(kRemoteKey.size());
    // Prefix and path may share a colon, as in "remote:x" with the path ":x", and removing more
    // than is left would be undefined.
    machine.remove_suffix(std::min(path.size(), machine.size()));
    SessionScope relative{.workspace_path = scope.workspace_path};
    // A size of 1 is the bare colon of an unknown connection, which must not match; the same holds
    // for the host below.
    if (connection.size() > 1 && machine.starts_with(connection)) {
      relative.remote_connection_id = scope.remote_connection_id;
      relative.remote_ssh_host = machine.substr(connection.size());
    } else if (host.size() > 1 && machine.ends_with(host)) {
      relative.remote_connection_id = machine.substr(0, machine.size() - host.size());
      relative.remote_ssh_host = scope.remote_ssh_host;
    } else {
      continue;
    }
    relatives.push_back(std::move(relative));
  }
  return relatives;
}

// An id may hold anything, but a bucket's name is the name of a directory.
std::string bucket_of_id(std::string_view id) {
  id = trim(id);
  // An id of up to 64 plain characters stays readable. An empty or longer one, or one with a
  // slash, is named by its hash, so it can't lead out of the parent directory.
  if (!id.empty() && id.size() <= 64 && is_plain_word(id, "-_")) return "id-" + std::string(id);
  return "id-" + fnv1a_hex(id);
}

// Subdirectories by name, without links.
std::vector<fs::path> directories_in(const fs::path& parent) {
  std::vector<fs::path> found = entries_in(parent);
  std::erase_if(found, [](const fs::path& entry) {
    std::error_code ignored;
    return !is_utf8(entry.native()) || !fs::is_directory(fs::symlink_status(entry, ignored));
  });
  // Sorted, so that shares_sessions can compare two listings of the same directory with ==.
  std::ranges::sort(found);
  return found;
}

// Those of `from` that `to` doesn't have.
void add_missing(ScopeRegistry& to, ScopeRegistry& from) {
  to.by_id.merge(from.by_id);
  to.by_path.merge(from.by_path);
  to.bucket_ids.merge(from.bucket_ids);
  to.bucket_paths.merge(from.bucket_paths);
  to.bucket_remote_connections.merge(from.bucket_remote_connections);
  to.bucket_remote_hosts.merge(from.bucket_remote_hosts);
  // Unlike the maps, which keep their own entry for a key that both have, this is replaced as a
  // whole.
  to.others = std::move(from.others);
}

// A working tree that nobody has opened belongs to a project all the same.
void complete_tree(const WorkspaceStore& workspaces, SessionScope& scope) {
  if (!scope.workspace_path || !scope.workspace_path->starts_with('/') || scope.is_remote()) return;
  const fs::path directory = *scope.workspace_path;
  // A directory that is its own main directory is no separate working tree, so there is no project
  // to add.
  if (main_directory(directory) == canonical_text(directory)) return;
  const Project project = project_of(workspaces, directory);
  if (!scope.workspace_id && project.is_listed) scope.workspace_id = project.id;
  const auto home = workspaces.resolve_project_storage_info(project.id);
  scope.project_workspace_id = project.id;
  // The catalogue's root for the project is preferred; the one worked out from the directory
  // serves when it has none.
  scope.project_workspace_path = home ? home->root_path : project.root;
}

using Text = std::optional<std::string>;

// The machine of a workspace, as far as its record says so.
struct Machine {
  Text connection, host;

  explicit Machine(const WorkspaceInfoDto& workspace) {
    // Metadata is asked before identity, and the first hit stays. Host and connection are settled
    // separately, so one may come from each.
    for (const auto& place : {workspace.metadata, workspace.identity}) {
      const Json known = place.value_or(Json());
      const auto named = filled_deciding_text(
          known, {"sshHost", "ssh_host", "remoteSshHost", "remote_ssh_host", "host"});
      if (!host && is_remote_host(named)) host = named;
      if (!connection) {
        connection = filled_deciding_text(
            known, {"connectionId", "connection_id", "remoteConnectionId", "remote_connection_id"});
      }
    }
  }
};

// Several machines may have a directory of that path, and this one as well.
std::optional<WorkspaceInfoDto> workspace_at(const WorkspaceStore& workspaces,
                                             const SessionScope& scope) {
  auto record = workspaces.find_workspace_by_path(*scope.workspace_path);
  if (!record || !scope.is_remote()) return record;
  const Machine machine(*record);
  // A connection named by the scope decides alone: with c2 asked for and c1 recorded, equal hosts
  // don't help. The host counts only when the scope has no connection.
  const bool is_there = scope.remote_connection_id
                            ? machine.connection == scope.remote_connection_id
                            : machine.host == scope.remote_ssh_host;
  return is_there ? record : std::nullopt;
}

void complete_from(const WorkspaceStore& workspaces, SessionScope& scope) {
  if (!scope.workspace_id && !scope.workspace_path) return;
  // The id goes before the path when both are given.
  const auto record = scope.workspace_id ? workspaces.find_workspace_any(*scope.workspace_id)
                                         : workspace_at(workspaces, scope);
  if (!record) return complete_tree(workspaces, scope);
  if (!scope.workspace_id) scope.workspace_id = record->id;
  // A path that doesn't fit the workspace gives way to the recorded root, while one that fits is
  // kept as the caller wrote it.
  if (!scope.workspace_path || !fits_workspace(workspaces, *record, *scope.workspace_path)) {
    scope.workspace_path = record->root_path;
  }
  // A local workspace gets its project and no machine. place_of prefers that project path, which
  // brings the sessions of its working trees together.
  if (!equal_ignoring_case(record->workspace_kind, "remote")) {
    if (const auto project = workspaces.resolve_project_storage_info(record->id)) {
      scope.project_workspace_id = project->id;
      scope.project_workspace_path = project->root_path;
    }
    return;
  }
  const Machine machine(*record);
  if (!scope.remote_ssh_host) scope.remote_ssh_host = machine.host;
  if (!scope.remote_connection_id) scope.remote_connection_id = machine.connection;
}

void complete_from(const ScopeRegistry& registry, const std::string& bucket, SessionScope& scope) {
  const auto fill_in = [&](std::optional<std::string>& member, const ScopeRegistry::Texts& texts) {
    const auto text = texts.find(bucket);
    // What the scope already says is never overwritten, and blank entries count as unknown.
    if (!member && text != texts.end() && !is_blank(text->second)) member = text->second;
  };
  fill_in(scope.workspace_path, registry.bucket_paths);
  fill_in(scope.remote_connection_id, registry.bucket_remote_connections);
  fill_in(scope.remote_ssh_host, registry.bucket_remote_hosts);
}

// Who names the connection to a directory needn't name the machine that it leads to.
void complete_host(const ScopeRegistry& registry, SessionScope& scope) {
  if (!scope.remote_connection_id || !scope.workspace_path || scope.remote_ssh_host) return;
  const std::string path = normalize_remote_workspace_path(*scope.workspace_path);
  // Connection and path must both agree, and the bucket must have a host noted. The first such
  // bucket decides.
  for (const auto& [bucket, connection] : registry.bucket_remote_connections) {
    const auto known = registry.bucket_paths.find(bucket);
    const auto host = registry.bucket_remote_hosts.find(bucket);
    if (connection == scope.remote_connection_id && host != registry.bucket_remote_hosts.end() &&
        known != registry.bucket_paths.end() &&
        normalize_remote_workspace_path(known->second) == path) {
      scope.remote_ssh_host = host->second;
      return;
    }
  }
}

}  // namespace

SessionDirectories::SessionDirectories(const WorkspaceStore& workspaces)
    : roots_(workspaces.roots()), root_(roots_.user_root / "sessions"), workspaces_(workspaces) {
  hear_others();
}

void SessionDirectories::hear_others() const {
  const fs::path path = root_ / "scopes.json";
  // The stamp is taken before the file is read. If another process writes in between, the noted
  // stamp is the older one and the next call reads again.
  const auto stamp = json_file_stamp(path);
  if (!stamp || stamp == known_.lock()->heard) return;
  std::optional<ScopeRegistry> stored;
  attempt<Failure>("sessions", "", [&] { stored = read_json_file<ScopeRegistry>(path); });
  const auto known = known_.lock();
  if (stored) add_missing(known->registry, *stored);
  // Noted even when reading failed, so a damaged file isn't tried again until it changes.
  known->heard = stamp;
}

SessionScope SessionDirectories::complete(SessionScope scope) const {
  complete_from(workspaces_, scope);
  // A local scope with a path takes nothing from the registry, so the file isn't looked at for it.
  if (scope.is_remote() || !scope.workspace_path) hear_others();
  const auto known = known_.lock();
  complete_host(known->registry, scope);
  if (!scope.workspace_id || scope.workspace_path) return scope;
  const auto bucket = known->registry.by_id.find(*scope.workspace_id);
  if (bucket != known->registry.by_id.end()) {
    complete_from(known->registry, bucket->second, scope);
  }
  return scope;
}

std::string SessionDirectories::bucket_of(const fs::path& directory) {
  // Undoes both layouts: "projects/app/sessions" gives "app", and "sessions/workspaces/id-7" gives
  // "id-7".
  return directory.filename() == "sessions" ? directory.parent_path().filename()
                                            : directory.filename();
}

SessionScope SessionDirectories::scope_of(const fs::path& directory) const {
  const std::string bucket = bucket_of(directory);
  hear_others();
  SessionScope scope;
  const auto known = known_.lock();
  const auto id = known->registry.bucket_ids.find(bucket);
  // A bucket that no scope was remembered for passes its own name off as the workspace id.
  scope.workspace_id = id == known->registry.bucket_ids.end() ? bucket : id->second;
  complete_from(known->registry, bucket, scope);
  return scope;
}

// Whether other workspaces have sessions at the older place of this one, too. To find that out, all
// of them are read: once, and again when others have come.
bool SessionDirectories::shares_sessions(const fs::path& older,
                                         const std::string& workspace) const {
  // Listed before the sessions are read, so one that arrives meanwhile makes the next listing
  // differ and is checked then.
  std::vector<fs::path> sessions = directories_in(older);
  {
    const auto unshared = unshared_.lock();
    const auto known = unshared->find(workspace);
    if (known != unshared->end() && known->second == sessions) return false;
  }
  // Of one that is only just made nobody knows yet whose it is.
  const bool is_clear = std::ranges::all_of(
      sessions, [](const fs::path& session) { return fs::exists(session / "metadata.json"); });
  if (shares_legacy_sessions(roots_, workspace)) return true;
  // Only a negative answer is kept, and only when every session had its metadata. The same listing
  // then spares the reading next time.
  if (is_clear) unshared_.lock()->insert_or_assign(workspace, std::move(sessions));
  return false;
}

SessionDirectories::Place SessionDirectories::place_of(const SessionScope& scope) const {
  const bool remote = scope.is_remote();
  // The project's path stands for all its working trees, so they share one directory. On a remote
  // machine the workspace's own path counts.
  const auto& path =
      !remote && scope.project_workspace_path ? scope.project_workspace_path : scope.workspace_path;
  std::vector<fs::path> places;  // the first is the present one, the others are older
  if (path && !is_blank(*path)) {
    const std::string& workspace = *path;
    if (remote) {
      const auto& connection = scope.remote_connection_id;
      // Without a usable host the connection id takes its place, and without either the word
      // "remote".
      const std::string host = is_remote_host(scope.remote_ssh_host)
                                   ? *scope.remote_ssh_host
                                   : connection.value_or("remote");
      const std::string identity = ssh_workspace_identity_host(host, connection);
      places = {remote_project_data(roots_, identity, workspace),
                remote_project_data(roots_, host, workspace),
                older_remote_data(roots_, identity, workspace),
                older_remote_data(roots_, host, workspace)};
    } else {
      follow_project(roots_, workspace, workspace);
      places = {project_data(roots_, workspace), older_project_data(roots_, workspace)};
    }
    for (fs::path& place : places) place /= "sessions";
    auto used = std::ranges::find_if(places, directory_exists);
    if (!remote && used == places.end()) {
      // The project may have come here, and nobody has opened it since.
      for (const std::string& before : workspaces_.former_roots(workspace)) {
        follow_project(roots_, before, workspace);
      }
      used = std::ranges::find_if(places, directory_exists);
    }
    // An older place is in use, and others have sessions there too. After settling, the places are
    // searched again, because the present one may exist by then.
    if (!remote && used != places.end() && used != places.begin() &&
        shares_sessions(*used, workspace)) {
      settle_project_data(roots_, workspace);
      used = std::ranges::find_if(places, directory_exists);
    }
    // The bucket is named after the present place even when an older directory is returned, so the
    // name doesn't depend on which of them exists.
    return {places.front().parent_path().filename(), used == places.end() ? places.front() : *used};
  }

  // Without a path only the id is left: the registry's bucket for it, else one made from the id. A
  // scope with neither shares "default".
  std::string bucket = "default";
  if (scope.workspace_id) {
    const auto known = known_.lock();
    const auto found = known->registry.by_id.find(*scope.workspace_id);
    bucket =
        found != known->registry.by_id.end() ? found->second : bucket_of_id(*scope.workspace_id);
  }
  // Who knew the path earlier has used the runtime directory.
  const fs::path runtime = projects_root(roots_) / bucket / "sessions";
  return {bucket, directory_exists(runtime) ? runtime : root_ / "workspaces" / bucket};
}

void SessionDirectories::remember(const std::string& bucket, const SessionScope& scope) {
  const auto known = known_.lock();
  const auto note = [&](ScopeRegistry::Texts& texts, const std::string& key,
                        const std::string& text) {
    std::string& noted = texts[key];
    // Only real changes are counted, so save has nothing to write when a known scope is remembered
    // again.
    if (noted == text) return;
    noted = text;
    ++known->changes;
  };
  ScopeRegistry& registry = known->registry;
  if (scope.workspace_id) {
    // Noted in both directions: place_of goes from id to bucket, scope_of from bucket to id.
    note(registry.by_id, *scope.workspace_id, bucket);
    note(registry.bucket_ids, bucket, *scope.workspace_id);
  }
  if (scope.workspace_path) {
    note(registry.by_path, path_key(scope), bucket);
    note(registry.bucket_paths, bucket, *scope.workspace_path);
  }
  if (scope.remote_connection_id) {
    note(registry.bucket_remote_connections, bucket, *scope.remote_connection_id);
  }
  if (scope.remote_ssh_host) note(registry.bucket_remote_hosts, bucket, *scope.remote_ssh_host);
}

void SessionDirectories::save() {
  const auto is_saved = [&] {
    const auto known = known_.lock();
    return known->saved == known->changes;
  };
  if (is_saved()) return;
  // Keeps the threads of this process apart, while the file lock below does so for processes.
  // known_ is locked only briefly in between, so lookups needn't wait for the disk.
  const auto alone = saving_.lock();
  if (is_saved()) return;  // by whoever had it before, together with his own
  const fs::path path = root_ / "scopes.json";
  const auto lock = lock_json_file(path);
  std::optional<ScopeRegistry> of_others;
  try {
    of_others = read_json_file<ScopeRegistry>(path);
  } catch (const Failure& failure) {
    // A file that can't be read doesn't stop saving; the new one is then written from memory
    // alone.
    set_aside(path, failure.what());
  }
  Json merged;
  std::uint64_t saved = 0;
  {
    const auto known = known_.lock();
    if (of_others) add_missing(known->registry, *of_others);
    merged = to_json(known->registry);
    // Taken under the same lock as the copy. If `changes` is 5 here and 6 after the write, `saved`
    // becomes 5 and the next save writes again. A failed write leaves it as it was.
    saved = known->changes;
  }
  atomic_write_json(path, merged);
  known_.lock()->saved = saved;
}

fs::path SessionDirectories::of(const SessionScope& scope) {
  Place place = place_of(scope);
  // Only in memory; for_writing also brings it to the file.
  remember(place.bucket, scope);
  return std::move(place.directory);
}

std::vector<fs::path> SessionDirectories::all_of(const SessionScope& scope) {
  std::vector<fs::path> directories = {of(scope)};
  if (!scope.is_remote() || !scope.workspace_path) return directories;
  // The lock lasts for this statement only, since place_of may take it again.
  const auto relatives = relatives_of(known_.lock()->registry, scope);
  for (const SessionScope& relative : relatives) {
    // Asks place_of rather than of, so that looking at a relative doesn't note it in the registry.
    fs::path directory = place_of(relative).directory;
    if (directory_exists(directory)) add_once(directories, std::move(directory));
  }
  return directories;
}

fs::path SessionDirectories::for_writing(const SessionScope& scope) {
  // Has to come before save, which writes what this notes.
  fs::path directory = of(scope);
  save();
  return directory;
}

std::optional<fs::path> SessionDirectories::find(const std::string& session_id,
                                                 const SessionScope& scope) {
  if (session_id.size() > NAME_MAX) return std::nullopt;  // or megabytes are copied for each path
  // A turns directory is enough, so a session whose metadata is absent is found too.
  const auto holds_it = [&](const fs::path& directory) {
    std::error_code ignored;
    const fs::path session = directory / session_id;
    return fs::is_regular_file(session / "metadata.json", ignored) ||
           directory_exists(session / "turns");
  };
  if (scope.names_workspace()) {
    fs::path directory = of(scope);
    if (holds_it(directory)) return directory;
  }
  // The session may turn up under another workspace here, so a caller who cares must compare its
  // record with the scope, as find_native does.
  auto directories = all();
  const auto found = std::ranges::find_if(directories, holds_it);
  return found == directories.end() ? std::nullopt : std::optional(std::move(*found));
}

fs::path SessionDirectories::turn_writers(const fs::path& sessions) const {
  const fs::path projects = projects_root(roots_);
  // Paths are compared by component. Below "/d/projects", "/d/projects/app/sessions" runs through
  // all of `projects` and gets its "turn-writers"; "/d/projects2/app" stops early and gets the one
  // in root_.
  const auto [end, other] = std::ranges::mismatch(projects, sessions);
  return (end == projects.end() ? projects : root_) / "turn-writers";
}

std::vector<fs::path> all_session_directories(const StorageRoots& roots) {
  std::vector<fs::path> directories;
  // In a project the sessions lie one level down, and projects without that directory are left
  // out. Below the user's data the bucket itself holds them.
  for (const fs::path& project : directories_in(projects_root(roots))) {
    if (directory_exists(project / "sessions")) directories.push_back(project / "sessions");
  }
  std::ranges::move(directories_in(roots.user_root / "sessions/workspaces"),
                    std::back_inserter(directories));
  return directories;
}

}  // namespace brask
