/*
 * Decides for each file request whether it runs on this machine or goes to an SSH connection, and
 * under which workspace root. A handler made by add() unwraps the request, finds its owner, writes
 * the owner's root into "workspacePath", and only then forwards the request or takes locks and
 * runs the local command. Owners are looked up in a catalog that is kept until the local
 * workspaces or the remote workspace file change; directories opened on remote hosts are asked for
 * anew each time. Commands that know this machine only use local_path() and local_root(), which
 * refuse a remote owner.
 */
#include "workspaces/files/file_routing.h"

#include <algorithm>
#include <array>
#include <span>
#include <string_view>

#include "base/files/alike_name.h"
#include "base/files/is_within.h"
#include "base/git/tree_lock.h"
#include "base/json/first_member.h"
#include "base/json/path_text.h"
#include "base/json/texts_in.h"
#include "base/text/fill_in.h"
#include "settings/assistant_workspaces.h"
#include "workspaces/catalog/project.h"
#include "workspaces/catalog/renamed_projects.h"
#include "workspaces/files/remote_operations.h"
#include "workspaces/files/save_file.h"

namespace brask {

namespace {

// The order counts: names_machine() skips the first kWorkspaceNames entries. Another name for a
// workspace belongs before "connectionId" and needs that number raised; one for a machine goes
// after it.
constexpr std::array kIdentity = {
    "workspaceId",   "workspace_id",       "workspacePath",        "workspace_path", "connectionId",
    "connection_id", "remoteConnectionId", "remote_connection_id", "remote",         "isRemote",
    "remoteSshHost", "remote_ssh_host",    "controllerLocal"};
constexpr std::size_t kWorkspaceNames = 4;  // the others say on which machine it is

// How commands that work on this machine only say so, unless they say it like all others.
struct LocalCommandTexts {
  std::string_view command;
  // May hold one "{}" for the command's name; local_owner() fills it in only where it is present.
  const char* not_here;
  const char* no_workspace;
};
constexpr const char* kNoProvider = "'{}' requires a remote workspace provider for SSH paths";
constexpr const char* kNoIndex = "Quarrix is not supported for remote workspaces";
constexpr const char* kNoRoot =
    "Unable to resolve workspace root: provide 'workspaceId' or 'workspacePath'";
// The entry with the empty command matches everything, so it must stay last. texts_of() also
// relies on it to find an entry at all, as it doesn't check for the end.
constexpr LocalCommandTexts kTexts[] = {
    {"workspace_file_upload", kNoProvider, "No active workspace"},
    {"start_search_filenames_stream", kNoProvider, "No active workspace"},
    {"start_search_file_contents_stream", kNoProvider, "No active workspace"},
    {"search_get_repo_status", kNoIndex, kNoRoot},
    {"search_build_index", kNoIndex, kNoRoot},
    {"search_rebuild_index", kNoIndex, kNoRoot},
    {"", "'{}' is not supported for SSH workspaces", kNoRoot},
};

const LocalCommandTexts& texts_of(std::string_view command) {
  return *std::ranges::find_if(
      kTexts, [&](const auto& it) { return it.command == command || it.command.empty(); });
}

// The application says so when it means this machine.
void read_empty_connection(Json& request) {
  // {"remoteConnectionId": ""} becomes {"remote": false}. A "remote" that is there with anything
  // but false contradicts this and is refused.
  const Json* connection = request.find("remoteConnectionId");
  if (!connection || connection->text() != "") return;
  const Json* remote = request.find("remote");
  if (remote && remote->boolean() != false) throw Failure("Conflicting directory host");
  request.object()->erase("remoteConnectionId");
  request.set("remote", false);
}

// A chat may work in one, and its files belong to the same workspace.
bool is_other_tree(const std::string& root, const std::string& directory) {
  // With an error code a missing or unreadable directory just gives false. One inside the root is
  // no other tree, so is_part_of() is asked only about directories outside it.
  std::error_code error;
  return std::filesystem::is_directory(directory, error) &&
         !is_within(ownership_key(directory), ownership_key(root)) &&
         is_part_of({.root = root}, directory);
}

// What a request says of its workspace and its machine. Those commands that read their parameters
// more leniently get members that say nothing.
Json identity_of(const Json& request) {
  JsonObject said;
  // The "-" stands in for values that aren't text, so that a false isn't dropped as blank:
  // {"workspaceId": "", "isRemote": false, "path": "a"} gives {"isRemote": false}.
  for (const char* name : kIdentity) {
    const Json& value = request[name];
    if (!value.is_null() && !is_blank(value.text().value_or("-"))) said.set(name, value);
  }
  return said;
}

// The order of requests holds in one window only. In another one git may be about to replace all
// files of a working tree, and what is saved there meanwhile would be lost.
std::vector<FileLock> lock_trees(const Json& request, const Taking::Names& names) {
  std::vector<std::filesystem::path> places;
  const std::filesystem::path workspace(request["workspacePath"].text().value_or(""));
  for (const std::string_view name : names) {
    const Json& value = request[name];
    // A member may hold one path or a list of them.
    for (const std::string& path :
         value.text() ? std::vector{std::string(*value.text())} : texts_in(value)) {
      // Joining keeps an absolute path as it is. With the workspace "/w", "a.txt" gives "/w/a.txt"
      // and "/x/b" stays "/x/b"; without a workspace "a.txt" stays relative, names no known place
      // and gets no lock.
      if ((workspace / path).is_absolute()) places.push_back(workspace / path);
    }
  }
  return lock_to_save(places);
}

std::vector<OpenedRemoteDirectory> opened_on(const RemoteHosts* hosts) {
  return hosts ? hosts->opened() : std::vector<OpenedRemoteDirectory>();
}

// It is the presence of a member that counts, not its value: {"isRemote": false} names a machine
// too.
bool names_machine(const Json& identity) {
  return std::ranges::any_of(std::span(kIdentity).subspan(kWorkspaceNames),
                             [&](const char* name) { return identity.find(name); });
}

}  // namespace

FileRouting::Catalog FileRouting::catalog() const {
  const auto workspaces = workspaces_.catalog_snapshot();
  // Taken before the file is read. If the file changes in between, the older stamp is kept with
  // the newer content, and the next call merely builds again; the other way round, old content
  // would pass as current.
  const auto stamp = json_file_stamp(remote_.path());
  if (const auto known = known_.lock();
      known->catalog && known->workspaces == workspaces && known->remote == stamp) {
    return known->catalog;
  }
  // Not by get(), for which a file that can't be read says nothing: its workspaces would count
  // as directories of this machine.
  std::optional<WorkspaceExtPersistedState> remote;
  FileCatalog catalog;
  try {
    remote = read_json_file<WorkspaceExtPersistedState>(remote_.path());
  } catch (const Failure& failure) {
    // The catalog stays usable for what is known, and carries the fault for lookups that find
    // nothing.
    catalog.lacks_some(fill_in("Cannot verify workspace ownership in '{}': {}",
                               remote_.path().string(), failure.what()));
  }
  for (const auto& [id, record] : workspaces->workspaces) catalog.add(id, to_json(record), false);
  // The files of assistants are here, also while a directory around them is open elsewhere.
  const std::string assistants = assistant_workspace_base_dir(workspaces_.roots());
  catalog.add("", {{"rootPath", assistants}}, false);
  if (remote) {
    for (const auto& [id, record] : remote->remote_workspaces) catalog.add(id, record, true);
  }
  // The lock isn't held while building, so two threads may both do the work; the later one's
  // catalog is kept, and each returns its own.
  Known now{workspaces, stamp, std::make_shared<const FileCatalog>(std::move(catalog))};
  Catalog result = now.catalog;
  *known_.lock() = std::move(now);
  return result;
}

// The catalog goes before opened directories. Nothing is returned only when the catalog is
// complete; with a fault the id might be in the file that couldn't be read, so that is thrown
// instead of "not found".
std::optional<FileOwner> FileRouting::find_workspace(const std::string& id) const {
  const auto known = catalog();
  if (known->has_workspace(id)) return known->resolve({{"workspaceId", id}});
  const auto opened = opened_on(hosts_);
  const auto found = std::ranges::find(opened, id, &OpenedRemoteDirectory::workspace_id);
  if (found == opened.end()) {
    if (known->fault()) throw Failure(*known->fault());
    return std::nullopt;
  }
  return FileOwner{{found->connection}, found->path};
}

std::vector<KnownWorkspace> FileRouting::workspaces_around(const std::string& connection,
                                                           const std::string& directory) const {
  if (connection.empty()) return catalog()->around({}, directory);
  // A copy, since the kept catalog is shared and opened directories may be gone by the next call.
  FileCatalog all = *catalog();
  for (const OpenedRemoteDirectory& it : opened_on(hosts_)) {
    if (it.connection != connection || !it.workspace_id) continue;
    all.add(*it.workspace_id, {{"rootPath", it.path}, {"connectionId", it.connection}}, true);
  }
  return all.around({connection}, directory);
}

std::shared_ptr<void> FileRouting::note_writing(
    const std::vector<std::filesystem::path>& places) const {
  // Comes first, so that nothing is noted as being written if this throws.
  require_projects_around(workspaces_, places);
  return note_writing_(places);
}

// Gives the target of a symbolic link if that lies in the project around the link, otherwise the
// path itself, as for plain and missing files.
std::filesystem::path FileRouting::file_to_write(const std::filesystem::path& path) const {
  std::error_code error;
  if (!std::filesystem::is_symlink(path, error)) return path;
  const auto projects = workspaces_around("", path.parent_path());
  // What it names may not be there yet.
  constexpr int kMostLinks = 40;  // as the system follows
  std::filesystem::path named = path;
  // One link at a time, so that a chain can end at a missing file: with "/p/a" to "b" and "b" to a
  // missing "c", `named` becomes "/p/b", then "/p/c". A relative target counts from the link's own
  // directory, an absolute one replaces it.
  for (int links = 0; !error && std::filesystem::is_symlink(named, error); ++links) {
    if (links == kMostLinks) return path;
    const auto target = std::filesystem::read_symlink(named, error);
    if (!error) named = std::filesystem::weakly_canonical(named.parent_path() / target, error);
  }
  if (projects.empty() || named == path) return path;
  // The root must have its links resolved like `named`, or a project reached through a link
  // wouldn't contain its own files. The call also sets `error` anew, so what the loop left there
  // doesn't count below.
  const auto project = std::filesystem::canonical(projects.front().root, error);
  return !error && is_within(named, project) ? named : path;
}

// Opened directories extend the catalog for this one request and don't get into the kept one.
// Without any, the kept one answers directly.
FileOwner FileRouting::ownership(const Json& request) const {
  const auto known = catalog();
  const auto opened = opened_on(hosts_);
  return opened.empty()
             ? known->resolve(request, is_other_tree)
             : known
                   ->with_opened(opened, request, assistant_workspace_base_dir(workspaces_.roots()))
                   .resolve(request, is_other_tree);
}

// Null means this machine; a connection without any hosts to look it up in is a failure, so
// callers can't take it for local.
std::unique_ptr<const RemoteHost> FileRouting::machine_of(const Json& request) const {
  const auto connection = ownership(request).host.connection;
  if (!connection) return nullptr;
  if (!hosts_) throw Failure(fill_in("SSH connection '{}' is not connected", *connection));
  return hosts_->find(*connection);
}

Json FileRouting::call_remote(const std::string& command, const Json& request,
                              const std::string& connection) const {
  // Outside the try, so a failure to make the operation from the request isn't reported as one of
  // the connection.
  const RemoteOperation operation = remote_operation(command, request);
  try {
    if (!hosts_) throw Failure(fill_in("SSH connection '{}' is not connected", connection));
    return operation(*hosts_->find(connection));
  } catch (const FileConflict&) {
    throw;  // the editor goes by its text
  } catch (const Failure& failure) {
    throw Failure(fill_in("SSH '{}': {}", connection, failure.what()));
  }
}

FileOwner FileRouting::local_owner(const std::string& command, const Json& params,
                                   const std::optional<std::string>& path) const {
  Json request = identity_of(params);
  // identity_of() leaves out the path, which may be all that tells the owner.
  if (path) request.set("path", *path);
  // An unknown id is forgiven only if the request also names an existing directory here and the id
  // isn't a remote one. With the id "gone" and an existing "/w" as "workspacePath", the id is
  // dropped and "/w" decides.
  const auto id = first_text(request, {"workspaceId", "workspace_id"});
  if (id && !find_workspace(*id)) {
    // The current workspace would be a wrong one.
    std::error_code error;
    const auto directory = first_path(request, {"workspacePath", "workspace_path", "path"});
    if (is_remote_workspace(id) || !directory ||
        !std::filesystem::is_directory(*directory, error)) {
      throw Failure(fill_in("Workspace not found: '{}'", *id));
    }
    for (const char* name : {"workspaceId", "workspace_id"}) request.object()->erase(name);
  }
  if (!names_machine(request)) {
    // These commands know this machine only. So a path that is a workspace here counts as such,
    // also when another machine has one of the same name.
    Json here = request;
    here.set("isRemote", false);
    try {
      return ownership(here);
    } catch (const Failure&) {
      // There is none, and it is found out below what stands in the way.
    }
  }
  // Asked without the added "isRemote", this finds a remote owner, refused below in the command's
  // own words, or throws the failure that fits the request as it was sent.
  FileOwner owner = ownership(request);
  if (owner.host.connection) {
    const std::string text = texts_of(command).not_here;
    throw Failure(text.find("{}") == text.npos ? text : fill_in(text, command));
  }
  return owner;
}

// A relative path counts from the owner's root, an absolute one stays as it is. `names` must not
// be empty, as its first entry is the one shown when the path is missing.
std::filesystem::path FileRouting::local_path(const std::string& command, const Json& params,
                                              MemberNames names) const {
  const auto path = first_path(params, names);
  if (!path) throw Failure(fill_in("Missing '{}' parameter", *names.begin()));
  return named_on_disk(local_owner(command, params, path).root.value_or("") /
                       std::filesystem::path(*path));
}

// Without a path and an id, the current workspace is meant. An id gives the workspace's root, a
// path alone gives that path: for "/w/src" in the workspace "/w" the result is "/w" with the id
// and "/w/src" without.
std::filesystem::path FileRouting::local_root(const std::string& command, const Json& params,
                                              MemberNames path_names) const {
  const auto path = first_path(params, path_names);
  const bool names_workspace = first_text(params, {"workspaceId", "workspace_id"}).has_value();
  if (!path && !names_workspace) {
    const auto known = workspaces_.catalog_snapshot();
    const auto* record = known->current();
    if (!record) throw Failure(texts_of(command).no_workspace);
    Json request = identity_of(params);
    request.set("workspaceId", record->id);
    return local_owner(command, request, {}).root.value();
  }
  const FileOwner owner = local_owner(command, params, path);
  return named_on_disk(names_workspace && owner.root ? *owner.root : path.value());
}

// The handlers hold `this`, so this object must outlive their use by the router.
void FileRouting::add(Router& router, std::initializer_list<const char*> names,
                      const Taking& taking, LocalCommand command) const {
  for (const std::string name : names) {
    router.add(name, taking, [this, name, taking, command](Call& call) {
      Json request = unwrap_file_request(call.raw_params());
      if (name == "get_directory_children") read_empty_connection(request);
      const FileOwner owner = ownership(request);
      const auto& connection = owner.host.connection;
      if (owner.root) {
        if (!connection && !owner.root->starts_with('/')) {
          throw Failure("Invalid local workspace root");
        }
        // Replaces what the caller sent, so that remote operations, locks and local commands all
        // start from the resolved root. It has to come before lock_trees(), which joins relative
        // paths to it.
        request.set("workspacePath", *owner.root);
      }
      if (connection) return call_remote(name, request, *connection);
      // Held until the command has returned. Remote requests have left by now and take no locks
      // here.
      const auto locks =
          taking.changes_files ? lock_trees(request, taking.files) : std::vector<FileLock>();
      return command(request, call.events());
    });
  }
}

// A request without "request" is returned as it is. From around a nested one only the kIdentity
// members are taken in: {"request": {"path": "a"}, "workspaceId": "w", "x": 1} gives {"path": "a",
// "workspaceId": "w"}. The same member on both levels must have equal values.
Json unwrap_file_request(const Json& params) {
  if (!params.object()) throw Failure("Invalid file request");
  const Json* inner = params.find("request");
  if (!inner) return params;
  if (!inner->object() || inner->find("request")) throw Failure("Invalid nested file request");
  Json request = *inner;
  for (const char* name : kIdentity) {
    const Json* around = params.find(name);
    if (!around) continue;
    const Json* inside = request.find(name);
    if (inside && *inside != *around) {
      throw Failure(fill_in("Conflicting outer and inner '{}'", name));
    }
    request.set(name, *around);
  }
  return request;
}

std::filesystem::path resolve_local_path(std::string_view path,
                                         const std::optional<std::string>& workspace) {
  if (is_blank(path)) throw Failure("Invalid local file path");
  // Without this check a relative path would be looked up from the directory the process runs in.
  // "a.txt" needs a workspace like "/w" and gives "/w/a.txt"; "/x/b" needs none and ignores it.
  if (!path.starts_with('/') && (!workspace || !workspace->starts_with('/'))) {
    throw Failure("Relative file path requires an absolute workspace root");
  }
  return picked_on_disk(std::filesystem::path(workspace.value_or("")) / path);
}

// For commands run by add(), "workspacePath" already holds the owner's root, if there is one. An
// empty `shown_name` means that the first of `names` is shown in the failure.
std::filesystem::path required_local_path(const Json& request, MemberNames names,
                                          std::string_view shown_name) {
  const auto path = deciding_path(request, names);
  if (!path) {
    throw Failure(
        fill_in("Missing '{}' parameter", shown_name.empty() ? *names.begin() : shown_name));
  }
  return resolve_local_path(*path, deciding_path(request, {"workspacePath", "workspace_path"}));
}

}  // namespace brask
