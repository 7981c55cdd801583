/*
 * Hashes a file in blocks of 64 KiB, so that its size doesn't matter for memory; the overload for
 * a path opens it and hands on the descriptor.
 */
#include "base/files/file_digest.h"

#include <fcntl.h>

#include <cerrno>
#include <system_error>

#include "base/async/descriptor.h"
#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"

namespace brask {

std::string file_digest(int descriptor) {
  Sha256 digest;
  std::string block(64 << 10, '\0');
  while (const std::size_t count = read_some(descriptor, block)) {
    // A read may fill just part of the block, and behind that lie older bytes.
    digest.add(std::string_view(block).substr(0, count));
  }
  return to_hex(digest.digest());
}

std::string file_digest(const std::filesystem::path& path) {
  const Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) throw std::system_error(errno, std::generic_category(), path);
  return file_digest(file.get());
}

}  // namespace brask
