// URLs, as far as the HTTP client and its users look into them.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace brask {

// An absolute URL the way it is sent, with spaces and letters beyond ASCII encoded.
// Nothing when it is none or names no host.
std::optional<std::string> encode_url(std::string_view text);

// Where a reference on the page of that URL leads to, as an absolute URL. Nothing when that
// can't be said.
std::optional<std::string> resolve_url(const std::string& page, const std::string& reference);

// The host that an absolute URL names, in lower case. Nothing when it names none.
std::optional<std::string> url_host(std::string_view url);

// An absolute URL in parts. The host is in lower case and without dots at its end, the port
// is that of the scheme when the URL names none, and the path begins with a slash.
struct UrlParts {
  std::string scheme;
  std::string host;
  std::string port;
  std::string path;
  std::string query;  // without the question mark
};
std::optional<UrlParts> split_url(std::string_view url);

// An http or https URL without its login, its query and its fragment, which may hold secrets.
// Nothing when it is anything else.
std::optional<std::string> public_url(std::string_view url);

// Whether the URL names this machine itself: "localhost", 127.x.y.z, 0.0.0.0 or ::1.
bool is_loopback_url(std::string_view url);

}  // namespace brask
