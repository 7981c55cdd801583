/*
 * Sorts the changes by time, cuts them into rows wherever more than 400 ms pass, and names the
 * files of the shortest rows first, without those that a tool wrote as it began.
 */
#include "changes/review/perhaps_his.h"

#include <algorithm>
#include <span>

#include "base/containers/add_once.h"

namespace brask {

std::vector<std::string> perhaps_his(std::vector<ChangeBeside> changes,
                                     const std::vector<ToolSpan>& tools) {
  constexpr std::uint64_t kMoment = 500, kPause = 400;
  constexpr std::size_t kMost = 20;
  std::ranges::stable_sort(changes, {}, &ChangeBeside::at_ms);
  std::vector<std::span<const ChangeBeside>> rows;
  for (auto row = changes.begin(), end = row; row != changes.end(); row = end) {
    // The search stops at the last change before a pause, so end is moved past it to keep it in
    // this row. Times 0, 300 and 800 give a row of two and a row of one.
    end = std::ranges::adjacent_find(row, changes.end(), [](const auto& one, const auto& next) {
      return next.at_ms - one.at_ms > kPause;
    });
    if (end != changes.end()) ++end;
    rows.emplace_back(row, end);
  }
  std::ranges::stable_sort(rows, {}, [](const auto& row) { return row.size(); });
  std::vector<std::string> names;
  for (const auto row : rows) {
    for (const ChangeBeside& it : row) {
      const bool is_programs = std::ranges::any_of(tools, [&](const ToolSpan& tool) {
        return !tool.is_late && tool.begin <= it.at_ms + kClockTick &&
               it.at_ms <= std::min(tool.begin + kMoment, tool.end + kClockTick);
      });
      if (is_programs) continue;
      // A path without a slash stays whole, as substr takes npos.
      add_once(names, row.size() > kMost ? it.path.substr(0, it.path.find('/')) : it.path);
    }
  }
  return names;
}

}  // namespace brask
