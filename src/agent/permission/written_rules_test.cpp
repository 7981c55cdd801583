/*
 * Feeds small settings documents and single rules to the checks and compares the messages that
 * come back, where an empty text means that nothing was thrown. Rules go through both places where
 * settings hold them, and patterns go straight to check_rule.
 */
#include "agent/permission/written_rules.h"

#include <gtest/gtest.h>

#include "base/failure_of.h"

namespace brask {
namespace {

TEST(WrittenRules, AreRefusedWhereNobodyWouldObeyThem) {
  const auto fault = [](const char* text) {
    return failure_of([&] { check_written_rules(parse_json(text)); });
  };
  const auto fault_of_rule = [&](const std::string& action) {
    const std::string rule =
        R"([{"action": ")" + action + R"(", "resource": "*", "effect": "deny"}])";
    // The same rule stands once in the policy and once in a profile, and the two messages are
    // joined. A refused rule therefore gives its message twice, as in `none + none` below.
    return fault((R"({"tool_permissions": {"policy": {"rules": )" + rule + "}}}").c_str()) +
           fault(
               (R"({"ai": {"agent_profiles": {"plan": {"tool_permission_rules": )" + rule + "}}}}")
                   .c_str());
  };
  for (const char* action : {"ExecCommand", "bash", "write_path", "worker_*", "*", "mcp__box__run",
                             "Search the web", "execcommand"}) {
    EXPECT_EQ(fault_of_rule(action), "") << action;
  }
  const std::string none =
      "There is no tool `ExecComand`, so a permission rule for it would do nothing";
  EXPECT_EQ(fault_of_rule("ExecComand"), none + none);
  const auto fault_of_pattern = [](const char* action, const char* resource) {
    return failure_of([&] { check_rule(action, resource); });
  };
  // An open bracket spoils a pattern for files unless it is escaped. The same sign is fine in a
  // command or an address, which aren't read as such patterns.
  EXPECT_NE(fault_of_pattern("Read", "[secret"), "");
  EXPECT_EQ(fault_of_pattern("Read", "\\[secret"), "");
  EXPECT_EQ(fault_of_pattern("ExecCommand", "[ -f x"), "");
  EXPECT_EQ(fault_of_pattern("WebFetch", "https://[::1"), "");
  EXPECT_EQ(fault(R"({"tool_permissions": {"policy": {}, "rules": []}})"),
            "Nobody reads `tool_permissions.rules` in the settings");
  EXPECT_EQ(fault(R"({"tool_permissions": {"policy": {"rule": []}}})"),
            "Nobody reads `tool_permissions.policy.rule` in the settings");
  EXPECT_EQ(fault("{}"), "");
}

}  // namespace
}  // namespace brask
