// apply_settings: brings what the user has set to the engine of a session.
#pragma once

#include "settings/config/global_config.h"

namespace brask {

struct EngineSettings;
struct ShellGuards;

// Limits, permissions for shell commands, and what engines do besides for those who want it. Throws
// Failure when hooks of the user can't be read: one may be there to keep something from happening.
void apply_settings(const GlobalConfig& settings, EngineSettings& config);
// What of that keeps commands from running. Where his hooks can't be read any more, he is asked
// about each.
ShellGuards shell_guards(const GlobalConfig& settings);
// The user's hooks alone, if he has any.
void apply_hooks(const ChosenSettings& chosen, EngineSettings& config);
// For hooks that somebody is about to save. Throws Failure also for a moment that there isn't,
// which is only passed over where it stands already.
void check_hooks(const ChosenSettings& chosen);

}  // namespace brask
