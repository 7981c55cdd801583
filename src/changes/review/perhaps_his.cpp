#include "changes/review/perhaps_his.h"

#include <algorithm>

#include "base/containers/add_once.h"

namespace brask {

std::vector<std::string> perhaps_his(const std::vector<ChangeBeside>& changes,
                                     const std::vector<TurnStep>& steps) {
  constexpr std::uint64_t kMoment = 200, kAtOnce = 1000;
  constexpr std::ptrdiff_t kFew = 3;
  std::vector<std::uint64_t> times;
  for (const ChangeBeside& it : changes) times.push_back(it.at_ms);
  std::ranges::sort(times);
  std::vector<std::string> names;
  for (const auto& [path, at_ms] : changes) {
    const auto is_near = [&](std::uint64_t moment) {
      return moment <= at_ms + kMoment && at_ms <= moment + kMoment;
    };
    const auto count = std::ranges::upper_bound(times, at_ms + kAtOnce) -
                       std::ranges::lower_bound(times, at_ms - std::min(at_ms, kAtOnce));
    const bool is_programs =
        count > kFew || std::ranges::any_of(steps, [&](const TurnStep& it) {
          return !it.file_path &&
                 (is_near(it.begun_at_ms) || (!it.was_stopped && is_near(it.ended_at_ms)));
        });
    if (!is_programs) add_once(names, path);
  }
  return names;
}

}  // namespace brask
