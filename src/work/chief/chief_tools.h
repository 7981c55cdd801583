// What agents are told of the Chief's work, and the tools with which they take part in it.
#pragma once

#include <memory>

#include "agent/turn/kernel_extension.h"
#include "work/chief/chief_desk.h"

namespace brask {

// Gives a session these tools; one of the Chief begins with an account of all who work for him. A
// mode that only reads changes nothing, and a session on another machine has none of this. The desk
// has to outlive it.
std::shared_ptr<KernelExtension> chief_tools(const ChiefDesk& desk);

}  // namespace brask
