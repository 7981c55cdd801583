// verify_loop: lets a turn end only when certain commands succeed on what the agent has made: its
// tests, a build, a linter. What fails goes back to the model, a few times.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "agent/turn/kernel_extension.h"

namespace brask {

// Whether there have to be commands once something has changed.
using VerifyGate = std::shared_ptr<std::atomic<bool>>;

// The model may register other commands with its tool "ConfigureVerifyChecks", and has to when
// there are none and the gate is closed. `max_rounds` is from 1 to 8.
std::shared_ptr<KernelExtension> verify_loop(
    std::vector<std::string> commands, std::uint64_t max_rounds,
    VerifyGate gate = std::make_shared<std::atomic<bool>>(true));

}  // namespace brask
