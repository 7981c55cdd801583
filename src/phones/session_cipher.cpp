#include "phones/session_cipher.h"

#include "base/crypto/encoding.h"
#include "base/crypto/mac.h"
#include "base/crypto/seal.h"

namespace brask {

SessionCipher::SessionCipher(const Secret& shared_secret, std::string_view salt_b64u)
    : key_(hkdf_sha256(shared_secret, b64u_decode_array(salt_b64u, 32, "session_salt"),
                       "brask-mobile-v1/session-key")) {}

EncFrame SessionCipher::seal(std::string_view text) const {
  const std::string nonce = new_seal_nonce();
  return {.n = to_base64url(nonce), .c = to_base64url(seal_with_nonce(key_, nonce, text))};
}

std::string SessionCipher::open(const EncFrame& frame) const {
  const std::string nonce = b64u_decode_array(frame.n, kSealNonceSize, "aead_nonce");
  auto text = unseal_with_nonce(key_, nonce, b64u_decode(frame.c));
  if (!text) throw ProtocolError("AES-256-GCM decryption failed");
  return *std::move(text);
}

}  // namespace brask
