#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/crypto/lenient_base64.h"
#include "base/crypto/random.h"
#include "base/crypto/seal.h"
#include "base/failure.h"

namespace brask {
namespace {

TEST(Hash, IsTheKnownOne) {
  EXPECT_EQ(to_hex(sha256("abc")),
            "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
  EXPECT_EQ(fnv1a_hex("a"), "af63dc4c8601ec8c");
}

TEST(Base64, ReadsOnlyWhatItWrites) {
  const std::vector<std::pair<std::string, std::string>> cases = {
      {"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"\xFB\xFF\xFE!", "+//+IQ=="}};
  for (const auto& [bytes, text] : cases) {
    EXPECT_EQ(to_base64(bytes), text);
    EXPECT_EQ(from_base64(text), bytes);
  }
  for (const char* text :
       {"Zg", "Zg=", "Zh==", "Zm9=", "Z===", "====", "Zg==Zg==", "Zm 9", "-_-_"}) {
    EXPECT_EQ(from_base64(text), std::nullopt) << text;
  }
}

TEST(LenientBase64, ReadsWhatPeopleCallSo) {
  for (const auto& [text, bytes] : std::vector<std::pair<const char*, const char*>>{
           {"YWJj", "abc"}, {"YW Jj\n", "abc"}, {"YWI", "ab"}, {"YWI=", "ab"}, {"-_", "\xFB"}}) {
    EXPECT_EQ(from_lenient_base64(text), bytes) << text;
  }
  for (const char* text : {"Y", "Y===", "YW*j"}) {
    EXPECT_THROW(from_lenient_base64(text), Failure) << text;
  }
}

TEST(Seal, OpensOnlyWithItsKeyAndUnchanged) {
  const std::string key(32, 'k');
  for (const std::string secret :
       {"", "s", "a longer secret that fills several blocks of the cipher"}) {
    const std::string sealed = seal(key, secret);
    EXPECT_NE(sealed, seal(key, secret));
    EXPECT_EQ(unseal(key, sealed), secret);
    EXPECT_EQ(unseal(std::string(32, 'x'), sealed), std::nullopt);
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
  EXPECT_THAT(uuid,
              testing::MatchesRegex("[0-9a-f]+-[0-9a-f]+-4[0-9a-f]+-[89ab][0-9a-f]+-[0-9a-f]+"));
  EXPECT_EQ(uuid.size(), 36u);
  EXPECT_NE(uuid, new_uuid());
}

}  // namespace
}  // namespace brask
