// "net.fetch": a request to a host that the Spark may reach, and never into a local network.
#pragma once

#include "sparks/host_calls/host_call.h"

namespace brask {

Json call_net(const HostPolicy& policy, std::string_view operation, const Json& params);

}  // namespace brask
