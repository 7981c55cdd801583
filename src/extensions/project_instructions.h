// project_instructions: tells an agent what the project's AGENTS.md says, wherever the project
// lies: once for as long as that holds, and the conversation has it. Told are all chats whose mode
// wants it, and who helps them if he may change files, or his description wants it.
#pragma once

#include <memory>

#include "agent/turn/kernel_extension.h"

namespace brask {

std::shared_ptr<KernelExtension> project_instructions();

}  // namespace brask
