#include "ssh/ssh_hosts.h"

#include <algorithm>

#include "base/text/fill_in.h"
#include "ssh/remote_files.h"

namespace brask {

std::unique_ptr<const RemoteHost> SshHosts::find(const std::string& connection) const {
  return std::make_unique<RemoteFiles>(connections_.target(connection));
}

std::string SshHosts::in_home(const std::string& connection, const std::string& path) const {
  return path.starts_with('~') ? connections_.connected(connection).in_home(path) : path;
}

std::vector<OpenedRemoteDirectory> SshHosts::opened() const {
  const auto known = workspaces_.get();
  if (!known->active && known->entries.empty()) {
    // A file that can't be read says nothing: its directories would count as those of this machine.
    try {
      read_json_file(workspaces_.path());
    } catch (const Failure& failure) {
      throw Failure(fill_in("Cannot verify workspace ownership in '{}': {}",
                            workspaces_.path().string(), failure.what()));
    }
    return {};
  }
  std::vector<OpenedRemoteDirectory> all;
  const auto saved = connections_.saved();
  const auto add = [&](const RemoteWorkspace& it, bool is_active) {
    const bool is_connected = connections_.find(it.connection_id).has_value();
    // Nobody can mean what the user has forgotten.
    if (!is_active && !is_connected &&
        std::ranges::find(saved, it.connection_id, &SavedConnection::id) == saved.end()) {
      return;
    }
    all.push_back({.workspace_id = it.workspace_id,
                   .connection = it.connection_id,
                   .path = it.remote_path,
                   .is_active = is_active,
                   .is_connected = is_connected});
  };
  if (known->active) add(*known->active, true);
  for (const RemoteWorkspace& it : known->entries) {
    if (!known->active || !known->active->is_at(it.connection_id, it.remote_path)) add(it, false);
  }
  return all;
}

}  // namespace brask
