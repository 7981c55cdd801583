/*
 * Parses, joins and takes apart URLs with libcurl's URL functions. Every function parses its text
 * into a handle and reads parts from it. A text that can't be parsed leaves an empty handle, from
 * which part_of() gives nothing, so failures need no check in between.
 */
#include "base/net/url.h"

#include <arpa/inet.h>
#include <curl/curl.h>

#include <initializer_list>
#include <memory>

#include "base/text/ascii.h"

namespace brask {

namespace {

using Url = std::unique_ptr<CURLU, decltype(&curl_url_cleanup)>;

// The last text, which may be relative to those before it. Nothing when it is no URL.
Url parse(std::initializer_list<std::string_view> texts) {
  // Schemes that libcurl can't transfer are accepted too. Whoever wants only some, as public_url()
  // does, has to check.
  constexpr unsigned kAnyScheme = CURLU_NON_SUPPORT_SCHEME;
  constexpr unsigned kEncode = CURLU_ALLOW_SPACE | CURLU_URLENCODE;
  Url url(curl_url(), curl_url_cleanup);
  for (const std::string_view text : texts) {
    if (url && curl_url_set(url.get(), CURLUPART_URL, std::string(text).c_str(),
                            kAnyScheme | kEncode) != CURLUE_OK) {
      url.reset();
    }
  }
  return url;
}

std::optional<std::string> part_of(const Url& url, CURLUPart part, unsigned flags = 0) {
  char* found = nullptr;
  if (!url || curl_url_get(url.get(), part, &found, flags) != CURLUE_OK) return std::nullopt;
  // libcurl allocates the text, so curl_free() must release it; the result is copied before that
  // happens.
  const std::unique_ptr<char, decltype(&curl_free)> owned(found, curl_free);
  return found;
}

}  // namespace

std::optional<std::string> encode_url(std::string_view text) {
  return part_of(parse({text}), CURLUPART_URL);
}

std::optional<std::string> resolve_url(const std::string& page, const std::string& reference) {
  return part_of(parse({page, reference}), CURLUPART_URL);
}

std::optional<std::string> url_host(std::string_view url) {
  auto host = part_of(parse({url}), CURLUPART_HOST);
  if (!host || host->empty()) return std::nullopt;
  return to_lower(*host);
}

std::optional<UrlParts> split_url(std::string_view text) {
  auto host = url_host(text);
  if (!host) return std::nullopt;
  while (host->ends_with('.')) host->pop_back();
  const Url url = parse({text});
  // The default port comes from the scheme, so an http URL without a port gives "80".
  return UrlParts{.scheme = to_lower(part_of(url, CURLUPART_SCHEME).value_or("")),
                  .host = *host,
                  .port = part_of(url, CURLUPART_PORT, CURLU_DEFAULT_PORT).value_or(""),
                  .path = part_of(url, CURLUPART_PATH).value_or("/"),
                  .query = part_of(url, CURLUPART_QUERY).value_or("")};
}

std::optional<std::string> public_url(std::string_view text) {
  const Url url = parse({text});
  const auto scheme = part_of(url, CURLUPART_SCHEME);
  if (scheme != "https" && scheme != "http") return std::nullopt;
  for (const auto part :
       {CURLUPART_USER, CURLUPART_PASSWORD, CURLUPART_QUERY, CURLUPART_FRAGMENT}) {
    curl_url_set(url.get(), part, nullptr, 0);
  }
  return part_of(url, CURLUPART_URL);
}

bool is_loopback_url(std::string_view url) {
  auto host = url_host(url);
  if (!host) return false;
  in_addr v4;
  if (::inet_pton(AF_INET, host->c_str(), &v4) == 1) {
    const std::uint32_t address = ntohl(v4.s_addr);
    return address >> 24 == 127 || address == 0;
  }
  // libcurl leaves the brackets around an IPv6 host, but inet_pton() doesn't take them.
  if (host->starts_with('[')) {
    in6_addr v6;
    return ::inet_pton(AF_INET6, host->substr(1, host->size() - 2).c_str(), &v6) == 1 &&
           IN6_IS_ADDR_LOOPBACK(&v6);
  }
  while (host->ends_with('.')) host->pop_back();
  return *host == "localhost";
}

}  // namespace brask
