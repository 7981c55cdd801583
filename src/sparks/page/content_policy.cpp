/*
 * Turns a Spark's network permission into the Content-Security-Policy of its page. Every directive
 * but connect-src is fixed text; connect-src is put together from the allowed entries. Each entry
 * is trimmed and has to match a narrow form of scheme, host, port and path before it is joined in,
 * and one that doesn't match is left out without an error.
 */
#include "sparks/page/content_policy.h"

#include <algorithm>

#include "base/text/ascii.h"
#include "base/text/letters.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

// "example.com" or "*.example.com".
bool is_host(std::string_view host) {
  if (host.starts_with("*.")) host.remove_prefix(2);
  return !host.empty() && !host.starts_with('.') && !host.ends_with('.') &&
         host.find("..") == host.npos && std::ranges::all_of(host, [](char c) {
           return (c >= 'a' && c <= 'z') || is_digit(c) || c == '-' || c == '.';
         });
}

bool is_host_with_port(std::string_view text) {
  // Cuts at the first colon, so "a.com:80:90" leaves "80:90" as the port and fails on the second
  // colon.
  const std::size_t colon = text.find(':');
  if (colon == text.npos) return is_host(text);
  const std::string_view port = text.substr(colon + 1);
  return is_host(text.substr(0, colon)) &&
         (port == "*" || (!port.empty() && std::ranges::all_of(port, is_digit)));
}

bool is_address(std::string_view entry) {
  const std::size_t scheme_end = entry.find("://");
  if (scheme_end == entry.npos) return is_host_with_port(entry);
  const std::string_view scheme = entry.substr(0, scheme_end);
  if (scheme != "ws" && scheme != "wss" && scheme != "http" && scheme != "https") return false;
  const std::string_view rest = entry.substr(scheme_end + 3);
  const std::string_view authority = rest.substr(0, rest.find('/'));
  const std::string_view path = rest.substr(authority.size());
  return path.find_first_of("?#*") == path.npos && is_host_with_port(authority);
}

// An entry that can stand in the policy without changing the rest of it.
bool is_source(std::string_view entry) {
  // A semicolon in an entry would end connect-src and begin a directive of the entry's own. The
  // form is checked in lower case, while the policy gets the entry as it was written.
  return !entry.empty() && entry.size() <= 256 && !has_control_character(entry) &&
         entry.find_first_of(" \"\\&',;<>") == entry.npos && is_address(to_lower(entry));
}

std::string reachable(const SparkPermissions& permissions) {
  std::string sources = "'self'";
  if (!permissions.net || !permissions.net->allow) return sources;
  const std::vector<std::string>& allowed = *permissions.net->allow;
  // One "*" is enough: the other entries aren't looked at.
  if (std::ranges::find(allowed, "*") != allowed.end()) return sources + " *";
  std::string hosts;
  for (const std::string& entry : allowed) {
    const std::string_view source = trim(entry);
    if (is_source(source)) hosts.append(" ").append(source);
  }
  // Only an accepted host brings the module origin along: "a b" alone leaves just 'self'.
  if (hosts.empty()) return sources;
  return sources.append(" ").append(kModuleOrigin) + hosts;
}

}  // namespace

std::string build_csp_content(const SparkPermissions& permissions) {
  return "default-src 'none'; script-src 'self' 'unsafe-inline' 'unsafe-eval' https:; style-src "
         "'self' 'unsafe-inline' https:; connect-src " +
         reachable(permissions) +
         "; img-src 'self' data: blob: https: http://127.0.0.1:* http://localhost:*; media-src "
         "'self' data: blob: https: http://127.0.0.1:* http://localhost:*; font-src 'self' https:; "
         "object-src 'none'; base-uri 'self';";
}

}  // namespace brask
