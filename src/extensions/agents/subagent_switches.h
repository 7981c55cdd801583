// What the user has switched off for a mode.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "agent/turn/kernel_extension.h"
#include "settings/config/config_store.h"

namespace brask {

struct AgentProfiles;

// The tools that are switched off, by the mode's id, as EngineSettings has them.
std::map<std::string, std::vector<std::string>> switched_off_tools(const AgentProfiles& profiles);

// Where a profile has the tools among which the user has ticked some. Older ones lack it.
inline constexpr const char* kOfferedTools = "offered_tools";
// Those that he has left out.
std::vector<std::string> unticked_tools(const Json& profile);

// An agent gets no help from those that are switched off for it. For one session. The settings have
// to outlive it.
std::shared_ptr<KernelExtension> subagent_switches(const ConfigStore& settings);

}  // namespace brask
