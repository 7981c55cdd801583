// The commands for machines that the user reaches over SSH: connections to them, and their ports.
#pragma once

#include "base/rpc/router.h"
#include "ssh/ssh_connections.h"

namespace brask {

void add_ssh_commands(Router& router, SshConnections& connections);

// The connection that a command is about.
inline std::string connection_id(const Call& call) {
  return call.deciding_text("connectionId", "connection_id");
}

}  // namespace brask
