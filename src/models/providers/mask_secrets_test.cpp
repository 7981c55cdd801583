#include "models/providers/mask_secrets.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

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
