// The bytes that a request brings along: as numbers, as base64 or as a text.
#pragma once

#include <string>

#include "base/json/json.h"

namespace brask {

// Throws Failure when there are none, or they make no sense.
std::string read_content_bytes(const Json& params);

}  // namespace brask
