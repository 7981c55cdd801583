// The commands for other machines. Each family stands in the file of its name: add_ssh_commands()
// in ssh_commands.cpp.
#pragma once

#include <string>

#include "base/files/saved_document.h"
#include "base/rpc/router.h"
#include "ssh/ssh_connections.h"

namespace brask {

class RemoteTransfers;

// Connections to them, and their ports.
void add_ssh_commands(Router& router, SshConnections& connections);
// Files and programs there.
void add_remote_file_commands(Router& router, const SshConnections& connections);
void add_remote_transfer_commands(Router& router, const SshConnections& connections,
                                  RemoteTransfers& transfers);

// Directories there that the user has opened as workspaces, and the active one among them.
using RemoteWorkspaceList = SavedDocument<RemoteWorkspaces>;
void add_remote_workspace_commands(Router& router, const SshConnections& connections,
                                   RemoteWorkspaceList& workspaces);

// The connection that a command is about.
inline std::string connection_id(const Call& call) {
  return call.deciding_text("connectionId", "connection_id");
}

}  // namespace brask
