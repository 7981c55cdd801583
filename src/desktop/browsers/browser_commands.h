// Commands for browsers with identities of their own.
#pragma once

#include "base/rpc/router.h"
#include "desktop/browsers/fingerprint_browsers.h"

namespace brask {

// Starts a browser as an agent or the application asks for it: "profileId", "mode", "headed",
// "url", "engine", "connectPellwick". Throws Failure.
Json launch_browser(FingerprintBrowsers& browsers, const Json& wishes);

void add_browser_commands(Router& router, FingerprintBrowsers& browsers);

}  // namespace brask
