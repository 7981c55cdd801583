// Lets a service that makes images make one, to see whether it is set up well.
#pragma once

#include "base/json/json.h"

namespace brask {

// `request` describes the service, or has it as its member "service". Whatever goes wrong is in
// the result, without a word of what the service said.
Json test_image_service(const Json& request, const Json& settings);

}  // namespace brask
