/*
 * Seals and opens the messages between two devices, and derives the key they share. Sending
 * encodes the text, seals it under a new nonce and puts both in base64; opening undoes these steps
 * in reverse order. Input that fails a step ends in a Failure, so no partly opened text gets out.
 */
#include "relay/device_messages.h"

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/crypto/mac.h"
#include "base/crypto/seal.h"
#include "base/failure.h"
#include "relay/message_encoding.h"

namespace brask {

namespace {

// All devices have to use this one.
constexpr std::string_view kKeyLabel = "brask-relay-device-key-v1";

std::string decoded(std::string_view text, const char* what) {
  auto bytes = from_base64(text);
  if (!bytes) throw Failure(std::string("base64 decode ") + what + ": it is no strict base64");
  return *std::move(bytes);
}

}  // namespace

Secret derive_message_key(const AgreementKey& ours, std::string_view peer_public_key) {
  const auto shared = ours.agree(peer_public_key);
  if (!shared) throw Failure("invalid peer public key");
  // In an order that is the same on both sides.
  const auto [low, high] = std::minmax({std::string_view(ours.public_key()), peer_public_key});
  // With public keys A < B, one side has A as its own and the other has B, yet both append B to A.
  // In any other order the two would derive different keys.
  return Secret(hkdf_sha256(*shared, kKeyLabel, std::string(low).append(high)));
}

std::string parse_public_key(std::string_view text) {
  std::string key = decoded(text, "public key");
  // Checked on the decoded bytes: a 32-byte key is 44 characters of base64, padding included.
  if (key.size() != kDeviceKeySize) {
    throw Failure("invalid public key length: expected 32, got " + std::to_string(key.size()));
  }
  return key;
}

Json SealedRelayMessage::envelope(bool offers_encoding) const {
  Json envelope = {{"encrypted_data", ciphertext}, {"nonce", nonce}};
  if (offers_encoding) envelope.set("accept_encoding", kRelayEncoding);
  return envelope;
}

SealedRelayMessage seal_relay_message(std::string_view key, std::string text,
                                      bool accepts_encoding) {
  // The encoding has to come before the sealing, as sealed bytes hardly get shorter. The text may
  // stay as it is, so `encoded` is read from the result and not from accepts_encoding.
  const std::string message = encode_relay_message(std::move(text), accepts_encoding);
  const std::string nonce = new_seal_nonce();
  return {.ciphertext = to_base64(seal_with_nonce(key, nonce, message)),
          .nonce = to_base64(nonce),
          .encoded = is_encoded_relay_message(message)};
}

std::string open_relay_message(std::string_view key, std::string_view ciphertext,
                               std::string_view nonce) {
  const std::string sealed = decoded(ciphertext, "ciphertext");
  const std::string number = decoded(nonce, "nonce");
  if (number.size() != kSealNonceSize) {
    throw Failure("invalid nonce length: expected 12, got " + std::to_string(number.size()));
  }
  auto message = unseal_with_nonce(key, number, sealed);
  if (!message) throw Failure("decrypt: the key is another one or the message was changed");
  return decode_relay_message(*std::move(message));
}

}  // namespace brask
