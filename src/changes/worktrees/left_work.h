// What a chat leaves behind in the working tree from which it moves to another: nobody is to wonder
// where his work is, neither the user nor the agent.
#pragma once

#include <memory>
#include <string>

#include "agent/turn/kernel_extension.h"

namespace brask {

// Says whether a working tree has changes that aren't committed, or commits that no branch has, to
// somebody who is in another one now. Empty when there is nothing. Never fails: where git does, the
// sentence says so.
std::string tell_left_work(const std::string& directory, const std::string& now);

// Tells the agent so, with the first message after the move; and where the folders are that a
// linked working tree lacks, since git ignores them, so that he doesn't install all anew.
std::shared_ptr<KernelExtension> left_work();

}  // namespace brask
