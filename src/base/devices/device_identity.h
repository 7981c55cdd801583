// Who a device is to the phones and other devices that it speaks with: two keys for life. The
// public half of the one that signs is its id.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/crypto/device_keys.h"
#include "base/devices/protocol_text.h"
#include "base/json/record.h"

namespace brask {

// An identity in a file, which has to be for its owner only.
struct IdentityKeySeeds {
  std::string ed25519_seed_hex;
  std::string x25519_seed_hex;

  static void fields(auto& f, auto& it) {
    f("ed25519SeedHex", it.ed25519_seed_hex, required);
    f("x25519SeedHex", it.x25519_seed_hex, required);
  }
};

// Never changes, so any number of tasks may use one. What it reads is in base64url and throws
// ProtocolError when it is not.
class IdentityKeyPair {
 public:
  static IdentityKeyPair generate();
  static IdentityKeyPair from_seed_hex(const IdentityKeySeeds& seeds);
  IdentityKeySeeds to_serialized_seeds() const;

  const std::string& device_id() const { return device_id_; }
  std::string x25519_public_b64u() const;

  // The secret shared with the owner of that public key. Nothing when anybody could know it.
  std::optional<Secret> x25519_diffie_hellman_b64u(std::string_view peer_public_b64u) const;

  std::string sign_b64u(std::string_view message) const;

 private:
  IdentityKeyPair(Secret ed25519_seed, Secret x25519_seed);

  Secret ed25519_seed_;
  Secret x25519_seed_;
  SigningKey signing_;
  AgreementKey agreement_;
  std::string device_id_;
};

// The key of one handshake, which nobody can know later.
class EphemeralX25519KeyPair {
 public:
  EphemeralX25519KeyPair() : key_(new_device_secret()) {}

  std::string public_b64u() const;
  // As for an identity.
  std::optional<Secret> diffie_hellman_b64u(std::string_view peer_public_b64u) const;

 private:
  AgreementKey key_;
};

// The 32 bytes of a device id. Throws ProtocolError when it can't be one.
std::string validate_device_id(std::string_view device_id);

// Throws ProtocolError unless the owner of the key has signed the message. What is a signature, and
// whose are refused, is as for is_signed_by().
void verify_ed25519_b64u(std::string_view public_key_b64u, std::string_view message,
                         std::string_view signature_b64u);

}  // namespace brask
