// URLs, as far as the HTTP client and its users look into them.
#pragma once

#include <string>
#include <string_view>

namespace brask {

// An absolute URL with a host.
bool is_url(std::string_view text);

// Whether the URL names this machine itself: "localhost", 127.x.y.z, 0.0.0.0 or ::1.
bool is_loopback_url(std::string_view url);

}  // namespace brask
