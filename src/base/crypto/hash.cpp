/*
 * Hashes with OpenSSL, either all at once or in pieces through a state that Sha256 owns, and
 * writes the quick hash of the header as text.
 */
#include "base/crypto/hash.h"

#include <openssl/evp.h>
#include <openssl/sha.h>

#include <cstdio>
#include <new>

#include "base/crypto/encoding.h"

namespace brask {

std::string sha256(std::string_view bytes) {
  std::string digest(SHA256_DIGEST_LENGTH, '\0');
  ::SHA256(reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size(),
           reinterpret_cast<unsigned char*>(digest.data()));
  return digest;
}

std::string sha256_hex(std::string_view bytes, std::size_t digits) {
  // Asking for more than 64 digits gives all 64.
  return to_hex(sha256(bytes)).substr(0, digits);
}

Sha256::Sha256() : state_(::EVP_MD_CTX_new()) {
  if (!state_ || ::EVP_DigestInit_ex(state_.get(), ::EVP_sha256(), nullptr) != 1) {
    throw std::bad_alloc();
  }
}

void Sha256::Free::operator()(evp_md_ctx_st* state) const { ::EVP_MD_CTX_free(state); }

void Sha256::add(std::string_view bytes) {
  ::EVP_DigestUpdate(state_.get(), bytes.data(), bytes.size());
}

std::string Sha256::digest() const {
  // Finishing uses up a state, so a copy is finished and add() can go on after this.
  const Sha256 copy;
  ::EVP_MD_CTX_copy_ex(copy.state_.get(), state_.get());
  std::string digest(SHA256_DIGEST_LENGTH, '\0');
  ::EVP_DigestFinal_ex(copy.state_.get(), reinterpret_cast<unsigned char*>(digest.data()), nullptr);
  return digest;
}

std::string fnv1a_hex(std::string_view bytes) {
  // 16 digits and the final zero. Small hashes are filled up with zeros in front.
  char digits[17];
  std::snprintf(digits, sizeof digits, "%016llx", static_cast<unsigned long long>(fnv1a(bytes)));
  return digits;
}

}  // namespace brask
