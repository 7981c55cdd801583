// The tools "Read" and "Grep" for the texts that a page has handed over, and for nothing else.
#pragma once

#include <memory>

#include "agent/turn/tool_set.h"
#include "sparks/agents/run_inputs.h"

namespace brask {

std::vector<ToolSet::Tool> context_tools(std::shared_ptr<const ContextFiles> files);

}  // namespace brask
