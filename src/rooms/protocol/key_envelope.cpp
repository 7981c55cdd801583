/*
 * Carries the keys of a room to one device. Sealing derives a key from a Diffie-Hellman exchange
 * between the two devices, encrypts the JSON of WrappedRoomKeys with it, and signs the result.
 * Opening goes the other way: recipient, signature, decryption, and then whether the inside agrees
 * with the outside. Both directions build the key and the authenticated context with the same
 * helpers, so a change to either makes existing envelopes unreadable. The digest and the
 * acknowledgement bytes let a member confirm one particular envelope.
 */
#include "rooms/protocol/key_envelope.h"

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/crypto/mac.h"
#include "base/crypto/seal.h"
#include "base/json/record_code.h"
#include "rooms/protocol/room_ids.h"

namespace brask {

template struct RecordCode<KeyEnvelope>;
template struct RecordCode<WrappedRoomKeys>;

namespace {

constexpr std::string_view kUnreadable =
    "AEAD decryption failed (wrong epoch key or tampered ciphertext/AAD)";

// Covers each field but the signature itself, so the ciphertext has to be filled in before this is
// signed.
CanonicalBytes signed_bytes(const KeyEnvelope& it) {
  return CanonicalBytes("brask-collab-keyenv-v2")
      .text(it.room_id)
      .number(it.epoch)
      .text(it.sender_device_id)
      .text(it.sender_x25519)
      .text(it.recipient_device_id)
      .text(it.nonce)
      .text(it.ciphertext);
}

// Authenticated along with the ciphertext but not encrypted. It is made before the ciphertext
// exists, so it can only hold fields known by then.
CanonicalBytes context(const KeyEnvelope& it) {
  return CanonicalBytes("brask-collab-keywrap-v2")
      .text(it.room_id)
      .number(it.epoch)
      .text(it.sender_device_id)
      .text(it.recipient_device_id);
}

// The key that only these two devices can make, another one for each envelope.
Secret wrap_key(const IdentityKeyPair& ours, std::string_view theirs, const KeyEnvelope& envelope,
                const std::string& nonce) {
  // The sender's private key with the recipient's public one gives the same secret as the other
  // way round, so both sides get here alike.
  const auto shared = ours.x25519_diffie_hellman_b64u(theirs);
  if (!shared) throw CollabProtocolError("Key derivation failed");
  std::string salt = envelope.room_id + ":";
  // Appends the epoch as eight bytes, highest first: 258 becomes six zero bytes, then 1 and 2. The
  // fixed width keeps the salt the same on every machine.
  for (int at = 7; at >= 0; --at) salt += static_cast<char>(envelope.epoch >> (8 * at));
  return Secret(hkdf_sha256(*shared, salt + nonce, "brask-collab-v1/key-wrap"));
}

}  // namespace

KeyEnvelope seal_key_envelope(const IdentityKeyPair& sender, const std::string& recipient_device_id,
                              std::string_view recipient_x25519, const WrappedRoomKeys& keys) {
  validate_room_id(keys.room_id);
  validate_device_id(recipient_device_id);
  const std::string nonce = new_seal_nonce();
  KeyEnvelope envelope{.room_id = keys.room_id,
                       .epoch = keys.current_epoch,
                       .sender_device_id = sender.device_id(),
                       .sender_x25519 = sender.x25519_public_b64u(),
                       .recipient_device_id = recipient_device_id,
                       .nonce = to_base64url(nonce)};
  // Reads the room and epoch from the envelope, so these must be set already. The nonce goes in as
  // raw bytes, while the envelope holds its base64url text.
  const Secret key = wrap_key(sender, recipient_x25519, envelope, nonce);
  envelope.ciphertext =
      to_base64url(seal_with_nonce(key, nonce, write_record(keys), context(envelope)));
  envelope.sig = sender.sign_b64u(signed_bytes(envelope));
  return envelope;
}

WrappedRoomKeys open_key_envelope(const IdentityKeyPair& recipient, const KeyEnvelope& envelope) {
  validate_room_id(envelope.room_id);
  // Says the same as a failed decryption, so the message does not tell which it was. The sender's
  // own device ends here too.
  if (envelope.recipient_device_id != recipient.device_id()) {
    throw CollabProtocolError(std::string(kUnreadable));
  }
  // Comes before the key exchange because it vouches for sender_x25519, which is taken from the
  // envelope itself.
  verify_ed25519_strict(envelope.sender_device_id, signed_bytes(envelope), envelope.sig,
                        "key_envelope");
  const std::string nonce = b64u_decode_array(envelope.nonce, kSealNonceSize, "key_envelope_nonce");
  const std::string sealed = b64u_decode(envelope.ciphertext);
  const Secret key = wrap_key(recipient, envelope.sender_x25519, envelope, nonce);
  const auto plain = unseal_with_nonce(key, nonce, sealed, context(envelope));
  if (!plain) throw CollabProtocolError(std::string(kUnreadable));
  auto keys = parse_sent<WrappedRoomKeys>(*plain);
  // The sender wrote the room and epoch twice, inside and outside, and they could differ. An
  // envelope for epoch 3 whose keys say 4 is refused.
  if (keys.room_id != envelope.room_id) {
    throw CollabProtocolError("Room mismatch: expected '" + envelope.room_id + "', got '" +
                              keys.room_id + "'");
  }
  if (keys.current_epoch != envelope.epoch) {
    throw CollabProtocolError("Epoch mismatch: expected " + std::to_string(envelope.epoch) +
                              ", got " + std::to_string(keys.current_epoch));
  }
  if (keys.routing_key_b64u) b64u_decode_array(*keys.routing_key_b64u, 32, "wrapped_routing_key");
  return keys;
}

// Includes the signature, so the same contents signed differently have another digest.
std::string key_envelope_digest(const KeyEnvelope& envelope) {
  std::string bytes = "brask-collab-keyenv-digest-v2\n";
  bytes += signed_bytes(envelope);
  return to_base64url(sha256(bytes + envelope.sig));
}

// Only builds the bytes; signing is up to the caller. The device comes first in the parameters but
// the room first in the bytes, and both are string views, so swapped arguments would still
// compile.
CanonicalBytes key_ack_bytes(std::string_view device_id, std::string_view room_id,
                             std::uint64_t epoch, std::string_view digest,
                             const std::vector<std::uint64_t>& epochs) {
  return CanonicalBytes("brask-collab-key-ack-v2")
      .text(room_id)
      .text(device_id)
      .number(epoch)
      .text(digest)
      .numbers(epochs);
}

}  // namespace brask
