#include "ssh/connection_records.h"

#include "base/json/record_code.h"
#include "settings/workspace_keys.h"
#include "workspaces/files/remote_host.h"

template struct brask::RecordCode<brask::SshConnectionConfig>;
template struct brask::RecordCode<brask::SavedConnection>;
template struct brask::RecordCode<brask::ServerInfo>;
template struct brask::RecordCode<brask::SshConnectionResult>;
template struct brask::RecordCode<brask::RemoteWorkspaces>;
template struct brask::RecordCode<brask::RemoteWorkspace>;
template struct brask::RecordCode<brask::RemoteFileEntry>;
template struct brask::RecordCode<brask::PortForwardRequest>;
template struct brask::RecordCode<brask::PortForward>;

namespace brask {

bool RemoteWorkspace::is_at(std::string_view connection, std::string_view path) const {
  return connection_id == connection &&
         normalize_remote_workspace_path(remote_path) == normalize_remote_workspace_path(path);
}

}  // namespace brask
