// Commands for browsers with identities of their own.
#pragma once

#include "base/rpc/router.h"
#include "desktop/browsers/fingerprint_browsers.h"

namespace brask {

void add_browser_commands(Router& router, FingerprintBrowsers& browsers);

}  // namespace brask
