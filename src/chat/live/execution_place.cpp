#include "chat/live/execution_place.h"

#include <algorithm>

#include "base/files/is_within.h"
#include "base/files/json_file.h"
#include "base/json/first_member.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/utf8.h"
#include "workspaces/catalog/workspace_record.h"
#include "workspaces/files/file_routing.h"

namespace brask {

namespace {

constexpr const char* kRefusal =
    "Remote SSH workspace has no authenticated remote-only native execution port; refusing local "
    "execution";

using Text = std::optional<std::string>;
constexpr MemberNames kConnection = {"connectionId", "connection_id", "remoteConnectionId",
                                     "remote_connection_id"};

Text first_of(std::initializer_list<Text> texts) {
  for (const Text& text : texts) {
    if (Text said = filled(text)) return said;
  }
  return std::nullopt;
}

// A directory of another machine, as the application has written it down.
struct RemoteRecord {
  std::vector<Text> ids;
  Text root;
  Text connection;
};

// In all the places where it does so. Who can't read them doesn't know what is meant for others.
std::vector<RemoteRecord> remote_records(const StorageRoots& roots) {
  std::vector<RemoteRecord> all;
  const auto add = [&](const Json& it, Text key = {}) {
    all.push_back({{std::move(key), first_text(it, {"workspaceId", "id"})},
                   first_text(it, {"remotePath", "rootPath"}),
                   first_text(it, {"connectionId", "connection_id", "remoteConnectionId"})});
  };
  for (const char* name : {"workspace_ext_state.json", "remote_workspaces.json"}) {
    const auto path = roots.user_root / name;
    Json document;
    try {
      document = read_json_file<Json>(path).value_or(Json());
    } catch (const Failure& failure) {
      throw Failure(fill_in("Cannot verify SSH workspace ownership in {}: {}", path.string(),
                            failure.what()));
    }
    if (const JsonObject* records = document["remoteWorkspaces"].object()) {
      for (const auto& [id, record] : *records) add(record, std::string(id));
    }
    if (const Json& active = document["active"]; active.object()) add(active);
    if (const JsonArray* entries = document["entries"].array()) {
      for (const Json& record : *entries) add(record);
    }
  }
  return all;
}

using Records = std::vector<const RemoteRecord*>;

Records with_id(const std::vector<RemoteRecord>& all, const Text& id) {
  Records found;
  for (const RemoteRecord& it : all) {
    if (filled(id) && std::ranges::find(it.ids, id) != it.ids.end()) found.push_back(&it);
  }
  return found;
}

// Those of the innermost directory that the path lies in.
Records around(const std::vector<RemoteRecord>& all, const Text& path) {
  Records innermost;
  std::size_t depth = 0;
  if (!path || !path->starts_with('/')) return innermost;
  for (const RemoteRecord& it : all) {
    if (!it.root || !it.root->starts_with('/')) continue;
    const std::string root = ownership_key(*it.root);
    if (root.size() < depth || !is_within(ownership_key(*path), root)) continue;
    if (root.size() > depth) innermost.clear();
    depth = root.size();
    innermost.push_back(&it);
  }
  return innermost;
}

// Where all of them are. Throws Failure when they are on several machines.
Text connection_of(const Records& records) {
  Text agreed;
  for (const RemoteRecord* it : records) {
    if (!it->connection) continue;
    if (agreed && agreed != it->connection) {
      throw Failure("Ambiguous filesystem host: supply a workspace ID or SSH connection");
    }
    agreed = it->connection;
  }
  return agreed;
}

Text connection_of(const std::optional<WorkspaceInfoDto>& workspace) {
  if (!workspace) return std::nullopt;
  return first_of({first_text(workspace->metadata.value_or(Json()), kConnection),
                   first_text(workspace->identity.value_or(Json()), kConnection),
                   first_text(Json(workspace->others), kConnection)});
}

bool is_elsewhere(const std::optional<WorkspaceInfoDto>& workspace) {
  return workspace && workspace->has_remote_identity();
}

}  // namespace

void refuse_remote() { throw Failure(kRefusal); }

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
  Text root = first_of({scope.workspace_path, scope.workspace_id ? own_root() : Text(),
                        stored.workspace_path, scope.project_workspace_path,
                        stored.project_workspace_path, own_root()});
  const auto all = remote_records(workspaces.roots());
  Records found = with_id(all, scope.workspace_id);
  if (found.empty()) found = with_id(all, stored.workspace_id);
  if (!root && !found.empty()) root = found.front()->root;
  bool is_remote = !found.empty() || leads_elsewhere(scope) ||
                   filled(stored.remote_connection_id) || is_remote_host(stored.remote_ssh_host) ||
                   is_remote_workspace(stored.workspace_id);
  if (!root && !is_remote) {
    own = workspaces.get_active();
    root = own_root();
  }
  is_remote |= is_elsewhere(own);

  // An id is clear, while a directory of another machine may have the same path.
  const bool is_known_here =
      !is_remote && own && root &&
      (root == target || is_within(ownership_key(*root), ownership_key(own->root_path)));
  Text connection =
      first_of({scope.remote_connection_id, stored.remote_connection_id, connection_of(own)});
  // Who names a host means no other that has the same path.
  const bool goes_by_path = !is_known_here && !is_remote_host(scope.remote_ssh_host);
  for (const Text& path : {root, target, stored.workspace_path}) {
    if (goes_by_path && found.empty()) found = around(all, path);
  }
  is_remote |= !found.empty();
  if (!connection) connection = connection_of(found);
  if (!connection && goes_by_path && root) {
    Json request = {{"path", *root}};
    if (own) request["workspaceId"] = own->id;
    connection = files.ownership(request).host.connection;
    is_remote |= connection.has_value();
  }
  if (is_remote) {
    if (!root) root = target;
    if (!connection || !root) refuse_remote();
    return {{*root, true}, *connection};
  }
  if (target && std::filesystem::is_directory(*target)) return {*target, {}};
  return {root ? std::filesystem::path(*root) : scratch, {}};
}

bool leads_elsewhere(const SessionScope& scope) {
  return filled(scope.remote_connection_id) || is_remote_host(scope.remote_ssh_host) ||
         is_remote_workspace(scope.workspace_id);
}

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
