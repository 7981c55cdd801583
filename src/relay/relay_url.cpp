#include "relay/relay_url.h"

#include <arpa/inet.h>

#include <algorithm>
#include <cstdlib>

#include "base/failure.h"
#include "base/text/ascii.h"
#include "base/text/letters.h"
#include "base/text/trim.h"
#include "base/text/without_slashes.h"

namespace brask {

namespace {

struct Relay {
  std::string_view scheme, authority, path;
};

std::optional<Relay> parse(std::string_view url) {
  const std::size_t end = url.find("://");
  if (end == std::string_view::npos) return std::nullopt;
  const std::string_view scheme = url.substr(0, end);
  const std::string_view rest = url.substr(end + 3);
  const std::string_view authority = rest.substr(0, rest.find_first_of("/?#"));
  if ((scheme != "http" && scheme != "https") || authority.empty() ||
      authority.find('@') != std::string_view::npos) {
    return std::nullopt;
  }
  const std::string_view path = trim_end(rest).substr(authority.size());
  return Relay{scheme, authority, without_slashes_at_end(path.substr(0, path.find_first_of("?#")))};
}

// Two names that one deployment goes by.
bool is_usual_path(std::string_view path) { return path == "/relay" || path == "/v/1.0.2"; }

constexpr std::string_view kOfficialHost = "relay.brask.invalid";
constexpr std::string_view kFormerOfficialHost = "sync.brask.invalid";

std::string official_host() {
  const char* host = std::getenv("BRASK_RELAY_HOST");
  return std::string(host && !is_blank(host) ? trim(host) : kOfficialHost);
}

// Whether it has that many letters, digits and `signs` at most, and something at all.
bool is_plain(std::string_view text, std::size_t most, std::string_view signs) {
  return !text.empty() && text.size() <= most && is_plain_word(text, signs);
}

bool is_version_query(std::string_view query) {
  return query.starts_with("v=") && is_plain(query.substr(2), 32, ".-");
}

// The four numbers of an IPv4 address, as one; nothing for other hosts.
std::optional<std::uint32_t> ipv4(const WebUrl& url) {
  in_addr address;
  if (!url.host || ::inet_pton(AF_INET, url.host->c_str(), &address) != 1) return std::nullopt;
  return ntohl(address.s_addr);
}

bool is_loopback(const WebUrl& url) {
  const auto address = ipv4(url);
  return url.host == "localhost" || url.host == "[::1]" || (address && *address >> 24 == 127);
}

}  // namespace

std::optional<std::string_view> relay_endpoint_version(std::string_view url) {
  url = trim(url);
  std::size_t at = url.find('?');
  if (at == std::string_view::npos) return std::nullopt;
  std::string_view query = url.substr(at + 1);
  query = query.substr(0, query.find('#'));
  while (!query.empty()) {
    const std::string_view part = query.substr(0, query.find('&'));
    if (part.starts_with("v=")) {
      return part.size() > 2 ? std::optional(part.substr(2)) : std::nullopt;
    }
    query.remove_prefix(std::min(part.size() + 1, query.size()));
  }
  return std::nullopt;
}

bool same_relay_deployment(std::string_view a, std::string_view b) {
  const auto one = parse(a), other = parse(b);
  return one && other && one->scheme == other->scheme &&
         equal_ignoring_case(one->authority, other->authority) &&
         (one->path == other->path || (is_usual_path(one->path) && is_usual_path(other->path)));
}

std::string relay_deployment(std::string_view text) {
  WebUrl url = validate_relay_base_url(text);
  url.path = without_slashes_at_end(url.path);
  if (is_usual_path(url.path)) url.path = "/relay";
  return url.text();
}

std::string official_relay_endpoint() { return "https://" + official_host() + "/relay?v=1.0.10"; }

WebUrl validate_relay_base_url(std::string_view text) {
  auto url = parse_web_url(trim(text));
  if (!url) throw Failure("invalid relay URL: it is no absolute URL");
  if ((url->scheme != "http" && url->scheme != "https") || !url->host || !url->username.empty() ||
      !url->password.empty() || url->fragment) {
    throw Failure(
        "relay URL must be an http(s) server address without credentials, query, or fragment");
  }
  if (url->query && !is_version_query(*url->query)) {
    throw Failure("relay URL may only carry a single v=<version> query parameter");
  }
  url->query.reset();
  return *std::move(url);
}

WebUrl validate_authenticated_relay_url(std::string_view text) {
  WebUrl url = validate_relay_base_url(text);
  if (is_retired_official_relay(url.text())) {
    throw Failure("Relay endpoint retired; sign in on the current Relay");
  }
  if (url.scheme != "https" && !is_loopback(url)) {
    throw Failure("Authenticated Relay requires HTTPS except on loopback");
  }
  return url;
}

bool is_retired_official_relay(std::string_view text) {
  const auto url = parse_web_url(text);
  if (!url || url->scheme != "https" || !url->username.empty() || !url->password.empty() ||
      url->port || url->fragment) {
    return false;
  }
  if (url->host == kFormerOfficialHost) return true;
  if (url->host != official_host() || (url->query && !is_version_query(*url->query))) return false;
  const std::string_view path = without_slashes_at_end(url->path);
  return path.starts_with("/v/") && path.find('/', 3) == std::string_view::npos &&
         path != "/v/1.0.2";
}

bool persisted_relay_requires_migration(std::string_view text) {
  if (is_retired_official_relay(text)) return true;
  try {
    // Such addresses were once given to relays in the user's own network.
    const WebUrl url = validate_relay_base_url(text);
    const auto address = ipv4(url);
    if (url.scheme != "http" || url.path != "/" || !address) return false;
    return *address >> 24 == 10 || *address >> 20 == 0xAC1 || *address >> 16 == 0xC0A8 ||
           *address >> 16 == 0xA9FE;
  } catch (const Failure&) {
    return false;
  }
}

std::string relay_endpoint(std::string_view relay_url, std::string_view path) {
  WebUrl url = validate_authenticated_relay_url(relay_url);
  url.path = std::string(without_slashes_at_end(url.path)) + std::string(path);
  return url.text();
}

std::string pairing_url(std::string_view relay_url, std::string_view device_id) {
  if (!is_plain(device_id, 128, "-._")) throw Failure("Invalid account device id");
  WebUrl url = validate_relay_base_url(relay_url);
  url.path = std::string(without_slashes_at_end(url.path)) + "/";
  if (const auto version = relay_endpoint_version(relay_url))
    url.query = "v=" + std::string(*version);
  url.fragment = "/pair?did=" + std::string(device_id);
  return url.text();
}

}  // namespace brask
