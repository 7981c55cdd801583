// Versions as Semantic Versioning 2.0.0 has them: "1.10.0-beta.2+linux".
#pragma once

#include <algorithm>
#include <array>
#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/text/letters.h"
#include "base/text/numbers.h"

namespace brask {

// A version is parsed from its end to its beginning: what follows "+" is checked and dropped, what
// follows "-" becomes pre_release, and the rest must be three numbers. Comparing looks at the
// numbers first and at pre_release only when they are equal.
struct SemanticVersion {
  std::array<std::uint64_t, 3> numbers{};
  // Empty for a release. The parts stay texts, and only comparing asks which of them are numbers.
  std::vector<std::string> pre_release;

  // Nothing for any other text.
  static std::optional<SemanticVersion> parse(std::string_view text) {
    const auto parts_of = [&](std::string_view all) -> std::optional<std::vector<std::string>> {
      std::vector<std::string> parts;
      for (bool more = true; more;) {
        const std::size_t dot = all.find('.');
        more = dot != all.npos;
        const std::string_view part = all.substr(0, dot);
        // An empty part fails the whole text, so "a..b", "a." and "" give nothing.
        if (part.empty() || !is_plain_word(part, "-")) return std::nullopt;
        parts.emplace_back(part);
        if (more) all.remove_prefix(dot + 1);
      }
      return parts;
    };
    SemanticVersion version;
    // Must come before the search for a dash, as a build may contain one: "1.0.0+a-b" has no
    // pre-release.
    if (const std::size_t plus = text.find('+'); plus != text.npos) {
      if (!parts_of(text.substr(plus + 1))) return std::nullopt;
      text = text.substr(0, plus);
    }
    // The first dash counts; later ones belong to the pre-release, so "1.0.0-a-b" has the single
    // part "a-b".
    if (const std::size_t dash = text.find('-'); dash != text.npos) {
      auto parts = parts_of(text.substr(dash + 1));
      if (!parts) return std::nullopt;
      version.pre_release = *std::move(parts);
      text = text.substr(0, dash);
    }
    const auto numbers = parts_of(text);
    if (!numbers || numbers->size() != 3) return std::nullopt;
    for (std::size_t i = 0; i < 3; ++i) {
      // Letters have passed parts_of, so "1.x.0" fails only here, as does a number that doesn't
      // fit into 64 bits.
      const auto number = parse_number<std::uint64_t>((*numbers)[i]);
      if (!number) return std::nullopt;
      version.numbers[i] = *number;
    }
    return version;
  }

  // By precedence: a pre-release comes before its release, and what was built from it is the same.
  bool operator==(const SemanticVersion& other) const { return (*this <=> other) == 0; }
  std::weak_ordering operator<=>(const SemanticVersion& other) const {
    if (const auto order = numbers <=> other.numbers; order != 0) return order;
    if (pre_release.empty() || other.pre_release.empty()) {
      // False comes before true, so the side with a pre-release is the lesser one, and two
      // releases are equal.
      return pre_release.empty() <=> other.pre_release.empty();
    }
    // If all parts of the shorter list are equal to those of the longer, the shorter comes first:
    // "alpha" before "alpha.1".
    return std::lexicographical_compare_three_way(
        pre_release.begin(), pre_release.end(), other.pre_release.begin(), other.pre_release.end(),
        [](const std::string& a, const std::string& b) -> std::weak_ordering {
          const auto x = parse_number<std::uint64_t>(a);
          const auto y = parse_number<std::uint64_t>(b);
          // By value, so "beta.2" comes before "beta.11"; as texts they would be the other way
          // round.
          if (x && y) return *x <=> *y;
          // The sides are swapped on purpose: if only x is a number, this is false <=> true, which
          // is less.
          if (x || y) return y.has_value() <=> x.has_value();  // numbers come first
          return a <=> b;
        });
  }
};

}  // namespace brask
