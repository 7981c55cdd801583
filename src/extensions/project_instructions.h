// project_instructions: tells an agent what the project's AGENTS.md says, once for as long as the
// conversation holds it.
#pragma once

#include <memory>

#include "agent/turn/kernel_extension.h"

namespace brask {

std::shared_ptr<KernelExtension> project_instructions();

}  // namespace brask
