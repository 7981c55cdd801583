// engine_settings: what the user has set, for the engine of a session.
#pragma once

#include "models/engine_config.h"
#include "settings/config/chosen_settings.h"

namespace brask {

// Limits, permissions for shell commands, and what engines do besides for those who want it. Throws
// Failure when hooks of the user can't be read: one may be there to keep something from happening.
void apply_settings(const ChosenSettings& chosen, CorvaleConfig& config);
// Only the hooks, if he has any.
void apply_hooks(const ChosenSettings& chosen, CorvaleConfig& config);

}  // namespace brask
