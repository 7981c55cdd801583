#include "base/net/url.h"

#include <arpa/inet.h>
#include <curl/curl.h>

#include <memory>
#include <optional>

#include "base/text/ascii.h"

namespace brask {

namespace {

std::optional<std::string> host_of(std::string_view text) {
  const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> url(curl_url(), curl_url_cleanup);
  char* host = nullptr;
  if (!url ||
      curl_url_set(url.get(), CURLUPART_URL, std::string(text).c_str(), CURLU_NON_SUPPORT_SCHEME) !=
          CURLUE_OK ||
      curl_url_get(url.get(), CURLUPART_HOST, &host, 0) != CURLUE_OK) {
    return std::nullopt;
  }
  const std::unique_ptr<char, decltype(&curl_free)> owned(host, curl_free);
  return host;
}

}  // namespace

bool is_url(std::string_view text) { return host_of(text).has_value(); }

bool is_loopback_url(std::string_view url) {
  auto host = host_of(url);
  if (!host) return false;
  in_addr v4;
  if (::inet_pton(AF_INET, host->c_str(), &v4) == 1) {
    const std::uint32_t address = ntohl(v4.s_addr);
    return address >> 24 == 127 || address == 0;
  }
  if (host->starts_with('[')) {
    in6_addr v6;
    return ::inet_pton(AF_INET6, host->substr(1, host->size() - 2).c_str(), &v6) == 1 &&
           IN6_IS_ADDR_LOOPBACK(&v6);
  }
  while (host->ends_with('.')) host->pop_back();
  return equal_ignoring_case(*host, "localhost");
}

}  // namespace brask
