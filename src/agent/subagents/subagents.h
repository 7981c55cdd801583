// subagents: lets an agent hand tasks to others, which work beside it in sessions of their own and
// tell it only what came out.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "agent/turn/kernel_extension.h"

namespace brask {

// Takes the model of that name into the configuration, if there is one.
using UseModel = std::function<void(const std::string& name, CorvaleConfig& config)>;

// For one session, whatever its mode; a mode that only reads lets it start only agents that do the
// same. What still runs when the session is closed is cancelled.
std::shared_ptr<KernelExtension> subagents(UseModel use_model);

}  // namespace brask
