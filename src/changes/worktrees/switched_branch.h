// Tells an agent when somebody else has switched the branch in the working tree where it is: what
// it commits then lands there, and "git push" has nothing to send.
#pragma once

#include <memory>

#include "agent/turn/kernel_extension.h"

namespace brask {

// With the next result, or with the next message, when the tree is on another branch than before.
std::shared_ptr<KernelExtension> switched_branch();

}  // namespace brask
