// Logins that a proxy has refused. Many companies lock an account after a few wrong ones, so such a
// login isn't sent again until somebody asks for it. For any thread.
#pragma once

#include "base/net/http_client.h"

namespace brask {

bool is_proxy_login_refused(const HttpSettings& settings);
void note_refused_proxy_login(const HttpSettings& settings);

// For what the user is waiting for: he may have had his account unlocked.
void try_proxy_login_again(const HttpSettings& settings);

}  // namespace brask
