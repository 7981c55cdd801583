#include "desktop/updates/release_version.h"

#include <array>
#include <tuple>

#include "base/text/ascii.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"

namespace brask {

std::optional<ReleaseVersion> ReleaseVersion::parse(std::string_view text) {
  text = trim(text);
  if (text.starts_with('v') || text.starts_with('V')) text.remove_prefix(1);
  text = trim(text.substr(0, text.find('+')));
  const std::size_t dash = text.find('-');
  std::string_view core = text.substr(0, dash);
  ReleaseVersion version;
  for (std::uint64_t* const part : {&version.major, &version.minor, &version.patch}) {
    const std::size_t dot = part == &version.patch ? core.size() : core.find('.');
    const auto number = parse_number<std::uint64_t>(core.substr(0, dot));
    if (!number || dot == core.npos) return std::nullopt;
    *part = *number;
    core.remove_prefix(std::min(core.size(), dot + 1));
  }
  std::string_view rest = dash == text.npos ? "" : text.substr(dash + 1);
  while (!rest.empty()) {
    const std::size_t end = std::min(rest.size(), rest.find_first_of(".-"));
    const std::string_view piece = rest.substr(0, end);
    rest.remove_prefix(std::min(rest.size(), end + 1));
    if (piece.empty()) continue;
    if (const auto number = parse_number<std::uint64_t>(piece)) {
      version.prerelease.emplace_back(*number);
    } else {
      version.prerelease.emplace_back(to_lower(piece));
    }
  }
  return version;
}

std::strong_ordering ReleaseVersion::operator<=>(const ReleaseVersion& other) const {
  const auto numbers = [](const ReleaseVersion& it) {
    return std::tuple(it.major, it.minor, it.patch, it.prerelease.empty());
  };
  if (const auto order = numbers(*this) <=> numbers(other); order != 0) return order;
  return prerelease <=> other.prerelease;
}

bool is_newer_release_tag(std::string_view current, std::string_view candidate) {
  current = trim(current);
  candidate = trim(candidate);
  if (candidate.empty() || candidate == current) return false;
  const auto now = ReleaseVersion::parse(current);
  const auto next = ReleaseVersion::parse(candidate);
  return !now || !next || *next > *now;
}

}  // namespace brask
