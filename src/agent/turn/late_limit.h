// LateLimit: what the user forbids while a turn runs already.
#pragma once

#include <memory>

#include "agent/turn/kernel_extension.h"
#include "base/async/guarded.h"

namespace brask {

// Asked about each call from then on, also about those of agents that help. For any thread; null
// when there is nothing.
using LateLimit = std::shared_ptr<Guarded<std::shared_ptr<KernelExtension>>>;

// The extension by which a session keeps to the limit.
std::shared_ptr<KernelExtension> keep_to(LateLimit limit);

}  // namespace brask
