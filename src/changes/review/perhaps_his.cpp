#include "changes/review/perhaps_his.h"

#include <algorithm>
#include <span>

#include "base/containers/add_once.h"

namespace brask {

std::vector<std::string> perhaps_his(std::vector<ChangeBeside> changes) {
  constexpr std::uint64_t kPause = 400;
  constexpr std::size_t kMost = 20;
  std::ranges::stable_sort(changes, {}, &ChangeBeside::at_ms);
  using Row = std::span<const ChangeBeside>;
  std::vector<Row> rows;
  for (auto row = changes.begin(), end = row; row != changes.end(); row = end) {
    end = std::ranges::adjacent_find(row, changes.end(), [](const auto& one, const auto& next) {
      return next.at_ms - one.at_ms > kPause;
    });
    if (end != changes.end()) ++end;
    rows.emplace_back(row, end);
  }
  std::ranges::stable_sort(rows, {}, &Row::size);
  std::vector<std::string> names;
  for (const Row row : rows) {
    if (row.size() > kMost) break;
    for (const ChangeBeside& it : row) add_once(names, it.path);
  }
  return names;
}

}  // namespace brask
