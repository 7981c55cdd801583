// With these the user manages other machines, and reaches their files, commands and ports.
#pragma once

#include "base/rpc/router.h"
#include "ssh/remote_transfers.h"
#include "ssh/ssh_connections.h"

namespace brask {

// Opened directories of other machines, and the active one among them.
using RemoteWorkspaceList = SavedDocument<RemoteWorkspaces>;

void add_ssh_commands(Router& router, SshConnections& connections);
void add_remote_file_commands(Router& router, const SshConnections& connections);
void add_remote_transfer_commands(Router& router, const SshConnections& connections,
                                  RemoteTransfers& transfers);
void add_remote_workspace_commands(Router& router, const SshConnections& connections,
                                   RemoteWorkspaceList& workspaces);

}  // namespace brask
