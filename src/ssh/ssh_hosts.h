// SshHosts: the machines that are connected by SSH, for the commands that the application has for
// files.
#pragma once

#include "ssh/commands.h"
#include "workspaces/files/remote_host.h"

namespace brask {

class SshHosts : public RemoteHosts {
 public:
  SshHosts(const SshConnections& connections, const RemoteWorkspaceList& workspaces)
      : connections_(connections), workspaces_(workspaces) {}

  std::unique_ptr<const RemoteHost> find(const std::string& connection) const override;
  std::vector<OpenedRemoteDirectory> opened() const override;
  std::string in_home(const std::string& connection, const std::string& path) const override;
  std::vector<std::string> ways_to_machine_of(const std::string& connection) const override {
    return connections_.ways_to_machine_of(connection);
  }

 private:
  const SshConnections& connections_;
  const RemoteWorkspaceList& workspaces_;
};

}  // namespace brask
