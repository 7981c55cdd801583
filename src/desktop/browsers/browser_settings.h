// What the user has set for browsers with identities of their own: "ai.fingerprint_browser".
#pragma once

#include <functional>
#include <optional>

#include "settings/config/config_store.h"
#include "settings/config/web_config.h"

namespace brask {

// The engine of that name; nothing when the name is blank. Throws Failure for a name that no engine
// has.
std::optional<BrowserEngineKind> browser_engine_named(std::string_view name);

// A setting that can't be used takes its default.
FingerprintBrowserConfig parse_browser_settings(const Json& section);
FingerprintBrowserConfig load_browser_settings(const ConfigStore& config);

// Nobody else changes the settings between the look at them and the change.
void change_browser_settings(ConfigStore& config, const EventBus& events,
                             const std::function<void(FingerprintBrowserConfig& now)>& change);
// For windows that show the profiles with these settings: something about one has changed.
void tell_profiles_changed(const ConfigStore& config, const EventBus& events);

}  // namespace brask
