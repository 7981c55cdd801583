// Requests to services that speak the generateContent format.
#pragma once

#include "models/wire/model_call.h"

namespace brask {

Json gemini_request(const ModelRequest& request);

}  // namespace brask
