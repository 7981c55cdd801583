/*
 * Keeps the two key pairs of a device and speaks for them in text: what comes in is decoded and
 * checked for its size by the helpers of protocol_text, and what goes out is encoded as base64url,
 * or as hex for the seeds. An identity is made from its two seeds alone, so these are all that has
 * to be stored. The ephemeral pair does the same key agreement without an identity.
 */
#include "base/devices/device_identity.h"

#include "base/crypto/encoding.h"
#include "base/json/record_code.h"

template struct brask::RecordCode<brask::IdentityKeySeeds>;

namespace brask {

namespace {

// Passes the key through when it is a point on the curve, so that callers can use it within an
// expression.
std::string require_point(std::string key) {
  if (is_signing_key(key)) return key;
  throw ProtocolError("invalid Ed25519 public key: Cannot decompress Edwards point");
}

}  // namespace

// The parameters are empty once moved from, so the keys are made from the members. This relies on
// the order of declaration in the class: seeds first, then the keys, then the id, which needs
// signing_.
IdentityKeyPair::IdentityKeyPair(Secret ed25519_seed, Secret x25519_seed)
    : ed25519_seed_(std::move(ed25519_seed)),
      x25519_seed_(std::move(x25519_seed)),
      signing_(ed25519_seed_),
      agreement_(x25519_seed_),
      device_id_(to_base64url(signing_.public_key())) {}

IdentityKeyPair IdentityKeyPair::generate() { return {new_device_secret(), new_device_secret()}; }

IdentityKeyPair IdentityKeyPair::from_seed_hex(const IdentityKeySeeds& seeds) {
  Secret ed25519_seed(hex_decode_array(seeds.ed25519_seed_hex, "ed25519_seed"));
  Secret x25519_seed(hex_decode_array(seeds.x25519_seed_hex, "x25519_seed"));
  return {std::move(ed25519_seed), std::move(x25519_seed)};
}

IdentityKeySeeds IdentityKeyPair::to_serialized_seeds() const {
  return {to_hex(ed25519_seed_), to_hex(x25519_seed_)};
}

std::string IdentityKeyPair::x25519_public_b64u() const {
  return to_base64url(agreement_.public_key());
}

std::optional<Secret> IdentityKeyPair::x25519_diffie_hellman_b64u(
    std::string_view peer_public_b64u) const {
  // A malformed key throws, whereas a well-formed one that yields no usable secret gives an empty
  // result. Callers have to handle both.
  return agreement_.agree(
      b64u_decode_array(peer_public_b64u, kDeviceKeySize, "peer_x25519_public"));
}

std::string IdentityKeyPair::sign_b64u(std::string_view message) const {
  return to_base64url(signing_.sign(message));
}

std::string EphemeralX25519KeyPair::public_b64u() const { return to_base64url(key_.public_key()); }

std::optional<Secret> EphemeralX25519KeyPair::diffie_hellman_b64u(
    std::string_view peer_public_b64u) const {
  return key_.agree(
      b64u_decode_array(peer_public_b64u, kDeviceKeySize, "peer_ephemeral_x25519_public"));
}

std::string validate_device_id(std::string_view device_id) {
  return require_point(b64u_decode_array(device_id, kDeviceKeySize, "device_id"));
}

void verify_ed25519_b64u(std::string_view public_key_b64u, std::string_view message,
                         std::string_view signature_b64u) {
  // Both sizes are checked before the point, and the point before the signature, so the error
  // tells the first thing that is wrong. A signature has 64 bytes, twice the size of a key.
  const std::string key = b64u_decode_array(public_key_b64u, kDeviceKeySize, "ed25519_public_key");
  const std::string signature = b64u_decode_array(signature_b64u, 64, "ed25519_signature");
  if (!is_signed_by(require_point(key), message, signature)) {
    throw ProtocolError("invalid Ed25519 signature");
  }
}

}  // namespace brask
