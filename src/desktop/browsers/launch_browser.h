// Starting the browser of a profile.
#pragma once

#include <optional>
#include <string>

#include "desktop/browsers/kernels.h"
#include "desktop/browsers/profiles.h"
#include "desktop/browsers/running_browsers.h"

namespace brask {

// Returns when it can be used: in the mode "cdp" when it answers. Throws Failure; there is no
// browser then.
OwnedBrowser launch_browser(const BrowserProfiles& profiles, const BrowserProfile& profile,
                            const BrowserKernel& kernel, const BrowserWish& wish,
                            const std::optional<std::string>& url);

// What a program does with the browser now, as agents are told. `connected` says whether the
// automation already speaks with it, `helper` is the script that others may use for that.
std::string next_step_note(const RunningBrowserInstance& browser, bool connected,
                           const std::optional<std::filesystem::path>& helper);

}  // namespace brask
