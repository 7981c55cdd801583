/*
 * Wraps the X25519 and Ed25519 of OpenSSL, and adds checks of public keys in front of verifying. A
 * secret is loaded once, and its public half is derived then and kept. Bytes from the other side
 * that are no good end in nothing or false, while a library that fails ends in an exception.
 * is_signed_by() sorts out keys that are no points or with which everybody can sign before the
 * library sees them; the test for points does its own arithmetic in Field.
 */
#include "base/crypto/device_keys.h"

#include <openssl/bn.h>
#include <openssl/err.h>
#include <openssl/evp.h>

#include <algorithm>
#include <array>
#include <stdexcept>

#include "base/crypto/encoding.h"
#include "base/crypto/random.h"

namespace brask {

namespace {

// Two halves of 32 bytes: a point, then a number.
constexpr std::size_t kSignatureSize = 64;

const unsigned char* bytes_of(std::string_view text) {
  return reinterpret_cast<const unsigned char*>(text.data());
}
unsigned char* bytes_of(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

// For steps that don't fail because of what the other side sent. Those that can are turned into an
// empty result instead.
void require(bool done) {
  if (!done) throw std::runtime_error("The keys of devices are not available");
}

// A wrong size is a mistake of the caller, hence the other type of exception. The pointer carries
// its own way to free the key, so the header needs no more than the declared name of the type.
std::shared_ptr<EVP_PKEY> load_secret(int kind, std::string_view secret) {
  if (secret.size() != kDeviceKeySize) throw std::logic_error("A key has 32 bytes");
  std::shared_ptr<EVP_PKEY> key(
      ::EVP_PKEY_new_raw_private_key(kind, nullptr, bytes_of(secret), secret.size()),
      ::EVP_PKEY_free);
  require(key != nullptr);
  return key;
}

// Nothing when it has another size.
std::shared_ptr<EVP_PKEY> load_public(int kind, std::string_view key) {
  // When the library refuses the bytes, the pointer is null as well, so callers have one thing to
  // test.
  if (key.size() != kDeviceKeySize) return nullptr;
  return {::EVP_PKEY_new_raw_public_key(kind, nullptr, bytes_of(key), key.size()), ::EVP_PKEY_free};
}

using Digest = std::unique_ptr<EVP_MD_CTX, decltype(&::EVP_MD_CTX_free)>;

// Numbers modulo the prime of the curve, 2^255 - 19.
class Field {
 public:
  // The numbers belong to the context and are gone with BN_CTX_end(), so no pointer from here may
  // outlive the Field. The context has to be started before the first number is taken from it.
  Field() : work_(::BN_CTX_new(), ::BN_CTX_free) {
    require(work_ != nullptr);
    ::BN_CTX_start(work_.get());
    prime_ = number("7fffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffed");
  }
  ~Field() { ::BN_CTX_end(work_.get()); }

  // BN_hex2bn() writes into the number it is given and makes a new one only for null. What comes
  // out isn't reduced, so it can be the prime or more: ask holds().
  BIGNUM* number(const char* hex) {
    BIGNUM* made = ::BN_CTX_get(work_.get());
    require(made && ::BN_hex2bn(&made, hex));
    return made;
  }
  BIGNUM* times(const BIGNUM* a, const BIGNUM* b) {
    BIGNUM* made = ::BN_CTX_get(work_.get());
    require(made && ::BN_mod_mul(made, a, b, prime_, work_.get()));
    return made;
  }
  BIGNUM* plus(const BIGNUM* a, const BIGNUM* b) {
    BIGNUM* made = ::BN_CTX_get(work_.get());
    require(made && ::BN_mod_add(made, a, b, prime_, work_.get()));
    return made;
  }
  // Below 2^255 there are 19 numbers that fail this, from the prime on. They would be second
  // spellings of 0 to 18.
  bool holds(const BIGNUM* number) const { return ::BN_cmp(number, prime_) < 0; }
  // The symbol is 1 for a square, 0 for zero, -1 for others and -2 on an error, so zero counts as
  // a square and an error doesn't.
  bool is_square(const BIGNUM* number) { return ::BN_kronecker(number, prime_, work_.get()) >= 0; }

 private:
  const std::unique_ptr<BN_CTX, decltype(&::BN_CTX_free)> work_;
  BIGNUM* prime_ = nullptr;
};

}  // namespace

// The key has to be loaded before the body runs, since the public half is calculated from it.
DeviceKey::DeviceKey(int kind, std::string_view secret)
    : key_(load_secret(kind, secret)), public_key_(kDeviceKeySize, '\0') {
  std::size_t size = public_key_.size();
  require(::EVP_PKEY_get_raw_public_key(key(), bytes_of(public_key_), &size) == 1);
}

AgreementKey::AgreementKey(std::string_view secret) : DeviceKey(EVP_PKEY_X25519, secret) {}

// A key of the wrong size is null here and ends the chain of conditions before the library is
// asked to use it.
std::optional<Secret> AgreementKey::agree(std::string_view public_key) const {
  const auto other = load_public(EVP_PKEY_X25519, public_key);
  const std::unique_ptr<EVP_PKEY_CTX, decltype(&::EVP_PKEY_CTX_free)> agreement(
      ::EVP_PKEY_CTX_new(key(), nullptr), ::EVP_PKEY_CTX_free);
  require(agreement && ::EVP_PKEY_derive_init(agreement.get()) == 1);
  std::string shared(kDeviceKeySize, '\0');
  std::size_t size = shared.size();
  // The library refuses a secret of zeros.
  const bool agreed = other && ::EVP_PKEY_derive_set_peer(agreement.get(), other.get()) == 1 &&
                      ::EVP_PKEY_derive(agreement.get(), bytes_of(shared), &size) == 1;
  ::ERR_clear_error();  // others would take it for theirs
  if (!agreed) return std::nullopt;
  return Secret(std::move(shared));
}

SigningKey::SigningKey(std::string_view seed) : DeviceKey(EVP_PKEY_ED25519, seed) {}

std::string SigningKey::sign(std::string_view text) const {
  std::string signature(kSignatureSize, '\0');
  std::size_t size = signature.size();
  const Digest digest(::EVP_MD_CTX_new(), ::EVP_MD_CTX_free);
  // No digest is named because Ed25519 hashes by itself. It also needs the whole text in one call.
  require(digest && ::EVP_DigestSignInit(digest.get(), nullptr, nullptr, nullptr, key()) == 1 &&
          ::EVP_DigestSign(digest.get(), bytes_of(signature), &size, bytes_of(text), text.size()) ==
              1);
  return signature;
}

// Any 32 bytes will do: X25519 sets its fixed bits when it uses them, and Ed25519 hashes its seed.
Secret new_device_secret() {
  std::string bytes(kDeviceKeySize, '\0');
  fill_random(std::as_writable_bytes(std::span(bytes)));
  return Secret(std::move(bytes));
}

// The size comes first, so that the first half is a full 32 bytes. It is a point like the key, and
// the same list serves for it. is_signing_key() has also settled the size of the key, which
// load_public() would answer with null and require() with an exception.
bool is_signed_by(std::string_view public_key, std::string_view text, std::string_view signature) {
  // The library itself checks that the second half is in its range, and that the first is what
  // comes out of the calculation.
  if (signature.size() != kSignatureSize || !is_signing_key(public_key) ||
      is_weak_signing_key(public_key) || is_weak_signing_key(signature.substr(0, kDeviceKeySize))) {
    return false;
  }
  const auto key = load_public(EVP_PKEY_ED25519, public_key);
  const Digest digest(::EVP_MD_CTX_new(), ::EVP_MD_CTX_free);
  require(key && digest &&
          ::EVP_DigestVerifyInit(digest.get(), nullptr, nullptr, nullptr, key.get()) == 1);
  // Zero and negative answers both mean that it isn't valid.
  const bool valid = ::EVP_DigestVerify(digest.get(), bytes_of(signature), signature.size(),
                                        bytes_of(text), text.size()) == 1;
  ::ERR_clear_error();
  return valid;
}

// RFC 8032, 5.1.3. The bytes are y with a bit for the sign of x, and the curve says that
// x² = (y² - 1) / (d y² + 1).
bool is_signing_key(std::string_view public_key) {
  if (public_key.size() != kDeviceKeySize) return false;
  // The key has its lowest byte first, but hexadecimal numbers are read from the highest. After
  // turning it round, the sign bit is the top one of the first byte, and it has to be cleared
  // before y is read.
  std::string big_endian(public_key.rbegin(), public_key.rend());
  const bool negative = big_endian[0] & 0x80;
  big_endian[0] &= 0x7F;
  Field field;
  const BIGNUM* const y = field.number(to_hex(big_endian).c_str());
  if (!field.holds(y)) return false;
  const BIGNUM* const one = field.number("1");
  // The prime less one, so adding it takes one away.
  const BIGNUM* const minus_one =
      field.number("7fffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffec");
  const BIGNUM* const d =
      field.number("52036cee2b6ffe738cc740797779e89800700a4d4141d8ab75eb4dca135978a3");
  // No division is needed: above / below times below² is above times below, and a square factor
  // doesn't change whether something is a square. For y = 1, above is 0 and so is x, and only the
  // form without the sign bit passes.
  const BIGNUM* const y2 = field.times(y, y);
  const BIGNUM* const above = field.plus(y2, minus_one);
  const BIGNUM* const below = field.plus(field.times(d, y2), one);
  // There is no negative zero. A fraction is a square when the product of its parts is.
  return !(::BN_is_zero(above) && negative) && field.is_square(field.times(above, below));
}

// Five values of y cover eight points: 1 and -1 have one x each, the other three have two that
// differ in sign.
bool is_weak_signing_key(std::string_view public_key) {
  // The points whose eightfold is zero, without the sign of x.
  static const auto kWeak = [] {
    // Made on the first call and kept. A mistyped constant would throw here.
    std::array<std::string, 5> points;
    std::ranges::transform(
        std::array{"0000000000000000000000000000000000000000000000000000000000000000",
                   "0100000000000000000000000000000000000000000000000000000000000000",
                   "ecffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff7f",
                   "26e8958fc2b227b045c3f489f2ef98f0d5dfac05d3c63339b13802886d53fc05",
                   "c7176a703d4dd84fba3c0b760d10670f2a2053fa2c39ccc64ec7fd7792ac037a"},
        points.begin(), [](const char* hex) { return from_hex(hex).value(); });
    return points;
  }();
  std::string without_sign(public_key);
  // An empty string has no last byte to change. Other wrong sizes simply equal none of the five.
  if (!without_sign.empty()) without_sign.back() &= 0x7F;
  return std::ranges::count(kWeak, without_sign) > 0;
}

}  // namespace brask
