// Requests to chat completions services.
#pragma once

#include "models/wire/model_call.h"

namespace brask {

// What a request says. It differs from vendor to vendor; the conversation stays the same.
Json chat_request(const ModelRequest& request);

}  // namespace brask
