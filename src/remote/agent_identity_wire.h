// The built-in agent under its former names, for machines that know it by those.
//
// Commands that go to another machine and the answers that come back carry agent ids,
// profiles and paths into the settings; each is rewritten where it stands. What the
// user wrote is left alone.
#pragma once

#include <string_view>

#include "base/json/json.h"

namespace brask {

enum class AgentNaming { current, former };

// The parameters of a command, and its answer, in the names that `to` says. Both throw
// Failure when profiles that become one contradict each other.
Json translate_agent_command(std::string_view command, Json params, AgentNaming to);
Json translate_agent_answer(std::string_view command, Json answer, const Json& params,
                            AgentNaming to);

}  // namespace brask
