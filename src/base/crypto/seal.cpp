/*
 * Encrypts and decrypts whole texts with AES-256-GCM through OpenSSL. Both directions go through
 * start(), which sets key, nonce and context, then pass(), which converts the text, and then a
 * final step that makes the tag or checks it. seal() and unseal() only add the handling of a nonce
 * that stands in front. A fault of the library or a key of the wrong size throws, while a text
 * that doesn't open gives nothing.
 */
#include "base/crypto/seal.h"

#include <openssl/evp.h>

#include <array>
#include <limits>
#include <memory>
#include <stdexcept>

#include "base/crypto/random.h"

namespace brask {

namespace {

constexpr std::size_t kTagSize = 16;

using Cipher = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

void require(bool done) {
  if (!done) throw std::runtime_error("Encryption is not available");
}

const unsigned char* bytes_of(std::string_view text) {
  return reinterpret_cast<const unsigned char*>(text.data());
}

int size_of(std::string_view text) {
  // OpenSSL counts in int, so a longer text is refused before the cast could change its size.
  require(text.size() <= std::numeric_limits<int>::max());
  return static_cast<int>(text.size());
}

// Runs `from` through the cipher in either direction; GCM keeps its size.
std::string pass(EVP_CIPHER_CTX* cipher, std::string_view from) {
  std::string to(from.size(), '\0');
  int size = 0;
  require(EVP_CipherUpdate(cipher, reinterpret_cast<unsigned char*>(to.data()), &size,
                           bytes_of(from), size_of(from)));
  return to;
}

Cipher start(std::string_view key, std::string_view nonce, std::string_view context, bool encrypt) {
  // EVP_CipherInit_ex() gets bare pointers and reads as many bytes as the cipher needs, so the
  // sizes have to be checked before it.
  if (key.size() != kSealKeySize) throw std::logic_error("A key has 32 bytes");
  if (nonce.size() != kSealNonceSize) throw std::logic_error("A nonce has 12 bytes");
  Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
  require(cipher && EVP_CipherInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, bytes_of(key),
                                      bytes_of(nonce), encrypt));
  int size = 0;
  // With no output buffer the bytes go into the tag only. This has to come before any of the text.
  require(context.empty() ||
          EVP_CipherUpdate(cipher.get(), nullptr, &size, bytes_of(context), size_of(context)));
  return cipher;
}

}  // namespace

std::string seal(std::string_view key, std::string_view secret) {
  const std::string nonce = new_seal_nonce();
  return nonce + seal_with_nonce(key, nonce, secret);
}

std::optional<std::string> unseal(std::string_view key, std::string_view sealed) {
  // Too short to hold even a nonce. With the tag, the least that can open is 12 + 16 = 28 bytes,
  // which stands for an empty text.
  if (sealed.size() < kSealNonceSize) return std::nullopt;
  return unseal_with_nonce(key, sealed.substr(0, kSealNonceSize), sealed.substr(kSealNonceSize));
}

std::string seal_with_nonce(std::string_view key, std::string_view nonce, std::string_view secret,
                            std::string_view context) {
  const Cipher cipher = start(key, nonce, context, true);
  std::string sealed = pass(cipher.get(), secret);
  std::array<unsigned char, kTagSize> tag;
  int none = 0;
  // GCM has nothing left to write here, so `tag` merely serves as the buffer that the call wants.
  // The tag can be fetched only after this call.
  require(EVP_CipherFinal_ex(cipher.get(), tag.data(), &none) &&
          EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, kTagSize, tag.data()));
  return sealed.append(tag.begin(), tag.end());
}

std::optional<std::string> unseal_with_nonce(std::string_view key, std::string_view nonce,
                                             std::string_view sealed, std::string_view context) {
  if (sealed.size() < kTagSize) return std::nullopt;
  const Cipher cipher = start(key, nonce, context, false);
  // A copy, since the library takes the tag through a pointer that isn't const.
  std::string tag(sealed.substr(sealed.size() - kTagSize));
  sealed.remove_suffix(kTagSize);
  const std::string secret = pass(cipher.get(), sealed);
  require(EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, kTagSize, tag.data()));
  std::array<unsigned char, kTagSize> rest;
  int none = 0;
  // Only here is the tag compared. Until then `secret` is unverified and must not leave this
  // function.
  if (EVP_CipherFinal_ex(cipher.get(), rest.data(), &none) != 1) return std::nullopt;
  return secret;
}

std::string new_seal_nonce() {
  const auto random = random_value<std::array<char, kSealNonceSize>>();
  return {random.data(), random.size()};
}

}  // namespace brask
