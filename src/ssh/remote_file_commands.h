// The commands for files and programs on other machines.
#pragma once

#include "base/rpc/router.h"
#include "ssh/remote_transfers.h"
#include "ssh/ssh_connections.h"

namespace brask {

void add_remote_file_commands(Router& router, const SshConnections& connections);
void add_remote_transfer_commands(Router& router, const SshConnections& connections,
                                  RemoteTransfers& transfers);

}  // namespace brask
