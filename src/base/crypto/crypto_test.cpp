/*
 * Holds the crypto functions against published vectors and against input that has to be refused.
 * Where a standard gives the bytes, the result must be exactly those. Where the output is random,
 * the tests check what has to hold anyway: two results differ, and a sealed text opens again. The
 * strict readers of text are tested in both directions, so that each value has one spelling; they
 * answer with nothing, while the lenient one throws Failure.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/crypto/device_keys.h"
#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/crypto/lenient_base64.h"
#include "base/crypto/mac.h"
#include "base/crypto/random.h"
#include "base/crypto/seal.h"
#include "base/failure.h"

namespace brask {
namespace {

TEST(Hash, IsTheKnownOne) {
  EXPECT_EQ(to_hex(sha256("abc")),
            "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
  // One round of the hash: the start value xor 0x61, times the prime, cut to 64 bits.
  EXPECT_EQ(fnv1a_hex("a"), "af63dc4c8601ec8c");
}

TEST(Base64, ReadsOnlyWhatItWrites) {
  // The last case reaches both special characters: FB FF FE splits into 62, 63, 63, 62, which is
  // "+//+", and the 21 left over gives "IQ==".
  const std::vector<std::pair<std::string, std::string>> cases = {
      {"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"\xFB\xFF\xFE!", "+//+IQ=="}};
  for (const auto& [bytes, text] : cases) {
    EXPECT_EQ(to_base64(bytes), text);
    EXPECT_EQ(from_base64(text), bytes);
  }
  // Zh== has the right form, but the h is 33, and the last four of its bits, 0001, belong to no
  // byte. Zm9= fails likewise with two bits left over. Z=== keeps one = after two are taken off,
  // and that is no digit.
  for (const char* text :
       {"Zg", "Zg=", "Zh==", "Zm9=", "Z===", "====", "Zg==Zg==", "Zm 9", "-_-_"}) {
    EXPECT_EQ(from_base64(text), std::nullopt) << text;
  }
}

TEST(LenientBase64, ReadsWhatPeopleCallSo) {
  // The last case is 62 and 63 in the other alphabet: 62 << 2 | 63 >> 4 is 251, or FB.
  for (const auto& [text, bytes] : std::vector<std::pair<const char*, const char*>>{
           {"YWJj", "abc"}, {"YW Jj\n", "abc"}, {"YWI", "ab"}, {"YWI=", "ab"}, {"-_", "\xFB"}}) {
    EXPECT_EQ(from_lenient_base64(text), bytes) << text;
  }
  // Y fails by its length. Y=== has four characters and passes that check, but its second place
  // holds no value.
  for (const char* text : {"Y", "Y===", "YW*j"}) {
    EXPECT_THROW(from_lenient_base64(text), Failure) << text;
  }
}

TEST(Base64url, ReadsOnlyWhatItWrites) {
  for (const auto& [bytes, text] : std::vector<std::pair<std::string, std::string>>{
           {"", ""}, {"f", "Zg"}, {"fo", "Zm8"}, {"foo", "Zm9v"}, {"\xFB\xFF\xFE!", "-__-IQ"}}) {
    EXPECT_EQ(to_base64url(bytes), text);
    EXPECT_EQ(from_base64url(text), bytes);
  }
  // Padding and the standard alphabet are refused here even where from_base64() would take them. Z
  // and Zm9vZ leave one character over, which is too little for a byte.
  for (const char* text : {"Zg==", "Zg=", "Zh", "Zm9", "Z", "Zm9vZ", "+//+IQ", "Zm 9", "Zm9v\n"}) {
    EXPECT_EQ(from_base64url(text), std::nullopt) << text;
  }
}

TEST(Hex, ReadsBothCasesAndNothingElse) {
  // The length is given because the first byte is zero and would end the literal at once.
  EXPECT_EQ(from_hex("00fFA0"), std::string("\0\xFF\xA0", 3));
  // The @ and the G lie right beside the letters that count: with the bit for lower case set, they
  // become the neighbours of a and f.
  for (const char* text : {"abc", "zz", "0x", "@@", "0 ", "1G", "\xC3\xA9"}) {
    EXPECT_EQ(from_hex(text), std::nullopt) << text;
  }
}

// Throws when a constant of a test is mistyped, instead of testing with wrong bytes.
std::string hex(std::string_view text) { return from_hex(text).value(); }

// RFC 4231.
TEST(Hmac, IsThatOfTheStandard) {
  // Longer than the 64 byte block of SHA-256, so the key itself has to be hashed first.
  const std::string long_key(131, '\xAA');
  for (const auto& [key, text, code] :
       std::vector<std::tuple<std::string, std::string, std::string>>{
           {std::string(20, '\x0B'), "Hi There",
            "b0344c61d8db38535ca8afceaf0bf12b881dc200c9833da726e9376c2e32cff7"},
           {long_key, "Test Using Larger Than Block-Size Key - Hash Key First",
            "60e431591ee0b67f0d8a26aacbf5b77f8e0bc6213728c5140546040f0ee37f54"}}) {
    EXPECT_EQ(to_hex(hmac_sha256(key, text)), code);
  }
}

// RFC 5869.
TEST(Hkdf, IsThatOfTheStandard) {
  // 42 bytes are more than one digest of 32, so the expansion needs a second block and has to cut
  // it after 10 bytes.
  EXPECT_EQ(to_hex(hkdf_sha256(std::string(22, '\x0B'), hex("000102030405060708090a0b0c"),
                               hex("f0f1f2f3f4f5f6f7f8f9"), 42)),
            "3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5bf34007208d5b887185865");
  // The same key material with salt and info empty, which the standard allows.
  EXPECT_EQ(to_hex(hkdf_sha256(std::string(22, '\x0B'), {}, {}, 42)),
            "8da4e775a563c18f715f802a063c5a31b8a11f5c5ee1879ec3454e5f3c738d2d9d201395faa4b61a96c8");
}

// RFC 7748.
TEST(AgreementKey, AgreesAsInTheStandard) {
  const AgreementKey key(hex("5dab087e624a8a4b79e17f8b83800ee66f3bb1292618b6fd1c2f8b27ff88e0eb"));
  EXPECT_EQ(to_hex(key.public_key()),
            "de9edb7d7b7dc1b4d35b61c2ece435373f8343c85b78674dadfc7e146f882b4f");
  const auto shared =
      key.agree(hex("8520f0098930a754748b7ddcb43ef75a0dbf3a0d26381af4eba4a98eaa9b4e6a"));
  EXPECT_EQ(to_hex(shared.value()),
            "4a5d9d5ba4ce2de1728e3bf480350f25e07e21c947d19e3376f09b3c1e161742");
}

// The first three are 0, 1 and -1 modulo the prime. With them the result is zero for whatever
// secret this side has, so a new one serves on each run. The last is refused for its size.
TEST(AgreementKey, AgreesOnNothingThatAnybodyKnows) {
  const AgreementKey key(new_device_secret());
  for (const char* other :
       {"0000000000000000000000000000000000000000000000000000000000000000",
        "0100000000000000000000000000000000000000000000000000000000000000",
        "ecffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff7f", "01"}) {
    EXPECT_FALSE(key.agree(hex(other))) << other;
  }
}

// RFC 8032.
TEST(SigningKey, SignsAsInTheStandard) {
  // The signature follows from seed and text alone, without randomness, so it can be compared byte
  // by byte. The texts are hexadecimal too: the first is empty, the second is the one byte 72.
  for (const auto& [seed, text, public_key, signature] : std::vector<std::array<const char*, 4>>{
           {"9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60", "",
            "d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a",
            "e5564300c360ac729086e2cc806e828a84877f1eb8e5d974d873e065224901555fb8821590a33bacc61e39"
            "701cf9b46bd25bf5f0595bbe24655141438e7a100b"},
           {"4ccd089b28ff96da9db6c346ec114e0f5b8a319f35aba624da8cf6ed4fb8a6fb", "72",
            "3d4017c3e843895a92b70aa74d1b7ebc9c982ccf2ec4968cc0cd55f12af4660c",
            "92a009a9f0d4cab8720e820b5f642540a2b27b5416503f8fb3762223ebdb69da085ac1e43e15996e458f36"
            "13d0f11d8c387b2eaeb4302aeeb00d291612bb0c00"}}) {
    const SigningKey key(hex(seed));
    EXPECT_EQ(to_hex(key.public_key()), public_key);
    EXPECT_EQ(to_hex(key.sign(hex(text))), signature);
    EXPECT_TRUE(is_signed_by(key.public_key(), hex(text), hex(signature)));
    EXPECT_FALSE(is_signed_by(key.public_key(), "another text", hex(signature)));
    EXPECT_FALSE(
        is_signed_by(SigningKey(new_device_secret()).public_key(), hex(text), hex(signature)));
  }
}

TEST(Signatures, AreAcceptedInOneFormOnly) {
  // Adding the order leaves the equation of the signature true, so only the check of the range can
  // refuse this second form.
  const std::string key = hex("d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a");
  // The first of RFC 8032 with the order of the group added to its second half.
  EXPECT_FALSE(is_signed_by(
      key, "",
      hex("e5564300c360ac729086e2cc806e828a84877f1eb8e5d974d873e065224901554c8c7872aa064e049dbb3013"
          "fbf29380d25bf5f0595bbe24655141438e7a101b")));
  EXPECT_FALSE(is_signed_by(key, "", "short"));
  // With the neutral point as the key, this is a signature of everything.
  const std::string neutral = "\1" + std::string(31, '\0');
  // The half that is a point is neutral as well, and the number is zero, so the equation says that
  // zero is zero for any text.
  EXPECT_FALSE(is_signed_by(neutral, "anything", neutral + std::string(32, '\0')));
}

TEST(SigningKey, IsAPointOfTheCurve) {
  const std::string zeros(31, '\0');
  // The lowest byte comes first, so y is the small number itself and the sign bit in the last byte
  // is clear.
  for (const char y : {3, 4, 5, 6, 9, 10}) EXPECT_TRUE(is_signing_key(y + zeros)) << int(y);
  for (const char y : {2, 7, 8, 11}) EXPECT_FALSE(is_signing_key(y + zeros)) << int(y);
  // 4 again, the prime of the curve added; a negative zero; a byte too few.
  const std::string tail = std::string(30, '\xFF') + '\x7F';
  // The prime begins with the byte ED in this order, and ED + 4 is F1.
  EXPECT_FALSE(is_signing_key('\xF1' + tail));
  EXPECT_FALSE(is_signing_key('\1' + std::string(30, '\0') + '\x80'));
  EXPECT_FALSE(is_signing_key(zeros));
}

// The sixteenth published case of GCM.
TEST(Seal, IsThatOfTheStandardWithAGivenNonce) {
  const std::string key = hex("feffe9928665731c6d6a8f9467308308feffe9928665731c6d6a8f9467308308");
  const std::string nonce = hex("cafebabefacedbaddecaf888");
  const std::string context = hex("feedfacedeadbeeffeedfacedeadbeefabaddad2");
  const std::string text = hex(
      "d9313225f88406e5a55909c5aff5269a86a7a9531534f7da2e4c303d8a318a721c3c0c95956809532fcf0e2449a6"
      "b525b16aedf5aa0de657ba637b39");
  // The 60 bytes of the encrypted text, then the 16 of the tag.
  const std::string sealed = hex(
      "522dc1f099567d07f47f37a32a84427d643a8cdcbfe5c0c97598a2bd2555d1aa8cb08e48590dbb3da7b08b105682"
      "8838c5f61e6393ba7a0abcc9f66276fc6ece0f4e1768cddf8853bb2d551b");
  EXPECT_EQ(seal_with_nonce(key, nonce, text, context), sealed);
  EXPECT_EQ(unseal_with_nonce(key, nonce, sealed, context), text);
  // The tag covers the context too, so the right key and nonce aren't enough.
  EXPECT_EQ(unseal_with_nonce(key, nonce, sealed, ""), std::nullopt);
  EXPECT_EQ(unseal_with_nonce(key, nonce, "short", context), std::nullopt);
}

TEST(Seal, OpensOnlyWithItsKeyAndUnchanged) {
  const std::string key(32, 'k');
  for (const std::string secret :
       {"", "s", "a longer secret that fills several blocks of the cipher"}) {
    const std::string sealed = seal(key, secret);
    // The same key and secret must not give the same bytes twice.
    EXPECT_NE(sealed, seal(key, secret));
    EXPECT_EQ(unseal(key, sealed), secret);
    EXPECT_EQ(unseal(std::string(32, 'x'), sealed), std::nullopt);
    // Flips one bit in each byte in turn, so a part that no check covers would show up with its
    // position.
    for (std::size_t at = 0; at < sealed.size(); ++at) {
      std::string changed = sealed;
      changed[at] ^= 1;
      EXPECT_EQ(unseal(key, changed), std::nullopt) << at;
    }
  }
  EXPECT_EQ(unseal(key, "short"), std::nullopt);
}

TEST(Uuid, HasItsFormAndIsNew) {
  const std::string uuid = new_uuid();
  // The 4 marks the version and the 8, 9, a or b the variant. The pattern leaves the lengths of
  // the groups open, so the size is checked apart.
  EXPECT_THAT(uuid,
              testing::MatchesRegex("[0-9a-f]+-[0-9a-f]+-4[0-9a-f]+-[89ab][0-9a-f]+-[0-9a-f]+"));
  EXPECT_EQ(uuid.size(), 36u);
  EXPECT_NE(uuid, new_uuid());
}

}  // namespace
}  // namespace brask
