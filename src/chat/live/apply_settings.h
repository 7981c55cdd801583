// engine_settings: what the user has set, for the engine of a session.
#pragma once

#include "settings/config/chosen_settings.h"

namespace brask {

struct EngineSettings;

// Limits, permissions for shell commands, and what engines do besides for those who want it. Throws
// Failure when hooks of the user can't be read: one may be there to keep something from happening.
void apply_settings(const ChosenSettings& chosen, EngineSettings& config);
// Only the hooks, if he has any.
void apply_hooks(const ChosenSettings& chosen, EngineSettings& config);

}  // namespace brask
