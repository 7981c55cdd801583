// Requests to services that speak the Messages format.
#pragma once

#include "models/wire/model_call.h"

namespace brask {

Json anthropic_request(const ModelRequest& request);

}  // namespace brask
