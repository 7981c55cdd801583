#include "desktop/pellwick/web_route.h"

#include <algorithm>

#include "base/failure.h"
#include "base/files/readable_json.h"
#include "base/json/elements.h"
#include "base/json/first_member.h"
#include "base/net/web_url.h"
#include "base/text/letters.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

// The text behind "--cdp".
std::optional<std::string> cdp_url_in(const Json& flags) {
  bool is_next = false;
  for (const Json& flag : elements(flags)) {
    if (!flag.text()) continue;
    if (is_next) return trimmed_text(flag);
    is_next = flag.text() == "--cdp";
  }
  return std::nullopt;
}

bool is_loopback_host(std::string host) {
  while (host.ends_with('.')) host.pop_back();
  return host == "localhost" || host == "[::1]" ||
         (host.starts_with("127.") && host.find_first_not_of("0123456789.") == host.npos);
}

}  // namespace

std::filesystem::path pellwick_route_file(const std::filesystem::path& data) {
  return data.string() + "-web-route.json";
}

std::optional<PellwickRoute> read_pellwick_route(const std::filesystem::path& data) {
  const Json route = readable_json(pellwick_route_file(data));
  if (route.is_null()) return std::nullopt;
  PellwickRoute read{
      .session = trimmed_text(route["session"]).value_or(std::string(kPellwickSession)),
      .cdp_url = cdp_url_in(route["flags"])};
  if (const auto bidi = trimmed_text(route["bidi"])) {
    try {
      read.bidi_url = validate_loopback_cdp_url(*bidi);
    } catch (const Failure&) {
      // It isn't ours to connect to.
    }
  }
  return read;
}

std::string validate_loopback_cdp_url(std::string_view text) {
  const std::string prefix = "Pellwick CDP URL ";
  text = trim(text);
  if (text.empty()) throw Failure(prefix + "must not be empty");
  if (text.starts_with('-')) throw Failure(prefix + "must not start with '-'");
  if (has_control_character(text) || one_line(text) != text ||
      text.find(' ') != std::string_view::npos) {
    throw Failure(prefix + "must not contain control characters or whitespace");
  }
  const auto url = parse_web_url(text);
  if (!url) throw Failure(prefix + "is not a valid URL");
  constexpr std::string_view kSchemes[] = {"http", "https", "ws", "wss"};
  if (std::ranges::count(kSchemes, url->scheme) == 0) {
    throw Failure(prefix + "scheme '" + url->scheme + "' is not allowed");
  }
  if (!url->username.empty() || !url->password.empty()) {
    throw Failure(prefix + "must not contain credentials");
  }
  if (!url->host || !is_loopback_host(*url->host)) {
    throw Failure(prefix + "must target a loopback host (127.0.0.0/8, localhost, or [::1])");
  }
  return std::string(text);
}

bool is_safe_pellwick_session_id(std::string_view id) {
  id = trim(id);
  return !id.empty() && id.size() <= 128 && !id.starts_with('-') && is_plain_word(id, "._-");
}

}  // namespace brask
