// subagent_switches: an agent gets no help from those that the user has switched off for it.
#pragma once

#include <memory>

#include "agent/turn/kernel_extension.h"
#include "settings/config/config_store.h"

namespace brask {

// For one session. The settings have to outlive it.
std::shared_ptr<KernelExtension> subagent_switches(const ConfigStore& settings);

}  // namespace brask
