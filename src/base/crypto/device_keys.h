// The keys of a device: one pair to agree on secrets with others (X25519), and one to sign
// (Ed25519). All keys, seeds and signatures are bytes here.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/crypto/secret.h"

struct evp_pkey_st;

namespace brask {

inline constexpr std::size_t kDeviceKeySize = 32;

// Loading a key takes longer than using it: keep the object. Any number of tasks may use one.
class DeviceKey {
 public:
  // What the other side may know.
  const std::string& public_key() const { return public_key_; }

 protected:
  // Throws std::logic_error when the secret doesn't have 32 bytes.
  DeviceKey(int kind, std::string_view secret);
  evp_pkey_st* key() const { return key_.get(); }

 private:
  const std::shared_ptr<evp_pkey_st> key_;
  std::string public_key_;
};

class AgreementKey : public DeviceKey {
 public:
  explicit AgreementKey(std::string_view secret);

  // The secret that only this device and the owner of that public key can know. Nothing when
  // anybody could know it, since the other's key was chosen so.
  std::optional<Secret> agree(std::string_view public_key) const;
};

class SigningKey : public DeviceKey {
 public:
  explicit SigningKey(std::string_view seed);

  // 64 bytes, always the same for the same text.
  std::string sign(std::string_view text) const;
};

// A new secret for either.
Secret new_device_secret();

// Whether the owner of that public key has signed the text. Strict: there is one signature that is
// accepted for what a key signs, and none for keys with which everybody can sign.
bool is_signed_by(std::string_view public_key, std::string_view text, std::string_view signature);

// Whether the bytes are the public key of a signature at all: a point of the curve.
bool is_signing_key(std::string_view public_key);

// Whether it is one of the few with which everybody can sign.
bool is_weak_signing_key(std::string_view public_key);

}  // namespace brask
