// WebUrl: a URL in parts, as browsers and the libraries of other languages read it (the URL
// Standard). For what has to be judged, and to come out the same everywhere; url.h is for what is
// only sent.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace brask {

struct WebUrl {
  std::string scheme;  // in lower case
  std::string username;
  std::string password;
  // In the one form that each has: "example.org", "127.0.0.1" for "0x7f.1", "[::1]".
  std::optional<std::string> host;
  std::optional<std::uint16_t> port;  // unless it is that of the scheme
  std::string path;
  std::optional<std::string> query;  // also when it is empty; without the question mark
  std::optional<std::string> fragment;

  std::string text() const;
};

// Nothing for what is no absolute URL. "host:path" is one, of the scheme "host".
std::optional<WebUrl> parse_web_url(std::string_view text);

}  // namespace brask
