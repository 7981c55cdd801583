// plan_session: what the planning mode has besides reading: plans that are saved in the workspace,
// and a memory for what the user has decided.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "agent/turn/kernel_extension.h"

namespace brask {

// Brings the tools "ListPlans" and "SavePlan".
std::shared_ptr<KernelExtension> plan_session();

// A name for a document of an agent, as it becomes a file name. Throws ToolError when it is none.
std::string validate_plan_slug(std::string_view slug);

}  // namespace brask
