#include "models/wire/endpoint.h"

#include <re2/re2.h>

#include <algorithm>

#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "base/text/without_slashes.h"
#include "models/engine_settings.h"

namespace brask {

std::string resolve_endpoint(const EngineSettings& config, std::string_view path) {
  const bool is_whole = !is_blank(config.request_url.value_or(""));
  return is_whole ? std::string(config.address()) : address_below(config.address(), path);
}

std::string address_below(std::string_view base, std::string_view path) {
  base = trim(base);
  if (base.ends_with('#')) {
    while (base.ends_with('#') || base.ends_with('/')) base.remove_suffix(1);
    return std::string(base);
  }
  const auto query = std::min(base.size(), base.find('?'));
  std::string url(without_slashes_at_end(base.substr(0, query)));
  // The version is part of some paths, and people write it into the base as well.
  constexpr std::string_view kVersion = "/v1";
  if (!to_lower(url).ends_with(path)) {
    if (path.starts_with("/v1/") && url.ends_with(kVersion)) path.remove_prefix(kVersion.size());
    url += path;
  }
  return url + std::string(base.substr(query));
}

std::optional<HttpSettings::Proxy> proxy_of(const EngineSettings& config) {
  if (!config.proxy_url) return std::nullopt;
  return HttpSettings::Proxy{.url = std::string(trim(*config.proxy_url)),
                             .user = std::string(trim(config.proxy_username.value_or(""))),
                             .password = config.proxy_password.value_or("")};
}

std::string session_header_value(std::string_view session_id) {
  std::string_view id = session_id;
  if (id.starts_with("urn:uuid:")) id.remove_prefix(9);
  if (id.starts_with('{') && id.ends_with('}')) id = id.substr(1, id.size() - 2);
  constexpr std::size_t kHyphens[] = {8, 13, 18, 23};
  std::string uuid = to_lower(id);
  if (uuid.size() == 32) {
    for (const std::size_t place : kHyphens) uuid.insert(place, 1, '-');
  }
  static const RE2 kForm("[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}");
  return RE2::FullMatch(uuid, kForm) ? uuid : std::string(session_id);
}

}  // namespace brask
