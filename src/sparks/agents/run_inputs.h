// What a page hands to an agent with its prompt: texts by name, and images.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "agent/turn/tool_set.h"

namespace brask {

using ContextFiles = std::map<std::string, std::string>;

struct RunInputs {
  ContextFiles files;
  std::vector<Json> images;  // as turns of the engine take them
};

// Throws Failure with the first thing that is wrong.
RunInputs read_run_inputs(const Json& params);

// The tools "Read" and "Grep" for these texts, and for nothing else.
std::vector<ToolSet::Tool> context_tools(std::shared_ptr<const ContextFiles> files);

}  // namespace brask
