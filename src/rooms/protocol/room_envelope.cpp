/*
 * Seals events of a room and opens them again. Sealing encrypts the payload under the epoch's key,
 * bound to the envelope's place by context, and then signs the envelope through signed_bytes.
 * Opening checks form and signature before it decrypts, and the check can be used alone by those
 * who don't have the key.
 */
#include "rooms/protocol/room_envelope.h"

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/crypto/seal.h"
#include "base/json/record_code.h"
#include "rooms/protocol/canonical_bytes.h"
#include "rooms/protocol/room_clock.h"
#include "rooms/protocol/room_ids.h"

namespace brask {

template struct RecordCode<SignedRoomEnvelope>;

namespace {

constexpr std::string_view kTag = "room_event";

// Signer and verifier both build their bytes here, so a change in the parts or their order makes
// earlier signatures fail. All fields but sig are in, with nonce and ciphertext as the base64url
// texts that are sent.
CanonicalBytes signed_bytes(const SignedRoomEnvelope& it) {
  return CanonicalBytes("brask-collab-env-sig-v2")
      .text(it.t)
      .text(it.room_id)
      .number(it.epoch)
      .text(it.event_id)
      .text(it.sender_device_id)
      .number(it.sender_seq)
      .text(it.hlc)
      .texts(it.prev_heads)
      .text(it.nonce)
      .text(it.ciphertext);
}

// Binds the ciphertext to its place.
CanonicalBytes context(const SignedRoomEnvelope& it) {
  // Takes only what is settled before encryption. The same bytes are needed for opening, so a
  // ciphertext moved to another epoch or sender_seq doesn't open. hlc and prev_heads aren't in
  // here and are covered by the signature alone.
  return CanonicalBytes("brask-collab-v1")
      .text(it.room_id)
      .number(it.epoch)
      .text(it.event_id)
      .text(it.sender_device_id)
      .number(it.sender_seq);
}

void validate_prev_heads(const std::vector<std::string>& heads) {
  constexpr std::size_t kMost = 32;
  // An empty list passes, as for an event whose sender knew no earlier one.
  if (heads.size() > kMost) fail_signature("prev_heads_limit");
  if (!std::ranges::all_of(heads, [](const auto& head) { return is_id(head, 1, 128); })) {
    fail_signature("prev_heads_format");
  }
}

}  // namespace

SignedRoomEnvelope seal_room_event(const IdentityKeyPair& sender, std::string_view epoch_key,
                                   SignedRoomEnvelope envelope, const RoomEventPayload& payload) {
  validate_room_id(envelope.room_id);
  validate_prev_heads(envelope.prev_heads);
  // Tag and sender replace whatever the caller has put in, so that the envelope names the device
  // whose key signs it.
  envelope.t = kTag;
  envelope.sender_device_id = sender.device_id();
  const std::string nonce = new_seal_nonce();
  envelope.nonce = to_base64url(nonce);
  envelope.ciphertext =
      to_base64url(seal_with_nonce(epoch_key, nonce, write_record(payload), context(envelope)));
  // Comes last, because the signature covers the nonce and the ciphertext too.
  envelope.sig = sender.sign_b64u(signed_bytes(envelope));
  return envelope;
}

void verify_envelope_signature(const SignedRoomEnvelope& envelope) {
  if (envelope.t != kTag) {
    throw CollabProtocolError("Unexpected envelope tag: expected 'room_event', got '" + envelope.t +
                              "'");
  }
  validate_room_id(envelope.room_id);
  if (!is_id(envelope.event_id, 1, 128)) fail_signature("event_id_format");
  try {
    HlcTimestamp::parse(envelope.hlc);
  } catch (const CollabProtocolError&) {
    // Replaces parse's own message, so that a bad time is reported in the same way as a bad event
    // id or head.
    fail_signature("hlc_format");
  }
  validate_prev_heads(envelope.prev_heads);
  verify_ed25519_strict(envelope.sender_device_id, signed_bytes(envelope), envelope.sig,
                        "signed_room_envelope");
}

RoomEventPayload open_room_event(std::string_view epoch_key, const SignedRoomEnvelope& envelope) {
  verify_envelope_signature(envelope);
  const std::string nonce = b64u_decode_array(envelope.nonce, kSealNonceSize, "envelope_nonce");
  const auto plain =
      unseal_with_nonce(epoch_key, nonce, b64u_decode(envelope.ciphertext), context(envelope));
  if (!plain) {
    throw CollabProtocolError(
        "AEAD decryption failed (wrong epoch key or tampered ciphertext/AAD)");
  }
  return parse_sent<RoomEventPayload>(*plain);
}

}  // namespace brask
