// Requests to Responses services.
#pragma once

#include "models/wire/model_call.h"

namespace brask {

Json responses_request(const ModelRequest& request);

}  // namespace brask
