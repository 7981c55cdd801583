/*
 * Checks how the rules of one agent are joined with those for all, and that unreadable ones
 * surface only for the agent they belong to.
 */
#include "settings/config/permission_config.h"

#include <gtest/gtest.h>

#include "base/failure_of.h"

namespace brask {
namespace {

TEST(PermissionRules, OfAnAgentStandBehindThoseForAll) {
  const PermissionRules rules(parse_json(R"({
    "tool_permissions": {"policy": {"rules": [{"action": "a", "resource": "*", "effect": "ask"}]}},
    "ai": {"agent_profiles": {
      "Standard": {"tool_permission_rules": [{"action": "b", "resource": "*", "effect": "deny"}]},
      "plan": {"tool_permission_rules": 7}}}})"));
  // Joins the actions in the order of the rules, so "ab" also proves that the common rule comes
  // first.
  const auto actions = [&](std::string_view agent) {
    std::string actions;
    for (const PermissionRule& rule : rules.of(agent)) actions += rule.action;
    return actions;
  };
  EXPECT_EQ(actions("standard"), "ab") << "agents go by several names";
  EXPECT_EQ(actions("review"), "a");
  // The 7 is no list, yet constructing `rules` and asking for other agents succeeded.
  EXPECT_NE(failure_of([&] { actions("plan"); }), "") << "a rule that can't be read isn't lost";
}

}  // namespace
}  // namespace brask
