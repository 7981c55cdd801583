/*
 * Checks which names count as secret, how far masking reaches, and where a returning mask is
 * reported.
 */
#include "settings/config/redaction.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(Redaction, KnowsSecretsByTheirNames) {
  // "hotkey_token" holds both a harmless word and a secret one, and the secret one must win.
  for (const char* name : {"apiKey", "client_secret", "session_token", "webhook_url", "signingKey",
                           "hotkey_token", "Authorization"}) {
    EXPECT_TRUE(is_sensitive_config_key(name)) << name;
  }
  for (const char* name : {"hotkey", "keybindings", "keyboard_layout", "keywords", "model"}) {
    EXPECT_FALSE(is_sensitive_config_key(name)) << name;
  }
}

TEST(Redaction, MasksSecretsWhereverTheyStand) {
  // The token is an object here, to show that it is replaced whole and not searched.
  const Json models =
      parse_json(R"([{"id": "a", "api_key": "sk-1", "auth": {"token": {"x": 1}}}])");
  EXPECT_EQ(
      redact_config_value("ai.models", models),
      parse_json(R"([{"id": "a", "api_key": "[REDACTED]", "auth": {"token": "[REDACTED]"}}])"));
  // The last name, "value", is harmless; the one before it decides.
  EXPECT_EQ(redact_config_value("ai.api_key.value", "x"), Json("[REDACTED]"));
}

TEST(Redaction, FindsAMaskThatWouldReplaceASecret) {
  const Json known = parse_json(R"({"ai": {"models": [{"api_key": ""}, {"api_key": "sk-1"}]}})");
  const Json masked =
      parse_json(R"({"ai": {"models": [{"api_key": "[REDACTED]"}, {"api_key": "[REDACTED]"}]}})");
  // The first model's stored key is empty, so its mask replaces nothing and the second is the one
  // reported.
  EXPECT_EQ(find_redacted_overwrite(known, masked), "ai.models[1].api_key");
  EXPECT_EQ(find_redacted_overwrite({}, masked), std::nullopt);
}

}  // namespace
}  // namespace brask
