/*
 * Takes relay addresses apart and compares them. Nothing is copied: the results are views into the
 * caller's text, which has to outlive them. The base and the version are cut out leniently, while
 * the comparison first needs both addresses to parse.
 */
#include "remote/relay_endpoint.h"

#include <algorithm>

#include "base/text/ascii.h"
#include "base/text/trim.h"

namespace brask {

namespace {

std::string_view without_slashes_at_end(std::string_view text) {
  // For text of slashes only, npos + 1 wraps to 0 and the result is empty.
  return text.substr(0, text.find_last_not_of('/') + 1);
}

struct Relay {
  std::string_view scheme, authority, path;
};

std::optional<Relay> parse(std::string_view url) {
  const std::size_t end = url.find("://");
  if (end == std::string_view::npos) return std::nullopt;
  const std::string_view scheme = url.substr(0, end);
  const std::string_view rest = url.substr(end + 3);
  const std::string_view authority = rest.substr(0, rest.find_first_of("/?#"));
  // The scheme has to be in lower case, and an authority with user information is refused.
  if ((scheme != "http" && scheme != "https") || authority.empty() ||
      authority.find('@') != std::string_view::npos) {
    return std::nullopt;
  }
  const std::string_view path = trim_end(rest).substr(authority.size());
  // The query goes before the slashes do, so "/relay/?x=1" becomes "/relay".
  return Relay{scheme, authority, without_slashes_at_end(path.substr(0, path.find_first_of("?#")))};
}

// Two names that one deployment goes by.
bool is_usual_path(std::string_view path) { return path == "/relay" || path == "/v/1.0.2"; }

}  // namespace

std::string_view relay_endpoint_base(std::string_view url) {
  // Spaces go first, as one at the end would shield the slashes before it.
  url = trim(url);
  return without_slashes_at_end(url.substr(0, url.find_first_of("?#")));
}

std::optional<std::string_view> relay_endpoint_version(std::string_view url) {
  std::size_t at = url.find('?');
  if (at == std::string_view::npos) return std::nullopt;
  std::string_view query = url.substr(at + 1);
  query = query.substr(0, query.find('#'));
  while (!query.empty()) {
    const std::string_view part = query.substr(0, query.find('&'));
    if (part.starts_with("v=")) {
      // The first "v=" decides, even when empty: "v=&v=3" has no version.
      return part.size() > 2 ? std::optional(part.substr(2)) : std::nullopt;
    }
    // The last part has no '&' after it, hence the minimum. From "a=1&v=2" this takes 4 characters
    // and leaves "v=2".
    query.remove_prefix(std::min(part.size() + 1, query.size()));
  }
  return std::nullopt;
}

// An address that doesn't parse equals none, not even itself. Case matters in the path but not in
// the authority.
bool same_relay_deployment(std::string_view a, std::string_view b) {
  const auto one = parse(a), other = parse(b);
  return one && other && one->scheme == other->scheme &&
         equal_ignoring_case(one->authority, other->authority) &&
         (one->path == other->path || (is_usual_path(one->path) && is_usual_path(other->path)));
}

}  // namespace brask
