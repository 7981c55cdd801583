// The commands with which the user opens directories of other machines as workspaces.
#pragma once

#include "base/files/saved_document.h"
#include "base/rpc/router.h"
#include "ssh/ssh_connections.h"

namespace brask {

// Opened directories of other machines, and the active one among them.
using RemoteWorkspaceList = SavedDocument<RemoteWorkspaces>;

void add_remote_workspace_commands(Router& router, const SshConnections& connections,
                                   RemoteWorkspaceList& workspaces);

}  // namespace brask
