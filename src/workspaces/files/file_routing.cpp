#include "workspaces/files/file_routing.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "base/json/first_member.h"
#include "base/text/fill_in.h"
#include "base/text/utf8.h"
#include "settings/assistant_workspaces.h"
#include "workspaces/files/remote_operations.h"
#include "workspaces/files/save_file.h"

namespace brask {

namespace {

constexpr std::array kIdentity = {
    "workspaceId",   "workspace_id",       "workspacePath",        "workspace_path", "connectionId",
    "connection_id", "remoteConnectionId", "remote_connection_id", "remote",         "isRemote",
    "remoteSshHost", "remote_ssh_host",    "controllerLocal"};

// How commands that work on this machine only say so, unless they say it like all others.
struct LocalCommandTexts {
  std::string_view command;
  const char* not_here;
  const char* no_workspace;
};
constexpr const char* kNoProvider = "'{}' requires a remote workspace provider for SSH paths";
constexpr const char* kNoIndex = "Quarrix is not supported for remote workspaces";
constexpr const char* kNoRoot =
    "Unable to resolve workspace root: provide 'workspaceId' or 'workspacePath'";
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
  const Json* connection = request.find("remoteConnectionId");
  if (!connection || connection->text() != "") return;
  const Json* remote = request.find("remote");
  if (remote && remote->boolean() != false) throw Failure("Conflicting directory host");
  request.object()->erase("remoteConnectionId");
  request.set("remote", false);
}

}  // namespace

FileRouting::Catalog FileRouting::catalog() const {
  const auto workspaces = workspaces_.catalog_snapshot();
  const auto stamp = json_file_stamp(remote_.path());
  if (const auto known = known_.lock();
      known->catalog && known->workspaces == workspaces && known->remote == stamp) {
    return known->catalog;
  }
  // Not by get(), for which a file that can't be read says nothing: its workspaces would count
  // as directories of this machine.
  std::optional<WorkspaceExtPersistedState> remote;
  try {
    remote = read_json_file<WorkspaceExtPersistedState>(remote_.path());
  } catch (const Failure& failure) {
    throw Failure(fill_in("Cannot verify workspace ownership in '{}': {}", remote_.path().string(),
                          failure.what()));
  }
  FileCatalog catalog;
  for (const auto& [id, record] : workspaces->workspaces) catalog.add(id, to_json(record), false);
  // The files of assistants are here, also while a directory around them is open elsewhere.
  const std::string assistants = assistant_workspace_base_dir(workspaces_.roots());
  catalog.add("", {{"rootPath", assistants}}, false);
  if (remote) {
    for (const auto& [id, record] : remote->remote_workspaces) catalog.add(id, record, true);
  }
  Known now{workspaces, stamp, std::make_shared<const FileCatalog>(std::move(catalog))};
  Catalog result = now.catalog;
  *known_.lock() = std::move(now);
  return result;
}

std::optional<FileOwner> FileRouting::find_workspace(const std::string& id) const {
  const auto known = catalog();
  if (known->has_workspace(id)) return known->resolve({{"workspaceId", id}});
  const auto opened = hosts_ ? hosts_->opened() : std::vector<OpenedRemoteDirectory>();
  const auto found = std::ranges::find(opened, id, &OpenedRemoteDirectory::workspace_id);
  if (found == opened.end()) return std::nullopt;
  return FileOwner{{found->connection}, found->path};
}

FileOwner FileRouting::ownership(const Json& request) const {
  const auto known = catalog();
  const auto opened = hosts_ ? hosts_->opened() : std::vector<OpenedRemoteDirectory>();
  return opened.empty()
             ? known->resolve(request)
             : known
                   ->with_opened(opened, request, assistant_workspace_base_dir(workspaces_.roots()))
                   .resolve(request);
}

std::unique_ptr<const RemoteHost> FileRouting::machine_of(const Json& request) const {
  const auto connection = ownership(request).host.connection;
  if (!connection) return nullptr;
  if (!hosts_) throw Failure(fill_in("SSH connection '{}' is not connected", *connection));
  return hosts_->find(*connection);
}

Json FileRouting::call_remote(const std::string& command, const Json& request,
                              const std::string& connection) const {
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

void FileRouting::ensure_local(const std::string& command,
                               const std::optional<std::string>& workspace_id,
                               const std::filesystem::path& path) const {
  Json request = {{"path", to_utf8(path.native())}};
  if (workspace_id && catalog()->has_workspace(*workspace_id)) {
    request.set("workspaceId", *workspace_id);
  }
  // These commands know this machine only. So a path that is a workspace here counts as such, also
  // when another machine has one of the same name.
  Json here = request;
  here.set("isRemote", false);
  try {
    return void(ownership(here));
  } catch (const Failure&) {
    // There is none, and it is found out below what stands in the way.
  }
  if (ownership(request).host.connection) {
    const std::string text = texts_of(command).not_here;
    throw Failure(text.find("{}") == text.npos ? text : fill_in(text, command));
  }
}

std::filesystem::path FileRouting::local_path(const std::string& command, const Json& params,
                                              MemberNames names) const {
  const auto path = first_text(params, names);
  if (!path) throw Failure(fill_in("Missing '{}' parameter", *names.begin()));
  const auto id = first_text(params, {"workspaceId", "workspace_id"});
  std::filesystem::path workspace =
      first_text(params, {"workspacePath", "workspace_path"}).value_or("");
  if (id) {
    const auto known = workspaces_.catalog_snapshot();
    if (const auto* record = known->find(*id)) workspace = record->root_path;
  }
  const std::filesystem::path place = workspace / *path;
  ensure_local(command, id, place);
  return place;
}

std::filesystem::path FileRouting::local_root(const std::string& command, const Json& params,
                                              MemberNames path_names) const {
  const auto id = first_text(params, {"workspaceId", "workspace_id"});
  const auto path = first_text(params, path_names);
  const auto known = workspaces_.catalog_snapshot();
  std::string root;
  if (const auto* record = id ? known->find(*id) : path ? nullptr : known->current()) {
    root = record->root_path;
  } else if (path) {
    root = *path;
  } else if (id && !catalog()->has_workspace(*id)) {
    // The current workspace would be a wrong one.
    throw Failure(fill_in("Workspace not found: '{}'", *id));
  } else if (!id) {
    throw Failure(texts_of(command).no_workspace);
  }
  ensure_local(command, id, root);
  return root;
}

void FileRouting::add(Router& router, std::initializer_list<const char*> names,
                      const Taking& taking, LocalCommand command) const {
  for (const std::string name : names) {
    router.add(name, taking, [this, name, command](Call& call) {
      Json request = unwrap_file_request(call.raw_params());
      if (name == "get_directory_children") read_empty_connection(request);
      const FileOwner owner = ownership(request);
      const auto& connection = owner.host.connection;
      if (owner.root) {
        if (!connection && !owner.root->starts_with('/')) {
          throw Failure("Invalid local workspace root");
        }
        request.set("workspacePath", *owner.root);
      }
      if (connection) return call_remote(name, request, *connection);
      return command(request, call.events());
    });
  }
}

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
  if (path.starts_with('/')) return path;
  if (is_blank(path)) throw Failure("Invalid local file path");
  if (!workspace || !workspace->starts_with('/')) {
    throw Failure("Relative file path requires an absolute workspace root");
  }
  return std::filesystem::path(*workspace) / path;
}

std::filesystem::path required_local_path(const Json& request, MemberNames names,
                                          std::string_view shown_name) {
  const auto path = filled_deciding_text(request, names);
  if (!path) {
    throw Failure(
        fill_in("Missing '{}' parameter", shown_name.empty() ? *names.begin() : shown_name));
  }
  return resolve_local_path(*path,
                            filled_deciding_text(request, {"workspacePath", "workspace_path"}));
}

}  // namespace brask
