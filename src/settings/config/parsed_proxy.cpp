/*
 * Reads the proxy from JSON and turns it into settings for the HTTP client, with `url` telling a
 * missing choice from a proxy switched off.
 */
#include "settings/config/parsed_proxy.h"

#include "base/json/first_member.h"

namespace brask {

ParsedProxy parse_proxy(const Json& proxy) {
  const auto url = first_text(proxy, {"url", "proxyUrl", "proxy_url"});
  const auto enabled = proxy["enabled"].boolean();
  // An address without a boolean "enabled" counts as no choice.
  if (!url || !enabled) return {};
  // An empty address, not a missing one, so proxy_settings returns a Proxy with a blank URL
  // instead of nothing.
  if (!*enabled) return {.url = ""};
  const auto password = proxy["password"].text().value_or("");  // it may well end with a space
  return {.url = url,
          .username = first_text(proxy, {"username", "user"}),
          .password = password.empty() ? std::nullopt : std::optional(std::string(password))};
}

std::optional<HttpSettings::Proxy> proxy_settings(const ParsedProxy& proxy) {
  if (!proxy.url) return std::nullopt;
  return HttpSettings::Proxy{*proxy.url, proxy.username.value_or(""), proxy.password.value_or("")};
}

}  // namespace brask
