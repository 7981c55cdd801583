// Commands of the user that run beside an agent's own.
#pragma once

#include <memory>

#include "agent/turn/kernel_extension.h"

namespace brask {

// Runs them when the session opens, around every command that the agent runs in a shell, and after
// each turn. One that fails before such a command refuses it.
std::shared_ptr<KernelExtension> shell_hooks();

}  // namespace brask
