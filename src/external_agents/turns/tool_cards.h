// Tool calls of external agents as the application shows them: each agent names its tools and their
// arguments in its own way, and the cards know one.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "external_agents/client/acp_tools.h"
#include "external_agents/sessions/transcript.h"

namespace brask {

// What the calls of one turn have looked like so far: an update may tell only what has changed.
struct ToolCalls {
  struct Known {
    std::string title;
    std::string tool_name;
    std::optional<Json> raw_input;
    std::optional<acp::ToolKind> kind;
  };
  std::map<std::string, Known> by_id = {};
  bool antigravity_names = false;  // Antigravity's agent has names of its own for arguments
};

// What to tell of a call, in this order; none, one or two steps.
std::vector<ToolStep> tool_steps(const acp::ToolCall& call, ToolCalls& calls);
std::vector<ToolStep> tool_steps(const acp::ToolCallUpdate& update, ToolCalls& calls);

}  // namespace brask
