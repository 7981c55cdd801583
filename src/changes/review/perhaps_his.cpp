#include "changes/review/perhaps_his.h"

#include <algorithm>

#include "base/containers/add_once.h"

namespace brask {

std::vector<std::string> perhaps_his(std::vector<ChangeBeside> changes) {
  constexpr std::uint64_t kPause = 400;
  constexpr std::ptrdiff_t kMost = 20;
  std::ranges::stable_sort(changes, {}, &ChangeBeside::at_ms);
  std::vector<std::string> names;
  for (auto row = changes.begin(), end = row; row != changes.end(); row = end) {
    end = std::ranges::adjacent_find(row, changes.end(), [](const auto& one, const auto& next) {
      return next.at_ms - one.at_ms > kPause;
    });
    if (end != changes.end()) ++end;
    const bool is_long = end - row > kMost;
    std::for_each(row, end, [&](const ChangeBeside& it) {
      add_once(names, is_long ? it.path.substr(0, it.path.find('/')) : it.path);
    });
  }
  return names;
}

}  // namespace brask
