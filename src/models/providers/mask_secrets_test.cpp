#include "models/providers/mask_secrets.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

constexpr const char* kKey =
    "-----BEGIN EC PRIVATE KEY-----\n"
    "MHcCAQEEIK0PNXFexim4oQD3v+CdyJJqGMOR/qsqRzV+yIl5MjbHoAoGCCqGSM49\n"
    "AwEHoUQDQgAEm90+JhWJufVZHvJVcd+mOjWE/BAflZi/L+omgeA+b4Pc34kolsEB\n"
    "R2p2vWK9Z69O4jIeVWSehpQayN2Lf+GpGA==\n"
    "-----END EC PRIVATE KEY-----\n";

std::string replaced(std::string text, const std::string& from, const std::string& to) {
  for (std::size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size()) {
    text.replace(at, from.size(), to);
  }
  return text;
}

TEST(MaskSecrets, LeavesNoPrivateKeyHoweverItIsWritten) {
  const std::string key = kKey;
  const std::string ways[] = {
      key,
      replaced(key, "\n", "\r\n"),
      "+" + replaced(key, "\n", "\n+"),
      "@@ -3 +3 @@\n-" + replaced(key.substr(key.find("\nAwE") + 1), "\n", "\n-"),
      "const char* key =\n    \"" + replaced(key, "\n", "\\n\"\n    \""),
      R"({"type": "service", "private_key": ")" + replaced(key, "\n", "\\n") + "\"}",
      "KEY=" + replaced(key, "\n", " "),
  };
  for (const std::string& text : ways) {
    const std::string masked = mask_secrets(text, {});
    for (const char* part : {"MHcC", "AwEH", "R2p2"}) {
      EXPECT_EQ(masked.find(part), masked.npos) << masked;
    }
    EXPECT_NE(masked.find("-----END EC PRIVATE KEY-----"), masked.npos) << masked;
    EXPECT_EQ(mask_secrets(masked, {}), masked) << "once is enough";
  }
}

TEST(MaskSecrets, LeavesWhatOnlyTellsOfKeys) {
  const std::string texts[] = {
      "+A key begins with \"-----BEGIN OPENSSH PRIVATE KEY-----\" and\n+then\n+comes more of it.\n",
      "-----BEGIN PRIVATE KEY-----\n...\n-----END PRIVATE KEY-----\nKeep it.\n",
      "+" + std::string(70, '=') + "\n+Keys\n+" + std::string(70, '/') + "\n",
      "--- a/src/main/java/com/example/application/product/feature/settings/Keys.java\n",
  };
  for (const std::string& text : texts) EXPECT_EQ(mask_secrets(text, {}), text);
}

TEST(MaskSecrets, LeavesNoCredentialInTexts) {
  const std::vector<std::string> known = {" abcdef-123456 ", "six666", "abc", "pa\"ss\\word"};
  const std::pair<const char*, const char*> cases[] = {
      {"key abcdef-123456 and six666, abc", "key ab••••56 and ••••, abc"},
      {R"({"x": "pa\"ss\\word"})", R"({"x": "pa••••rd"})"},
      {"Authorization: Bearer xyz, more", "Authorization: Bearer ••••, more"},
      {"X-API-Key: k1\r\n", "X-API-Key: ••••\r\n"},
      {"password = x y # mine", "password = •••• # mine"},
      {R"(  "apiKey": "a\"b",)", R"(  "apiKey": "••••",)"},
      {R"({"a":{"apiKey":"k1","secret":"k2"},"b":[{"token":'k3'}]})",
       R"({"a":{"apiKey":"••••","secret":"••••"},"b":[{"token":'••••'}]})"},
      {R"("token": "$")", R"("token": "$")"},
      {"token: null\ntoken:\n", "token: null\ntoken:\n"},
      {"\"token\": {\n  \"max\": 5", "\"token\": {\n  \"max\": 5"},
      {"url: https://x.example/?api_key=k&n=1", "url: https://x.example/?api_key=••••&n=1"},
      {"-a://me:k1@h/x +b://me:k2@h", "-a://me:••••@h/x +b://me:••••@h"},
      {"sent sk-abcdefgh to us, sk-short", "sent sk-•••• to us, sk-short"},
      {"task-management-of-ghp_1234567890123456", "task-management-of-ghp_••••"},
      {"", ""},
  };
  for (const auto& [text, expected] : cases) {
    const std::string masked = mask_secrets(text, known);
    EXPECT_EQ(masked, expected);
    EXPECT_EQ(mask_secrets(masked, known), masked) << "once is enough";
  }
}

}  // namespace
}  // namespace brask
