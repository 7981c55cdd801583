/*
 * Builds, signs, writes out and checks both halves of joining a room. The inviter makes a token
 * with create_signed() and hands it over as text from encode_uri(). The joiner reads it with
 * decode_uri(), which checks no signature, so verify() has to follow before anything in it is
 * used. The answer is a JoinRequest signed by the joiner's device, which also carries an HMAC
 * keyed with the token's secret. Its receiver needs both verify(), for the signature, and
 * proves(), for the secret.
 */
#include "rooms/protocol/invite.h"

#include "base/crypto/encoding.h"
#include "base/crypto/mac.h"
#include "base/json/record_code.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "rooms/protocol/canonical_bytes.h"
#include "rooms/protocol/relay_access.h"
#include "rooms/protocol/room_ids.h"

namespace brask {

// Compiles the members of RecordCode for these two records here, where the templates' full code is
// included.
template struct RecordCode<CollabInviteToken>;
template struct RecordCode<JoinRequest>;

namespace {

constexpr std::string_view kUri = "brask-collab:v1:";
constexpr std::size_t kShortestId = 16;

[[noreturn]] void refuse_invite(const std::string& why) {
  throw CollabProtocolError("Invalid invite token: " + why);
}

// Decodes the random base64url text and writes it as hex, so 16 random bytes become 32 characters,
// twice what kShortestId asks for.
std::string new_id() { return to_hex(b64u_decode(random_b64u(16))); }

// What the inviter signs: each field but sig, in a fixed order. Signer and checker both call this,
// so moving, adding or dropping a field invalidates the tokens already handed out.
CanonicalBytes signed_bytes(const CollabInviteToken& it) {
  return CanonicalBytes("brask-collab-invite-v2")
      .short_number(it.v)
      .text(it.room_id)
      .text(it.room_name)
      .texts(it.relay_urls)
      .text(it.inviter_device_id)
      .text(it.inviter_x25519)
      .text(it.routing_key)
      .text(it.invite_id)
      .text(it.invite_secret)
      .optional_text(it.target_device_id)
      .number(static_cast<std::uint64_t>(it.expires_at));
}

CanonicalBytes signed_bytes(const JoinRequest& it) {
  return CanonicalBytes("brask-collab-join-v2")
      .text(it.room_id)
      .text(it.invite_id)
      .text(it.inviter_device_id)
      .text(it.joiner_device_id)
      .text(it.joiner_x25519)
      .text(it.display_name)
      .text(it.joiner_nonce)
      .text(it.join_proof)
      .number(static_cast<std::uint64_t>(it.ts));
}

// An HMAC over who asks whom, for which room and invitation. The secret is the key and is not sent
// in the request. The display name is left out here and is covered by the signature alone. The key
// is the 32 raw bytes, not their base64url text.
std::string join_proof(const JoinRequest& it, std::string_view invite_secret) {
  return to_base64url(hmac_sha256(invite_secret, CanonicalBytes("brask-collab-join-proof-v2")
                                                     .text(it.room_id)
                                                     .text(it.invite_id)
                                                     .text(it.inviter_device_id)
                                                     .text(it.joiner_device_id)
                                                     .text(it.joiner_x25519)
                                                     .text(it.joiner_nonce)
                                                     .number(static_cast<std::uint64_t>(it.ts))));
}

}  // namespace

CollabInviteToken CollabInviteToken::create_signed(const IdentityKeyPair& inviter,
                                                   CollabInviteToken token,
                                                   std::string_view routing_key) {
  validate_room_id(token.room_id);
  validate_relay_urls(token.relay_urls);
  if (token.target_device_id) validate_device_id(*token.target_device_id);
  // From here on, five fields are overwritten whatever the caller put in them, while the version,
  // names, relays, target and expiry are kept. Everything has to be in place before the signature,
  // which covers it all.
  token.invite_id = new_id();
  token.invite_secret = random_b64u(32);
  token.routing_key = to_base64url(routing_key);
  token.inviter_device_id = inviter.device_id();
  token.inviter_x25519 = inviter.x25519_public_b64u();
  token.sig = inviter.sign_b64u(signed_bytes(token));
  return token;
}

void CollabInviteToken::verify(std::int64_t now) const {
  if (v != 1) refuse_invite("unsupported invite version " + std::to_string(v));
  validate_room_id(room_id);
  validate_relay_urls(relay_urls);
  validate_device_id(inviter_device_id);
  if (target_device_id) validate_device_id(*target_device_id);
  // The decoded bytes are thrown away: these calls are here to refuse keys that are not 32 bytes
  // of base64url.
  b64u_decode_array(inviter_x25519, 32, "inviter_x25519");
  b64u_decode_array(routing_key, 32, "routing_key");
  b64u_decode_array(invite_secret, 32, "invite_secret");
  // Spaces around the id do not count, so 15 characters padded to 20 are still too short.
  if (trim(invite_id).size() < kShortestId) refuse_invite("invite_id is too short");
  // The last second still counts: with expires_at 1000, a token is good at 1000 and expired at
  // 1001.
  if (now > expires_at) {
    throw CollabProtocolError("Invite token expired (expires_at=" + std::to_string(expires_at) +
                              ", now=" + std::to_string(now) + ")");
  }
  // The device id serves as the public key, so this proves that the named device signed the token,
  // not that it belongs to anybody in particular.
  verify_ed25519_strict(inviter_device_id, signed_bytes(*this), sig, "collab_invite_token");
}

std::string CollabInviteToken::encode_uri() const {
  return std::string(kUri) + to_base64url(write_record(*this));
}

CollabInviteToken CollabInviteToken::decode_uri(std::string_view text) {
  text = trim(text);
  if (!text.starts_with('{') && !text.starts_with(kUri)) {
    refuse_invite("expected 'brask-collab:v1:' prefix or JSON object");
  }
  // Bare JSON and the prefixed base64url form end in the same parser. The check above leaves only
  // these two, so cutting off the prefix below is in range.
  if (text.starts_with('{')) return parse_sent<CollabInviteToken>(text);
  return parse_sent<CollabInviteToken>(b64u_decode(text.substr(kUri.size())));
}

JoinRequest JoinRequest::create_signed(const IdentityKeyPair& joiner,
                                       const CollabInviteToken& token,
                                       const std::string& display_name) {
  JoinRequest request{.room_id = token.room_id,
                      .invite_id = token.invite_id,
                      .inviter_device_id = token.inviter_device_id,
                      .joiner_device_id = joiner.device_id(),
                      .joiner_x25519 = joiner.x25519_public_b64u(),
                      .display_name = display_name,
                      .joiner_nonce = new_id(),
                      .ts = unix_seconds()};
  // The proof covers the nonce and the time set above, and the signature covers the proof, so this
  // order is fixed. The full name is needed because plain join_proof would mean the field of the
  // same name in this class.
  request.join_proof =
      ::brask::join_proof(request, b64u_decode_array(token.invite_secret, 32, "invite_secret"));
  request.sig = joiner.sign_b64u(signed_bytes(request));
  return request;
}

void JoinRequest::verify() const {
  validate_room_id(room_id);
  validate_device_id(inviter_device_id);
  validate_device_id(joiner_device_id);
  b64u_decode_array(joiner_x25519, 32, "joiner_x25519");
  if (trim(invite_id).size() < kShortestId || trim(joiner_nonce).size() < kShortestId) {
    refuse_invite("invalid invite_id or joiner_nonce");
  }
  // Shows that the joiner's device made the request. Whether it knows the secret cannot be told
  // without that secret, which is why proves() is separate.
  verify_ed25519_strict(joiner_device_id, signed_bytes(*this), sig, "join_request");
}

// Makes the proof again from the fields received, so a change to the room, a device, the nonce or
// the time gives false even with the right secret.
bool JoinRequest::proves(std::string_view invite_secret) const {
  return is_same_secret(::brask::join_proof(*this, invite_secret), join_proof);
}

}  // namespace brask
