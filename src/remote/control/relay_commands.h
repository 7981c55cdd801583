// Commands about the user's other devices.
#pragma once

#include "base/rpc/router.h"
#include "remote/control/relay_bridge.h"

namespace brask {

// "remote_connect_...": how other devices reach this one. `relay` has to outlive the router.
void add_remote_connect_commands(Router& router, RelayBridge& relay);
// "account_...": the devices of the account, and what they do for us.
void add_account_device_commands(Router& router, RelayBridge& relay);
// "peer_...": what the application says of devices that control this one.
void add_peer_commands(Router& router, const RelayBridge& relay);

}  // namespace brask
