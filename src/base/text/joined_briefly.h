// joined_briefly: the first of many names, as "a, b, c and 5 others".
#pragma once

#include <string>
#include <vector>

#include "base/text/joined.h"

namespace brask {

inline std::string joined_briefly(std::vector<std::string> names) {
  constexpr std::size_t kMost = 3;
  // "And 1 others" would take as much room as its name.
  if (names.size() <= kMost + 1) return joined(names, ", ");
  const std::size_t others = names.size() - kMost;
  names.resize(kMost);
  return joined(names, ", ") + " and " + std::to_string(others) + " others";
}

}  // namespace brask
