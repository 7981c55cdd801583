#include "agent/history/seals.h"

#include <gtest/gtest.h>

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
    EXPECT_FALSE(has_seal(parse_json(left))) << left;
  }
  EXPECT_FALSE(has_seal(parse_json(R"({"role":"user","content":"s"})")));
}

TEST(Seals, BelongToWhoeverIsAsked) {
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"https://relay.example/v1", " ", "relay.example:443"},
      {"https://relay.example/v1", "https://other.example:8443/x", "other.example:8443"},
      {"", "", "api.anthropic.com:443"}};
  for (const auto& [base, whole, host] : cases) {
    CorvaleConfig config;
    config.provider = ProviderKind::anthropic;
    config.api_base = base;
    config.request_url = whole;
    EXPECT_EQ(service_host(config), host);
  }
}

}  // namespace
}  // namespace brask
