// chief_context: what the Chief has to know when a conversation with him begins.
#pragma once

#include <memory>
#include <string>

#include "agent/turn/kernel_extension.h"
#include "work/chief/chief_desk.h"

namespace brask {

// Never fails: what can't be read is left out.
std::string chief_context(const ChiefDesk& desk);

// Tells it to the agent of a session, if that is the Chief. The desk has to outlive it.
std::shared_ptr<KernelExtension> chief_introduction(const ChiefDesk& desk);

}  // namespace brask
