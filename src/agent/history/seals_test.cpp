/*
 * Checks that seals are found and taken out in the wire formats of a table, and that the name of a
 * seal depends on address, account and model without containing the key. The second test changes
 * one setting at a time from a common base, so a name that left one of them out would show up as a
 * duplicate.
 */
#include "agent/history/seals.h"

#include <gtest/gtest.h>

#include <set>

#include "models/engine_settings.h"

namespace brask {
namespace {

TEST(Seals, StayWithTheServiceThatHasMadeThem) {
  const struct {
    const char* sealed;
    const char* left;
  } kCases[] = {
      {R"({"type":"reasoning","summary":[],"encrypted_content":"s"})", "null"},
      {R"({"role":"assistant","content":[{"type":"thinking","thinking":"hm","signature":"s"},
           {"type":"redacted_thinking","data":"s"},{"type":"tool_use","id":"c"}]})",
       R"({"role":"assistant","content":[{"type":"tool_use","id":"c"}]})"},
      {R"({"role":"assistant","content":[{"type":"redacted_thinking","data":"s"}]})", "null"},
      {R"({"role":"model","parts":[{"text":"a"},{"functionCall":{},"thoughtSignature":"s"}]})",
       R"({"role":"model","parts":[{"text":"a"},{"functionCall":{}}]})"},
      {R"({"role":"assistant","content":"a","reasoning_details":[{"data":"s"}]})",
       R"({"role":"assistant","content":"a"})"}};
  for (const auto& [sealed, left] : kCases) {
    EXPECT_TRUE(has_seal(parse_json(sealed))) << sealed;
    EXPECT_EQ(without_seals(parse_json(sealed)), parse_json(left));
    // Some cases leave nothing, so this also asks has_seal about null, which it must bear.
    EXPECT_FALSE(has_seal(parse_json(left))) << left;
  }
  EXPECT_FALSE(has_seal(parse_json(R"({"role":"user","content":"s"})")));
}

TEST(Seals, BelongToAnAddressAnAccountAndAModel) {
  EngineSettings config;
  config.provider = ProviderKind::anthropic;
  config.api_base = "https://gateway.example/v1";
  config.api_key = "secret";
  config.model = "one";
  EngineSettings address = config, account = config, model = config;
  address.request_url = "https://other.example/messages";
  account.api_key = "another";
  model.model = "two";
  const std::set<std::string> seals = {seal_of(config), seal_of(address), seal_of(account),
                                       seal_of(model)};
  // A set drops duplicates, so 4 means that no two of the configurations share a name.
  EXPECT_EQ(seals.size(), 4u);
  EXPECT_EQ(seal_of(config).find("secret"), std::string::npos);
}

}  // namespace
}  // namespace brask
