// Starting the browser of a profile.
#pragma once

#include <optional>
#include <string>

#include "desktop/browsers/kernels.h"
#include "desktop/browsers/profiles.h"
#include "desktop/browsers/running_browsers.h"

namespace brask {

// Returns when it can be used: in the mode "cdp" when it answers. `page` was checked. Throws
// Failure; there is no browser then.
OwnedBrowser launch_browser(const BrowserProfiles& profiles, const BrowserProfile& profile,
                            const BrowserKernel& kernel, const BrowserWish& wish,
                            const std::optional<std::string>& page);

struct AutomationState {
  bool has_tools = false;                            // agents are offered tools that drive browsers
  bool connected = false;                            // these tools speak with this browser already
  std::optional<std::filesystem::path> helper = {};  // the script that programs may use
};
// What a program does with the browser now, as agents are told.
std::string next_step_note(const RunningBrowserInstance& browser, const AutomationState& state);

}  // namespace brask
