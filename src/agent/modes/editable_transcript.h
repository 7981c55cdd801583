// A conversation that the model may edit: a file holds what is sent with each request, and what the
// model makes of that file is its memory from then on.
#pragma once

#include <memory>

#include "agent/turn/kernel_extension.h"

namespace brask {

// Also tells the model of that, and of its few tools. Where the workspace is on another machine the
// model couldn't reach the file, so there is none.
std::shared_ptr<KernelExtension> editable_transcript();

}  // namespace brask
