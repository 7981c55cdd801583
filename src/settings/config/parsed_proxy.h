// "ai.proxy" of the settings: the proxy that the user has chosen.
#pragma once

#include <optional>
#include <string>

#include "base/json/json.h"
#include "base/net/http_client.h"

namespace brask {

struct ParsedProxy {
  // Blank when the user has switched his proxy off: then there is none. Without any the
  // environment's counts.
  std::optional<std::string> url;
  std::optional<std::string> username;
  std::optional<std::string> password;
};

ParsedProxy parse_proxy(const Json& proxy);

std::optional<HttpSettings::Proxy> proxy_settings(const ParsedProxy& proxy);

}  // namespace brask
