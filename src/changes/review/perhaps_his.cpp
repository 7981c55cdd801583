#include "changes/review/perhaps_his.h"

#include <algorithm>
#include <set>

#include "base/containers/add_once.h"

namespace brask {

std::vector<std::string> perhaps_his(const std::vector<ChangeBeside>& changes,
                                     const std::vector<ToolSpan>& tools) {
  constexpr std::uint64_t kMoment = 200, kPause = 400;
  constexpr std::ptrdiff_t kFew = 3;
  std::vector<std::uint64_t> times;
  for (const ChangeBeside& it : changes) times.push_back(it.at_ms);
  std::ranges::sort(times);
  std::set<std::uint64_t> in_a_row;  // of more than a few, one right after the other
  for (auto row = times.begin(), end = row; row != times.end(); row = end) {
    end = std::ranges::adjacent_find(row, times.end(),
                                     [](auto one, auto next) { return next - one > kPause; });
    if (end != times.end()) ++end;
    if (end - row > kFew) in_a_row.insert(row, end);
  }
  std::vector<std::string> names;
  for (const auto& [path, at_ms, was_there] : changes) {
    const auto is_near = [&](std::uint64_t moment) {
      return moment <= at_ms + kMoment && at_ms <= moment + kMoment;
    };
    const auto hides = [&](const ToolSpan& it) {
      return it.is_late && was_there && it.begin <= at_ms && at_ms <= it.end + kClockTick;
    };
    const auto explains = [&](const ToolSpan& it) {
      return is_near(it.begin) || (!it.was_stopped && is_near(it.end));
    };
    const bool is_programs = in_a_row.contains(at_ms) || std::ranges::any_of(tools, explains);
    if (!is_programs || std::ranges::any_of(tools, hides)) add_once(names, path);
  }
  return names;
}

}  // namespace brask
