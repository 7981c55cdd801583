// SHA-256.
#pragma once

#include <string>
#include <string_view>

namespace brask {

// The 32 bytes of the digest.
std::string sha256(std::string_view bytes);

}  // namespace brask
