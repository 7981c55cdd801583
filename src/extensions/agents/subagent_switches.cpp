/*
 * Makes the switches in agent profiles take effect. An extension refuses AgentSpawn calls for
 * subagents that are disabled for the mode of the current turn; it asks for the settings at each
 * such call, so it needs no restart to see a change. Apart from that, the tools that are off for
 * each mode are worked out from ticks and removals.
 */
#include "extensions/agents/subagent_switches.h"

#include "agent/subagents/custom_agent.h"
#include "agent/tool_effects.h"
#include "base/json/first_member.h"
#include "base/json/texts_in.h"
#include "base/text/fill_in.h"
#include "settings/config/agent_identity.h"
#include "settings/config/global_config.h"

namespace brask {

namespace {

class SubagentSwitches final : public KernelExtension {
 public:
  explicit SubagentSwitches(const ConfigStore& settings) : settings_(settings) {}

  std::string_view id() const override { return "brask.subagent_switches"; }

  // Has to come before the turn's tool calls, which are judged by the profile of this mode.
  void before_turn(BeforeTurnCtx& turn) override { mode_ = turn.mode_id; }

  ToolCallDecision before_tool_call(std::string_view tool, std::string_view,
                                    const Json& arguments) override {
    if (tool != "AgentSpawn") return {};
    const std::string agent(
        trim(first_member(arguments, {"agent", "agent_type"}).text().value_or("")));
    // Kept until the end, since the profile and the switches below are references into it.
    const auto settings = settings_.config();
    const auto& profiles = settings->ai.agent_profiles;
    const auto profile = profiles.find(canonical_agent_config_id(mode_));
    if (profile == profiles.end()) return {};
    const auto& switches = profile->second.subagent_overrides;
    const auto found = switches.find(agent);
    // Only an explicit `disabled` blocks. No profile, no switch or another state lets the call
    // through.
    if (found == switches.end() || found->second != AgentSubagentOverrideState::disabled) return {};
    return {.blocked = fill_in("the user has switched off subagent `{}` here", agent)};
  }

 private:
  const ConfigStore& settings_;
  std::string mode_;
};

}  // namespace

std::vector<std::string> unticked_tools(const Json& profile) {
  // No list of ticks means that nothing was left out, whereas an empty list means that everything
  // on offer was.
  if (!profile["enabled_tools"].array()) return {};
  const auto ticked = texts_in(profile["enabled_tools"]);
  if (const Json& offered = profile[kOfferedTools]; offered.array()) {
    return tools_without(texts_in(offered), ticked);
  }
  // Without a record of the offer it is inferred from the ticks: if all of them were on offer
  // formerly, formerly_left_out() decides, otherwise today's defaults do.
  const bool is_former = tools_without(ticked, formerly_offered_tools()).empty();
  return is_former ? formerly_left_out(ticked)
                   : tools_without(default_tools_for_kind("mode"), ticked);
}

std::map<std::string, std::vector<std::string>> switched_off_tools(const AgentProfiles& profiles) {
  std::map<std::string, std::vector<std::string>> off;
  for (const auto& [id, profile] : profiles) {
    std::vector<std::string> tools = unticked_tools(profile.others);
    // A tool that is both unticked and removed stands in the list twice.
    tools.insert(tools.end(), profile.removed_tools.begin(), profile.removed_tools.end());
    const std::string mode = id == kStandardAgent ? "standard" : id;
    // A mode with nothing switched off gets no entry.
    if (!tools.empty()) off.emplace(mode, std::move(tools));
  }
  return off;
}

std::shared_ptr<KernelExtension> subagent_switches(const ConfigStore& settings) {
  return std::make_shared<SubagentSwitches>(settings);
}

}  // namespace brask
