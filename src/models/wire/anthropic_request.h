// Requests to services that speak the Messages format.
#pragma once

#include "models/wire/model_call.h"

namespace brask {

Json anthropic_request(const ModelRequest& request);

// With a budget for thoughts the service refuses a conversation that goes on behind results of
// tools when the reply before these doesn't begin with a thought. It has none where another account
// or model has given that reply, or has answered without.
void leave_out_impossible_thinking(JsonObject& body);

}  // namespace brask
