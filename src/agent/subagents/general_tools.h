// general_tools: what an agent works with in the standard mode, and in others that may do all.
#pragma once

#include <string>
#include <vector>

#include "agent/turn/tool_catalog.h"

namespace brask {

std::vector<ToolCatalog::Tool> general_tools();

// The names of these, and of others that the standard mode has: what users can choose among for a
// mode of their own.
std::vector<std::string> choosable_tools();

}  // namespace brask
