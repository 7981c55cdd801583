// The bytes that a request brings along: as numbers, as base64 or as a text.
#pragma once

#include <string>
#include <string_view>

#include "base/json/json.h"

namespace brask {

// Throws Failure when there are none, or they make no sense.
std::string read_content_bytes(const Json& params);

// Both alphabets, mixed if need be; white space doesn't count, and padding may be missing.
std::string decode_lenient_base64(std::string_view text);

}  // namespace brask
