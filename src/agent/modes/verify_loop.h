// verify_loop: lets a turn end only when certain commands succeed on what the agent has made: its
// tests, a build, a linter. What fails goes back to the model, a few times. What the agent hasn't
// changed since they have succeeded isn't checked, nor what the user doesn't want to be.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "agent/turn/kernel_extension.h"

namespace brask {

// Whether a goal demands that commands succeed.
using VerifyGate = std::shared_ptr<std::atomic<bool>>;

// The model may register other commands with its tool "ConfigureVerifyChecks". It has to when there
// are none, unless the mode works by a goal that demands none. `max_rounds` is from 1 to 8.
std::shared_ptr<KernelExtension> verify_loop(std::vector<std::string> commands,
                                             std::uint64_t max_rounds, VerifyGate goal = nullptr);

}  // namespace brask
