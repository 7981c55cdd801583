// The names that the built-in coding agent has had.
#pragma once

#include <string>
#include <string_view>

#include "base/json/record.h"

namespace brask {

inline constexpr std::string_view kStandardAgent = "Standard";

// Whether an id, whatever its case and the space around it, is a former name of
// the standard agent.
bool is_legacy_agent_id(std::string_view id);

// The key under which an agent's profile is stored now.
std::string canonical_agent_config_id(std::string_view id);

// Two profiles that turn out to be one agent's: adds to `target` what only `incoming`
// has. What is switched off or forbidden in either is so in both. False when they contradict each
// other, where `target` keeps what it says.
bool merge_agent_profile(Json& target, const Json& incoming);

// An agent's id as settings and sessions store it. A former name of the standard
// agent reads as its present one.
struct AgentId {
  std::string text;
  bool operator==(const AgentId&) const = default;
};

}  // namespace brask
