// Where the user can send jobs, and what he finds there. The answers are for the application.
#pragma once

#include "remote/control/relay_bridge.h"
#include "remote/dispatch/dispatch_records.h"
#include "ssh/ssh_connections.h"

namespace brask {

// This machine, then the machines that the user has saved, then the other devices of his account
// unless it's about SSH only.
JsonArray list_dispatch_targets(const SshConnections& ssh, RelayBridge& relay, bool ssh_only);

// What a machine can do, and what lies at the path of the target's workspace. What is wrong with
// the machine is part of the answer; throws Failure when nobody can tell.
Json probe_dispatch_target(const DispatchTarget& target, const SshConnections& ssh,
                           RelayBridge& relay);

}  // namespace brask
