// Logins that a proxy has refused. Many companies lock an account after a few wrong ones, so such a
// login isn't sent again until somebody asks for it. For any thread.
#pragma once

#include "base/net/http_client.h"

namespace brask {

bool is_proxy_login_refused(const HttpSettings& settings);
void note_refused_proxy_login(const HttpSettings& settings);

// Each may be sent once more. For the moment when the user asks for something, and not for each
// request that comes of it: he may have had his account unlocked.
void try_proxy_logins_again();

}  // namespace brask
