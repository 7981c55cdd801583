// The agents that others can hand tasks to, as the user sees them: which there are, for whom, and
// whether they are switched on there.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "agent/subagents/custom_agent.h"
#include "base/json/json.h"

namespace brask {

enum class SubagentListing {
  all,         // whoever they are for
  manageable,  // for a certain agent, with those that are switched off
  visible      // as that agent gets them
};

// `users` are the agents that users have described, and `parent` is the agent that they would work
// for; it counts unless all are wanted.
JsonArray list_subagents(const Json& settings, const std::vector<CustomAgentDetail>& users,
                         SubagentListing listing, const std::string& parent = "");

// In small letters: what a new agent can't be called.
std::set<std::string> all_existing_agent_ids(const std::vector<CustomAgentDetail>& users);

}  // namespace brask
