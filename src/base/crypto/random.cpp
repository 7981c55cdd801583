/*
 * Takes random bytes from the kernel and makes version 4 UUIDs of them; new_uuid() is new_hex_id()
 * with hyphens put in.
 */
#include "base/crypto/random.h"

#include <sys/random.h>

#include <cerrno>
#include <system_error>

#include "base/crypto/encoding.h"

namespace brask {

void fill_random(std::span<std::byte> bytes) {
  while (!bytes.empty()) {
    // getrandom() may give fewer bytes than asked, or be interrupted by a signal. In both cases
    // the loop asks again for what is still to be filled.
    const ssize_t count = ::getrandom(bytes.data(), bytes.size(), 0);
    if (count > 0) {
      bytes = bytes.subspan(static_cast<std::size_t>(count));
    } else if (errno != EINTR) {
      throw std::system_error(errno, std::generic_category(), "No random bytes");
    }
  }
}

std::string new_hex_id() {
  auto bytes = random_value<std::array<char, 16>>();
  bytes[6] = static_cast<char>((bytes[6] & 0x0F) | 0x40);  // version 4
  bytes[8] = static_cast<char>((bytes[8] & 0x3F) | 0x80);  // the usual variant
  return to_hex({bytes.data(), bytes.size()});
}

std::string new_uuid() {
  std::string uuid = new_hex_id();
  // Each position counts the hyphens already put in, so the order matters: 13 is 8 + 1 + 4.
  for (const std::size_t at : {8, 13, 18, 23}) uuid.insert(at, 1, '-');
  return uuid;
}

}  // namespace brask
