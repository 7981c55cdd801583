// memory_extension: gives an agent the memory tools, and reminds it before a turn of what it knows
// about the matter: at first in general, later only of what is new.
#pragma once

#include <memory>

#include "agent/turn/kernel_extension.h"
#include "memory/memory_engine.h"

namespace brask {

// For one session.
std::shared_ptr<KernelExtension> memory_extension(MemoryEngine& engine);

}  // namespace brask
