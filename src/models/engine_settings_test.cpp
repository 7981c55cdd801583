/*
 * Checks what settings keep when they are read and written, and how a session's model name, key
 * and provider kind are found. The tests for the key go down its order of sources step by step on
 * one object, so each step builds on the values set before it.
 */
#include "models/engine_settings.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(EngineSettings, KeepsWhatItWasGivenButNoSecrets) {
  auto config = from_json<EngineSettings>(parse_json(R"({
    "model":"m","api_key":"k","proxy_url":"http://u:p@h","proxy_password":"p",
    "send_reasoning":"off","provider":"gemini","reasoning_effort":null,"unknown":{"a":1},
    "hooks":{"pre_bash":["a",{"command":"b"}]},"compaction":{"enabled":true},
    "pricing_per_token":{"input":1,"output":2,"long":{"input":3,"output":4}}})"));
  EXPECT_EQ(config.api_key, "k");
  // An absent member takes the default of the struct, which is no limit, and not the 1000 of
  // fresh().
  EXPECT_EQ(config.max_turns, std::nullopt);
  const Json written = to_json(config);
  for (const char* secret : {"api_key", "proxy_url", "proxy_password"}) {
    EXPECT_EQ(written.find(secret), nullptr) << secret;
  }
  EXPECT_EQ(written["send_reasoning"], "never");
  // A hook may be bare text or an object. The text stays as it was, while the object is written
  // with its default timeout.
  EXPECT_EQ(written["hooks"]["pre_bash"], parse_json(R"(["a",{"command":"b","timeout_s":15.0}])"));
  EXPECT_EQ(written["pricing_per_token"]["cache_write"], nullptr);
  // What was written reads back to the same JSON, so saving again changes nothing.
  EXPECT_EQ(to_json(from_json<EngineSettings>(written)), written);

  const Json fresh = to_json(EngineSettings::fresh());
  EXPECT_EQ(fresh["max_turns"], 1000);
  EXPECT_EQ(fresh["reasoning_effort"], "high");
}

TEST(EngineSettings, NamesTheDeploymentOfAnAccount) {
  EngineSettings config;
  // "acme-" alone has nothing after the prefix and "none-" has an empty account, so both models
  // keep their names.
  config.accounts = {{"acme-", "team1"}, {"none-", ""}};
  for (const auto& [model, deployed] : std::map<std::string, std::string>{
           {"acme-coder-2", "acme/coder-2@team1"}, {"acme-", "acme-"}, {"none-x", "none-x"}}) {
    config.model = model;
    EXPECT_EQ(config.deployment_model(), deployed);
  }
}

TEST(EngineSettings, FindsTheKeyWhereverItStands) {
  ::setenv("OPENAI_API_KEY", " default ", 1);
  ::setenv("BRASK_TEST_KEY", "named", 1);
  EngineSettings config;
  // With neither a key nor a variable named, the usual key of the provider is taken, without the
  // blanks around it.
  EXPECT_EQ(config.resolve_api_key(), "default");
  config.api_key_env = "BRASK_TEST_KEY";
  EXPECT_EQ(config.resolve_api_key(), "named");
  // A blank key counts as none, so the named variable still holds.
  config.api_key = " ";
  EXPECT_EQ(config.resolve_api_key(), "named");
  config.api_key = " own ";
  EXPECT_EQ(config.resolve_api_key(), "own");
  config.api_key = std::nullopt;
  // OPENAI_API_KEY is still set here, but a named variable that is missing doesn't fall back to
  // it.
  config.api_key_env = "BRASK_TEST_NO_SUCH_KEY";
  EXPECT_EQ(config.resolve_api_key(), std::nullopt);

  // The vendor's key goes where requests go only if that is the vendor.
  config.api_key_env = std::nullopt;
  // Base, whole address, and whether a key is found. A whole address that isn't blank wins over
  // the base. When both are blank the usual service counts, which gets its key.
  const std::tuple<const char*, const char*, bool> cases[] = {
      {"https://relay.example/v1", " ", false},
      {"https://relay.example/v1", " https://api.openai.com/v1/responses ", true},
      {"https://api.openai.com/v1", "https://relay.example/v1/responses", false},
      {" ", "", true}};
  for (const auto& [base, whole, has_key] : cases) {
    config.api_base = base;
    config.request_url = whole;
    EXPECT_EQ(config.resolve_api_key().has_value(), has_key) << base << whole;
  }
  ::unsetenv("OPENAI_API_KEY");
  ::unsetenv("BRASK_TEST_KEY");
}

TEST(ProviderKind, IsFoundByManyNames) {
  using enum ProviderKind;
  EXPECT_EQ(parse_provider_kind(" Claude "), anthropic);
  EXPECT_EQ(provider_kind_of_catalog("DeepSeek"), openai_chat);
  EXPECT_EQ(provider_kind_of_catalog("gemini-native"), gemini);
  EXPECT_EQ(provider_kind_of_catalog("nobody"), std::nullopt);
  // Case, blanks, a slash at the end and a query don't hide the path.
  EXPECT_EQ(provider_kind_for_endpoint(openai_chat, " https://h/v1/RESPONSES/?x=1 "),
            openai_responses);
  // The bare word is no address with such a path, so the kind stays. The next line shows that a
  // kind other than openai_chat stays even with that path.
  EXPECT_EQ(provider_kind_for_endpoint(openai_chat, "responses"), openai_chat);
  EXPECT_EQ(provider_kind_for_endpoint(anthropic, "https://h/responses"), anthropic);
  EXPECT_EQ(parse_permission_policy(" Allow"), BashPermissionPolicy::auto_approve);
  EXPECT_EQ(parse_permission_policy("always-ask"), std::nullopt);
}

}  // namespace
}  // namespace brask
