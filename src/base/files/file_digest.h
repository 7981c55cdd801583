// file_digest: the SHA-256 of a file that may be too large for the memory.
#pragma once

#include <string>

#include "base/async/descriptor.h"
#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"

namespace brask {

// Of what the descriptor still has to give, in hexadecimal digits. Throws std::system_error.
inline std::string file_digest(int descriptor) {
  Sha256 digest;
  std::string block(64 << 10, '\0');
  while (const std::size_t count = read_some(descriptor, block)) {
    digest.add(std::string_view(block).substr(0, count));
  }
  return to_hex(digest.digest());
}

}  // namespace brask
