#include "extensions/agents/subagent_switches.h"

#include <utility>

#include "base/json/first_member.h"
#include "base/text/fill_in.h"
#include "extensions/mode_word.h"
#include "settings/config/key_path.h"

namespace brask {

namespace {

class SubagentSwitches final : public KernelExtension {
 public:
  SubagentSwitches(std::string mode, const ConfigStore& settings)
      : mode_(std::move(mode)), settings_(settings) {}

  std::string_view id() const override { return "brask.subagent_switches"; }

  ToolCallDecision before_tool_call(std::string_view tool, std::string_view,
                                    const Json& arguments) override {
    if (tool != "AgentSpawn") return {};
    const std::string agent(
        trim(first_member(arguments, {"agent", "agent_type"}).text().value_or("")));
    const auto settings = settings_.document();
    const Json* switches =
        find_at_path(*settings, "ai.agent_profiles." + mode_ + ".subagent_overrides");
    if (!switches || (*switches)[agent] != "disabled") return {};
    return {.blocked = fill_in("the user has switched off subagent `{}` here", agent)};
  }

 private:
  const std::string mode_;
  const ConfigStore& settings_;
};

}  // namespace

std::shared_ptr<KernelExtension> subagent_switches(const std::string& mode,
                                                   const ConfigStore& settings) {
  return std::make_shared<SubagentSwitches>(mode_word(mode), settings);
}

}  // namespace brask
