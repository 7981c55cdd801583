// Base64 as applications send it.
#pragma once

#include <string>
#include <string_view>

namespace brask {

// White space doesn't count, both alphabets will do, and the padding may be missing. Throws
// Failure for anything else.
std::string from_lenient_base64(std::string_view text);

}  // namespace brask
