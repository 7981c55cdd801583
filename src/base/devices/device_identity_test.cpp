/*
 * Checks that an identity survives being stored, that signatures are tied to its id, and that both
 * sides of a handshake get the same secret. Keys are made anew in each run, so the tests compare
 * results with each other and use fixed texts only for errors.
 */
#include "base/devices/device_identity.h"

#include <gtest/gtest.h>

#include "base/crypto/encoding.h"
#include "base/failure_of.h"

namespace brask {
namespace {

TEST(IdentityKeyPair, ComesBackFromItsFile) {
  const IdentityKeyPair device = IdentityKeyPair::generate();
  IdentityKeySeeds seeds = device.to_serialized_seeds();
  // Hex digits have to be read in either case, though to_serialized_seeds() needn't write them so.
  for (char& c : seeds.ed25519_seed_hex) c = static_cast<char>(std::toupper(c));
  const IdentityKeyPair same = IdentityKeyPair::from_seed_hex(seeds);
  EXPECT_EQ(same.device_id(), device.device_id());
  EXPECT_EQ(same.x25519_public_b64u(), device.x25519_public_b64u());
  // Ed25519 signatures are deterministic, so equal seeds and texts give equal signatures.
  EXPECT_EQ(same.sign_b64u("text"), device.sign_b64u("text"));

  // 62 digits are still valid hex, but make 31 bytes, so the check of the size is what fails. The
  // other seed is intact and is read first.
  seeds.x25519_seed_hex.resize(62);
  EXPECT_EQ(failure_of([&] { IdentityKeyPair::from_seed_hex(seeds); }),
            "invalid byte length for x25519_seed: expected 32, got 31");
}

TEST(IdentityKeyPair, IsKnownByItsId) {
  const IdentityKeyPair device = IdentityKeyPair::generate();
  const std::string id = device.device_id();
  const std::string signature = device.sign_b64u("text");
  const auto fault = [&](const std::string& key, const std::string& text, const std::string& sig) {
    return failure_of([&] { verify_ed25519_b64u(key, text, sig); });
  };
  EXPECT_EQ(fault(id, "text", signature), "");
  EXPECT_EQ(fault(id, "other", signature), "invalid Ed25519 signature");
  EXPECT_EQ(fault(IdentityKeyPair::generate().device_id(), "text", signature),
            "invalid Ed25519 signature");
  // Padding is refused when the text is decoded, before anybody looks at the key.
  EXPECT_TRUE(fault(id + "=", "text", signature).starts_with("invalid base64url encoding: "));
  // These are 32 bytes, so the size is right, but read as a little-endian number they are 2, which
  // is the coordinate of no point on the curve.
  EXPECT_EQ(fault(to_base64url(std::string(1, '\2') + std::string(31, '\0')), "text", signature),
            "invalid Ed25519 public key: Cannot decompress Edwards point");
  EXPECT_EQ(failure_of([] { validate_device_id(""); }),
            "invalid byte length for device_id: expected 32, got 0");
  EXPECT_EQ(to_base64url(validate_device_id(id)), id);
}

TEST(IdentityKeyPair, AgreesWithTheKeyOfAHandshake) {
  const IdentityKeyPair device = IdentityKeyPair::generate();
  const EphemeralX25519KeyPair other;
  const auto ours = device.x25519_diffie_hellman_b64u(other.public_b64u());
  const auto theirs = other.diffie_hellman_b64u(device.x25519_public_b64u());
  // Has to stop the test here, since the next line dereferences both.
  ASSERT_TRUE(ours && theirs);
  EXPECT_EQ(std::string_view(*ours), std::string_view(*theirs));
}

}  // namespace
}  // namespace brask
