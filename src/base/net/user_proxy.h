// The proxy that the user has chosen for all that this program asks for. For any thread.
#pragma once

#include <optional>

#include "base/net/http_client.h"

namespace brask {

// Nothing lets the environment say, an empty URL means none at all. Counts for each request from
// then on.
void set_user_proxy(std::optional<HttpSettings::Proxy> chosen);

// With his proxy, unless the settings name one.
HttpSettings with_user_proxy(HttpSettings settings);

}  // namespace brask
