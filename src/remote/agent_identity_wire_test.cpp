#include "remote/agent_identity_wire.h"

#include <gtest/gtest.h>

#include "base/failure_of.h"

namespace brask {
namespace {

using enum AgentNaming;

TEST(AgentIdentityWire, TranslatesIdsWhereTheyStand) {
  struct Case {
    const char* command;
    const char* there;  // as the other machine writes it
    const char* here;
  };
  const Case cases[] = {
      {"x", R"({"agentType":"agentic","modeId":"mine"})",
       R"({"agentType":"Standard","modeId":"mine"})"},
      {"x", R"({"agentType":"agentic","source":"user"})",
       R"({"agentType":"agentic","source":"user"})"},
      {"x", R"([{"id":"agentic","toolCount":3},{"id":"agentic"}])",
       R"([{"id":"Standard","toolCount":3},{"id":"agentic"}])"},
      {"x", R"({"prompt":{"modeId":"agentic"},"parts":{"modeId":"agentic"}})",
       R"({"parts":{"modeId":"Standard"},"prompt":{"modeId":"agentic"}})"},
      {"x", R"({"allowedParentAgentIds":["agentic",7]})",
       R"({"allowedParentAgentIds":["Standard",7]})"},
      {"set_config",
       R"({"path":"ai.agent_profiles.coding_shared.profile_id","value":"coding_shared"})",
       R"({"path":"ai.agent_profiles.Standard.profile_id","value":"Standard"})"},
      {"get_configs", R"({"request":{"paths":["ai.agent_profiles.coding_shared","app"]}})",
       R"({"request":{"paths":["ai.agent_profiles.Standard","app"]}})"},
  };
  for (const auto& [command, there, here] : cases) {
    EXPECT_EQ(write_json(translate_agent_command(command, parse_json(there), current)), here);
    EXPECT_EQ(translate_agent_command(command, parse_json(here), former), parse_json(there));
  }
}

TEST(AgentIdentityWire, AnswersAreReadByWhatWasAsked) {
  const Json asked = {{"path", "ai.agent_profiles"}};
  const auto answer = [&](const std::string& stored) {
    return write_json(translate_agent_answer("get_config", parse_json(stored), asked, current));
  };
  EXPECT_EQ(answer(R"({"coding_shared":{"a":1},"Standard":{"a":1,"b":2}})"),
            R"({"Standard":{"a":1,"b":2}})");
  EXPECT_EQ(failure_of([&] { answer(R"({"coding_shared":{"a":1},"Standard":{"a":2}})"); }),
            "Conflicting Agent profile aliases; original configuration was preserved");
  EXPECT_EQ(write_json(translate_agent_answer(
                "get_configs", parse_json(R"({"ai.agent_profiles.coding_shared.x":"agentic"})"), {},
                current)),
            R"({"ai.agent_profiles.Standard.x":"agentic"})");
}

}  // namespace
}  // namespace brask
