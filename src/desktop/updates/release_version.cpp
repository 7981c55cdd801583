#include "desktop/updates/release_version.h"

#include "base/text/ascii.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"

namespace brask {

std::optional<SemanticVersion> parse_release_tag(std::string_view tag) {
  tag = trim(tag);
  if (tag.starts_with('v') || tag.starts_with('V')) tag.remove_prefix(1);
  tag = trim(tag.substr(0, tag.find('+')));
  const std::size_t dash = tag.find('-');
  std::string_view core = tag.substr(0, dash);
  SemanticVersion version;
  for (std::uint64_t& part : version.numbers) {
    const std::size_t dot = &part == &version.numbers.back() ? core.size() : core.find('.');
    const auto number = parse_number<std::uint64_t>(core.substr(0, dot));
    if (!number || dot == core.npos) return std::nullopt;
    part = *number;
    core.remove_prefix(std::min(core.size(), dot + 1));
  }
  std::string_view rest = dash == tag.npos ? "" : tag.substr(dash + 1);
  while (!rest.empty()) {
    const std::size_t end = std::min(rest.size(), rest.find_first_of(".-"));
    if (end > 0) version.pre_release.push_back(to_lower(rest.substr(0, end)));
    rest.remove_prefix(std::min(rest.size(), end + 1));
  }
  return version;
}

bool is_newer_release_tag(std::string_view current, std::string_view candidate) {
  current = trim(current);
  candidate = trim(candidate);
  if (candidate.empty() || candidate == current) return false;
  const auto now = parse_release_tag(current);
  const auto next = parse_release_tag(candidate);
  return !now || !next || *next > *now;
}

}  // namespace brask
