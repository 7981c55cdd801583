#include "changes/review/perhaps_his.h"

#include <algorithm>
#include <span>

#include "base/containers/add_once.h"

namespace brask {

std::vector<std::string> perhaps_his(std::vector<ChangeBeside> changes,
                                     const std::vector<ToolSpan>& tools) {
  constexpr std::uint64_t kMoment = 200, kLong = 1000, kPause = 400;
  constexpr std::size_t kMost = 20;
  const auto is_programs = [&](const ChangeBeside& it) {
    const auto is_near = [&](std::uint64_t moment) {
      return moment <= it.at_ms + kMoment && it.at_ms <= moment + kMoment;
    };
    return std::ranges::any_of(tools, [&](const ToolSpan& tool) {
      const bool may_hide = tool.is_late || (it.is_edited && tool.end - tool.begin > kLong);
      return !may_hide && (is_near(tool.begin) || (!tool.was_stopped && is_near(tool.end)));
    });
  };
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
    for (const ChangeBeside& it : row) {
      if (!is_programs(it)) add_once(names, it.path);
    }
  }
  return names;
}

}  // namespace brask
