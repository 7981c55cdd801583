/*
 * Carries out one HTTP request for a Spark, from JSON parameters to a JSON answer. call_net checks
 * the parameters and puts one time limit around fetch, which sends the request and goes after
 * redirects itself. Each hop passes through address_of before its request is sent, so a redirect
 * is held to the same allowlist and address checks as the first URL. follow changes the one
 * HttpRequest in place between hops, and refusals leave as Failure.
 */
#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/net/http_client.h"
#include "base/net/sockets/host_addresses.h"
#include "base/net/url.h"
#include "base/net/web_url.h"
#include "base/or_say.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/utf8.h"
#include "sparks/host_calls/host_call.h"

namespace brask {

namespace {

constexpr int kMostRedirects = 5;
constexpr std::size_t kMostBytes = 16 * 1024 * 1024;
constexpr auto kTimeout = std::chrono::seconds(60);

// Only the entries are lowered here, so the host must come in lower case. An entry covers its name
// and the names below it, with or without "*.": "*.example.com" becomes "example.com", which
// matches "example.com" and "api.example.com". The dot put before the name keeps "badexample.com"
// out, and an entry with nothing left, such as ".", matches no host.
bool is_allowed(std::string_view host, const std::vector<std::string>& allowed) {
  return std::ranges::any_of(allowed, [&](const std::string& entry) {
    if (entry == "*") return true;
    std::string name = to_lower(entry);
    if (name.starts_with("*.")) name.erase(0, 2);
    while (name.ends_with('.')) name.pop_back();
    return !name.empty() && (host == name || host.ends_with("." + name));
  });
}

HttpHeaders headers_of(const Json& params) {
  HttpHeaders headers;
  const JsonObject* given = params["headers"].object();
  if (!given) return headers;
  for (const auto& [name, value] : *given) {
    const auto text = value.text();
    if (!text) continue;
    const std::string key = to_lower(std::string_view(name));
    if (key == "content-length" || key == "host" || key == "transfer-encoding") {
      throw Failure(fill_in("Header is controlled by the host: {}", std::string_view(name)));
    }
    HttpHeaders::value_type header = {std::string(std::string_view(name)), std::string(*text)};
    // The name is tried with an empty value first, so that the failure can tell a bad name from a
    // bad value.
    if (!is_header({header.first, ""})) {
      throw Failure(fill_in("invalid header name: {}", header.first));
    }
    if (!is_header(header)) throw Failure(fill_in("invalid header value: {}", header.first));
    // Names that differ only in case are one header, and the later one wins: "Accept" followed by
    // "accept" leaves just the second.
    std::erase_if(headers, [&](const auto& other) { return to_lower(other.first) == key; });
    headers.push_back(std::move(header));
  }
  return headers;
}

void drop_headers(HttpRequest& request, std::initializer_list<std::string_view> names) {
  std::erase_if(request.headers, [&](const auto& header) {
    return std::ranges::find(names, to_lower(header.first)) != names.end();
  });
}

// What a URL is checked for before anybody connects. Gives the address to connect to.
std::string address_of(const WebUrl& url, const std::vector<std::string>& allowed) {
  if (url.scheme != "http" && url.scheme != "https") {
    throw Failure("Only http(s) URLs are allowed");
  }
  if (!url.username.empty() || !url.password.empty()) {
    throw Failure("Credentials in network URLs are forbidden");
  }
  if (!url.host || url.host->empty()) throw Failure("URL has no host");
  std::string host = *url.host;
  while (host.ends_with('.')) host.pop_back();
  // Comes before the lookup, so that a name outside the allowlist causes no DNS query.
  if (!is_allowed(host, allowed)) throw Failure(fill_in("Domain not in allowlist: {}", host));
  if (host.starts_with('[')) host = host.substr(1, host.size() - 2);
  const auto addresses = or_say("net.fetch DNS lookup", [&] { return look_up(host); });
  // One private address among several refuses the host, even when the first, which would be used,
  // is public.
  for (const std::string& address : addresses) {
    if (is_private_address(address)) {
      throw Failure(fill_in("Network target resolves to a private or local address: {}", address));
    }
  }
  return addresses.front();
}

void follow(HttpRequest& request, const WebUrl& from, const WebUrl& to, int status) {
  if (from.scheme == "https" && to.scheme != "https") {
    throw Failure("HTTPS redirect downgrade is forbidden");
  }
  // Headers and body were meant for the origin they went to and may hold credentials, so another
  // scheme, host or port gets neither. A step from http to https counts as such a change.
  if (from.scheme != to.scheme || from.host != to.host || from.port != to.port) {
    request.headers.clear();
    request.body.clear();
  }
  // A POST answered with 302 goes on as a GET without a body, while a PUT with 302 or a POST with
  // 307 keeps its method.
  const bool becomes_get = (status == 303 && request.method != "HEAD") ||
                           ((status == 301 || status == 302) && request.method == "POST");
  if (!becomes_get) return;
  request.method = "GET";
  request.body.clear();
  drop_headers(request, {"content-type", "content-encoding"});
}

bool is_visible(std::string_view value) {
  return std::ranges::all_of(value, [](char c) { return c == '\t' || (c >= ' ' && c < 127); });
}

Json answer_of(const HttpReply& reply, const HttpHead& head, bool as_base64) {
  JsonObject headers;
  for (const auto& [name, value] : head.headers) {
    if (is_visible(value)) headers.set(to_lower(name), value);
  }
  return {{"status", head.status},
          {"headers", std::move(headers)},
          {"body", as_base64 ? to_base64(reply.read_all(kMostBytes))
                             : to_utf8(reply.read_all(kMostBytes))}};
}

Json fetch(HttpRequest request, const std::vector<std::string>& allowed, bool as_base64) {
  const HttpClient client;
  for (int redirects = 0;; ++redirects) {
    const auto url = parse_web_url(request.url);
    if (!url) throw Failure("invalid url: relative URL without a base");
    // The request carries the address that was checked, because a second lookup of the name could
    // give another.
    request.address = address_of(*url, allowed);
    const HttpReply reply = client.send(request);
    const HttpHead head = wait_for(reply.head());
    if (head.status < 300 || head.status > 399) return answer_of(reply, head, as_base64);
    // Tested only once the reply is a redirect, so a final answer after the fifth redirect still
    // counts; up to six requests go out.
    if (redirects == kMostRedirects) throw Failure("net.fetch exceeded the redirect limit");
    const auto location = head.header("location");
    if (!location || !is_visible(*location)) {
      throw Failure("Redirect response is missing a valid Location header");
    }
    const auto next = resolve_url(request.url, std::string(*location));
    const auto target = next ? parse_web_url(*next) : std::nullopt;
    if (!target) throw Failure(fill_in("Invalid redirect URL: {}", *location));
    follow(request, *url, *target, head.status);
    request.url = *next;
  }
}

}  // namespace

Json call_net(const HostPolicy& policy, std::string_view operation, const Json& params) {
  if (operation != "fetch") throw Failure(fill_in("unknown net method: {}", operation));
  const std::string url(params["url"].text().value_or(""));
  if (url.empty()) throw Failure("missing url");
  HttpRequest request = {.url = url,
                         .method = std::string(params["method"].text().value_or("GET")),
                         .headers = headers_of(params),
                         .body = std::string(params["body"].text().value_or(""))};
  if (!is_header({request.method, ""})) {
    throw Failure(fill_in("invalid method: {}", request.method));
  }
  try {
    // The limit covers the whole chain: lookups, redirects and the reading of the body.
    auto answer = within(kTimeout, [&] {
      return fetch(std::move(request), policy.hosts, params["encoding"].text() == "base64");
    });
    if (!answer) throw Failure("net.fetch: operation timed out");
    return *std::move(answer);
  } catch (const HttpError& error) {
    if (error.kind == HttpError::Kind::too_large) {
      // The size in this text is written by hand and has to change together with kMostBytes.
      throw Failure("net.fetch response exceeds 16 MiB");
    }
    throw Failure(fill_in("net.fetch: {}", error.what()));
  }
}

}  // namespace brask
