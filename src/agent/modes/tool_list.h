// Every tool that is built in, for those who show what agents can do.
#pragma once

#include <memory>
#include <vector>

#include "agent/tool.h"

namespace brask {

std::vector<std::shared_ptr<const KernelTool>> all_builtin_tools();

// {"name", "description", "input_schema", "output_schema", "is_readonly",
// "is_concurrency_safe"}
Json describe_tool(const KernelTool& tool);
bool is_read_only_tool(const KernelTool& tool);

}  // namespace brask
