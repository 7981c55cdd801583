#include "chat/live/execution_place.h"

#include <algorithm>

#include "base/files/is_within.h"
#include "base/files/json_file.h"
#include "base/json/first_member.h"
#include "base/text/fill_in.h"
#include "base/text/utf8.h"
#include "workspaces/files/file_routing.h"

namespace brask {

namespace {

using Text = std::optional<std::string>;
constexpr MemberNames kConnection = {"connectionId", "connection_id", "remoteConnectionId",
                                     "remote_connection_id"};

bool says_something(const Text& text) { return text && !is_blank(*text); }

Text first_of(std::initializer_list<Text> texts) {
  const auto found = std::ranges::find_if(texts, says_something);
  return found == texts.end() ? std::nullopt : Text(trim(**found));
}

bool is_remote_id(const Text& workspace_id) {
  return workspace_id && trim(*workspace_id).starts_with("remote-ws-");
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

void refuse_remote() {
  throw Failure(
      "Remote SSH workspace has no authenticated remote-only native execution port; refusing "
      "local execution");
}

ExecutionPlace execution_place(const WorkspaceStore& workspaces, const SessionScope& scope,
                               const std::optional<SessionMetadata>& metadata,
                               const std::filesystem::path& scratch) {
  const SessionMetadata stored = metadata.value_or(SessionMetadata());
  const auto by_id = workspaces.find_workspace_any(scope.workspace_id.value_or(""));
  const auto by_path = workspaces.find_workspace_by_path(scope.workspace_path.value_or(""));
  const Text target =
      first_text(stored.execution_target.value_or(Json()), {"rootPath", "root_path"});
  Text root = first_of({scope.workspace_path, by_id ? Text(by_id->root_path) : Text(),
                        stored.workspace_path, scope.project_workspace_path,
                        stored.project_workspace_path});
  const auto active = root ? std::nullopt : workspaces.get_active();
  if (active) root = active->root_path;

  bool is_remote = leads_elsewhere(scope) || says_something(stored.remote_connection_id) ||
                   is_remote_host(stored.remote_ssh_host) || is_remote_id(stored.workspace_id) ||
                   is_elsewhere(by_id) || is_elsewhere(by_path) || is_elsewhere(active);
  Text connection = first_of({scope.remote_connection_id, stored.remote_connection_id,
                              connection_of(by_id), connection_of(by_path), connection_of(active)});
  for (const RemoteRecord& it : remote_records(workspaces.roots())) {
    const auto is_its_id = [&](const Text& id) {
      return says_something(id) && std::ranges::find(it.ids, id) != it.ids.end();
    };
    // The workspace that the caller names may be a local one of the same path.
    const auto is_inside = [&](const Text& path) {
      return path && it.root && it.root->starts_with('/') && path->starts_with('/') &&
             !(by_id && !is_elsewhere(by_id) && *path == by_id->root_path) &&
             is_within(ownership_key(*path), ownership_key(*it.root));
    };
    if (!is_its_id(scope.workspace_id) && !is_its_id(stored.workspace_id) && !is_inside(root) &&
        !is_inside(target) && !is_inside(stored.workspace_path)) {
      continue;
    }
    is_remote = true;
    if (!connection) connection = it.connection;
    if (!root) root = it.root;
  }
  if (is_remote) {
    if (!root) root = target;
    if (!connection || !root) refuse_remote();
    return {{*root, true}, *connection};
  }
  if (target && std::filesystem::is_directory(*target)) return {*target, {}};
  if (!root) return {scratch, {}};

  const WorkspaceExtState written_down(workspace_ext_state_path(workspaces.roots()));
  Json request = {{"path", *root}};
  if (by_id) request["workspaceId"] = by_id->id;
  const auto owner = FileRouting(workspaces, written_down).ownership(request);
  if (owner.host.connection) return {{*root, true}, *owner.host.connection};
  return {*root, {}};
}

bool leads_elsewhere(const SessionScope& scope) {
  return says_something(scope.remote_connection_id) || is_remote_host(scope.remote_ssh_host) ||
         is_remote_id(scope.workspace_id);
}

bool names_other_machine(const Json& request) {
  for (const char* name :
       {"remoteConnectionId", "remote_connection_id", "remoteSshHost", "remote_ssh_host"}) {
    if (!request[name].is_null()) return true;
  }
  for (const char* name :
       {"workspaceId", "workspace_id", "projectWorkspaceId", "project_workspace_id"}) {
    if (const auto id = request[name].text(); id && is_remote_id(std::string(*id))) return true;
  }
  return false;
}

void refuse_other_machines(const Json& request) {
  if (names_other_machine(request)) refuse_remote();
}

}  // namespace brask
