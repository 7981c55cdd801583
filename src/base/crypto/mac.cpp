/*
 * Computes HMAC-SHA-256 codes with OpenSSL and builds key derivation on them: hkdf_sha256() calls
 * hmac_sha256() once to condense the secret, then once more for each 32 bytes of key it has to
 * give. Codes that come from outside are compared in constant time.
 */
#include "base/crypto/mac.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>

#include <limits>
#include <stdexcept>

#include "base/crypto/secret.h"

namespace brask {

std::string hmac_sha256(std::string_view key, std::string_view text) {
  if (key.size() > std::numeric_limits<int>::max()) throw std::length_error("The key is too long");
  std::string code(32, '\0');
  unsigned size = 0;
  // The library takes no key at all for a fault.
  if (!::HMAC(EVP_sha256(), key.empty() ? "" : key.data(), static_cast<int>(key.size()),
              reinterpret_cast<const unsigned char*>(text.data()), text.size(),
              reinterpret_cast<unsigned char*>(code.data()), &size)) {
    throw std::runtime_error("SHA-256 is not available");
  }
  return code;
}

std::string hkdf_sha256(std::string_view secret, std::string_view salt, std::string_view info,
                        std::size_t size) {
  // The number of a block is a single byte counted from 1, so 255 blocks of 32 bytes are the
  // limit.
  if (size > 255 * 32) throw std::length_error("No key is that long");
  const Secret extracted(hmac_sha256(salt, secret));
  std::string key, block;
  for (char number = 1; key.size() < size; ++number) {
    // `block` still holds the code before, empty at first, so each depends on the last. A size of
    // 40 takes two rounds, and resize() cuts their 64 bytes to 40.
    block = hmac_sha256(extracted, block.append(info) + number);
    key += block;
  }
  key.resize(size);
  return key;
}

bool is_same_secret(std::string_view ours, std::string_view sent) {
  return ours.size() == sent.size() && ::CRYPTO_memcmp(ours.data(), sent.data(), ours.size()) == 0;
}

}  // namespace brask
