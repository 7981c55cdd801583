/*
 * Works out the directory and machine for a session from what the caller's scope, the stored
 * metadata and the workspace catalog say. execution_place() first picks a root, then gathers hints
 * of another machine, then looks for a connection, by id before path. A hint without a connection
 * ends in refuse_remote() and not in a local directory. The smaller checks at the end apply
 * similar tests to a bare scope or to the parameters of a request.
 */
#include "chat/live/execution_place.h"

#include "base/files/is_within.h"
#include "base/json/first_member.h"
#include "base/text/filled.h"
#include "workspaces/catalog/workspace_record.h"
#include "workspaces/files/file_routing.h"

namespace brask {

namespace {

constexpr const char* kRefusal =
    "Remote SSH workspace has no authenticated remote-only native execution port; refusing local "
    "execution";

using Text = std::optional<std::string>;

// The first text that filled() accepts, so an empty entry doesn't hide a later one.
Text first_of(std::initializer_list<Text> texts) {
  for (const Text& text : texts) {
    if (Text said = filled(text)) return said;
  }
  return std::nullopt;
}

}  // namespace

void refuse_remote() { throw Failure(kRefusal); }

// The message is the same as that of refuse_remote(); only the type and `reason` tell the two
// apart.
MachineUnreachable::MachineUnreachable(std::string reason)
    : Failure(kRefusal), reason(std::move(reason)) {}

ExecutionPlace execution_place(const WorkspaceStore& workspaces, const FileRouting& files,
                               const SessionScope& scope,
                               const std::optional<SessionMetadata>& metadata,
                               const std::filesystem::path& scratch) {
  const SessionMetadata stored = metadata.value_or(SessionMetadata());
  auto own = workspaces.find_workspace_any(
      first_of({scope.workspace_id, stored.workspace_id}).value_or(""));
  const auto own_root = [&] { return own ? Text(own->root_path) : Text(); };
  const Text target =
      first_text(stored.execution_target.value_or(Json()), {"rootPath", "root_path"});
  // The root of the workspace comes before the stored path only if the caller named the workspace.
  // With a stored path /x/b, an id in the scope gives that workspace's root, while the same id in
  // the metadata gives /x/b.
  Text root = first_of({scope.workspace_path, scope.workspace_id ? own_root() : Text(),
                        stored.workspace_path, scope.project_workspace_path,
                        stored.project_workspace_path, own_root()});
  Text connection = first_of({scope.remote_connection_id, stored.remote_connection_id});
  bool is_remote = leads_elsewhere(scope) || connection || is_remote_host(stored.remote_ssh_host) ||
                   is_remote_workspace(stored.workspace_id);
  std::optional<FileOwner> known;  // the workspace that an id names
  for (const Text& id : {scope.workspace_id, stored.workspace_id}) {
    // The caller's id goes before the stored one, and neither is looked up when root and
    // connection are both known already.
    if (!known && filled(id) && (!root || !connection)) known = files.find_workspace(*id);
  }
  if (!root && known) root = known->root;
  // The active workspace is a fallback for local sessions only. With a hint of another machine it
  // would put that machine's work into a directory of this one.
  if (!root && !is_remote) {
    own = workspaces.get_active();
    root = own_root();
    if (own) known = files.find_workspace(own->id);
  }
  is_remote |= own && own->has_remote_identity();

  // An id is clear, while a directory of another machine may have the same path. Who names a host
  // means no other that has it.
  const bool is_clear =
      known && root && (known->host.connection || !is_remote) &&
      (root == target || is_within(ownership_key(*root), ownership_key(known->root.value_or(""))));
  // An id settles it only if the root is the session's target or lies within the workspace known
  // by that id. A clear local one leaves the connection empty and also skips the search by path
  // below.
  if (!connection && is_clear) connection = known->host.connection;
  if (!connection && !is_clear && !is_remote_host(scope.remote_ssh_host)) {
    for (const Text& path : {root, target, stored.workspace_path}) {
      // The first path that leads to a connection wins, and relative ones are passed over. A path
      // that fits several machines ends in a Failure.
      if (connection || !path || !path->starts_with('/')) continue;
      connection = files.ownership({{"path", ownership_key(*path)}}).host.connection;
    }
  }
  // A connection found by path alone makes the place remote too, even without any other hint.
  if (is_remote || connection) {
    if (!root) root = target;
    if (!connection || !root) refuse_remote();
    return {{*root, true}, *connection};
  }
  // A target that no longer exists as a directory is passed over for the root, and that for
  // `scratch`.
  if (target && std::filesystem::is_directory(*target)) return {*target, {}, true};
  return {root ? std::filesystem::path(*root) : scratch, {}};
}

bool leads_elsewhere(const SessionScope& scope) {
  return filled(scope.remote_connection_id) || is_remote_host(scope.remote_ssh_host) ||
         is_remote_workspace(scope.workspace_id);
}

// For connections and hosts any value but null counts, even an empty one. Workspace ids count only
// when they have the form of a remote one.
bool names_other_machine(const Json& request) {
  for (const char* name :
       {"remoteConnectionId", "remote_connection_id", "remoteSshHost", "remote_ssh_host"}) {
    if (!request[name].is_null()) return true;
  }
  for (const char* name :
       {"workspaceId", "workspace_id", "projectWorkspaceId", "project_workspace_id"}) {
    if (const auto id = request[name].text(); id && is_remote_workspace(std::string(*id)))
      return true;
  }
  return false;
}

void refuse_other_machines(const Json& request) {
  if (names_other_machine(request)) refuse_remote();
}

}  // namespace brask
