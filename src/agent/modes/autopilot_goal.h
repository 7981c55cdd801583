// autopilot_goal: keeps an agent at work until its goal is reached, and stops it when it gets
// nowhere.
#pragma once

#include <memory>

#include "agent/modes/verify_loop.h"
#include "agent/turn/kernel_extension.h"

namespace brask {

// Brings the tools by which the model sets the goal and tells how far it is. The goal outlives the
// process. `gate` says whether commands have to succeed on every change, as the goal has it.
std::shared_ptr<KernelExtension> autopilot_goal(VerifyGate gate);

}  // namespace brask
