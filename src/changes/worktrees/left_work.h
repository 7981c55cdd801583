// What a chat leaves behind in the working tree from which it moves to another: nobody is to wonder
// where his work is, neither the user nor the agent.
#pragma once

#include <memory>
#include <string>

#include "agent/turn/kernel_extension.h"

namespace brask {

// Names what is changed in a working tree and not committed, to somebody who is no longer there.
// Empty when there is nothing.
std::string tell_left_work(const std::string& directory);

// Tells the agent so, with the first message after the move.
std::shared_ptr<KernelExtension> left_work();

}  // namespace brask
