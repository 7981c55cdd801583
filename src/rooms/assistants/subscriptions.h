// How cloud assistants say where they want to be woken. That the place is theirs they have to show
// first.
#pragma once

#include "rooms/assistants/tavel_bridge.h"

namespace brask {

// Both throw JsonRpcError.
Json subscribe_assistant(TavelBridge& bridge, const TavelEndpointRecord& endpoint,
                         const Json& params);
Json unsubscribe_assistant(TavelBridge& bridge, const TavelEndpointRecord& endpoint,
                           const Json& params);

}  // namespace brask
