// The tools with which agents make Sparks, change them, and use those that are there.
#pragma once

#include <memory>

#include "agent/turn/kernel_extension.h"
#include "sparks/bridges/surface_bridge.h"
#include "sparks/store/spark_store.h"

namespace brask {

// Gives a session these tools. A mode that only reads may look at Sparks, and do no more. All
// references have to outlive it.
std::shared_ptr<KernelExtension> spark_tools(const SparkStore& store, SurfaceBridge& surfaces,
                                             const EventBus& events);

}  // namespace brask
