// ReleaseVersion: what a release's tag says, such as "v1.6.0-beta.2".
#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace brask {

struct ReleaseVersion {
  // A number comes before any word.
  using Token = std::variant<std::uint64_t, std::string>;

  std::uint64_t major = 0;
  std::uint64_t minor = 0;
  std::uint64_t patch = 0;
  std::vector<Token> prerelease;

  // Nothing when the text is no version of three numbers. A "v" before it and what stands behind
  // a "+" don't count.
  static std::optional<ReleaseVersion> parse(std::string_view text);

  bool operator==(const ReleaseVersion&) const = default;
  // A release comes after its prereleases.
  std::strong_ordering operator<=>(const ReleaseVersion& other) const;
};

// Whether the release with that tag is newer than the current one. What can't be compared counts
// as newer, unless it is the same.
bool is_newer_release_tag(std::string_view current, std::string_view candidate);

}  // namespace brask
