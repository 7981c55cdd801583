// Commands for browsers with identities of their own.
#pragma once

#include "base/rpc/router.h"
#include "desktop/browsers/fingerprint_browsers.h"

namespace brask {

// Starts a browser as an agent or the application asks for it: "profileId", "mode", "headed",
// "url", "engine", "connectPellwick". An agent is to spare a window in which somebody signs in.
// Throws Failure.
Json launch_browser(FingerprintBrowsers& browsers, const Json& wishes, bool spares_login);

void add_browser_commands(Router& router, FingerprintBrowsers& browsers);

}  // namespace brask
