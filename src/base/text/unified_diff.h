// unified_diff: what changed in a file, as people and `patch` read it.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace brask {

struct UnifiedDiff {
  std::string text;  // empty when nothing changed
  std::size_t lines_added = 0;
  std::size_t lines_removed = 0;
};

// `context` is how many unchanged lines are shown around each change. As few lines as
// possible are changed, unless there are hundreds.
UnifiedDiff unified_diff(std::string_view before, std::string_view after, const std::string& path,
                         std::size_t context);

}  // namespace brask
