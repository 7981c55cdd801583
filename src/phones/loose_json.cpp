/*
 * Finds a moment under several possible member names; the first name with a usable one wins.
 */
#include "phones/loose_json.h"

#include "base/time/rfc3339.h"

namespace brask {

std::optional<std::int64_t> seconds_of(const Json& value, MemberNames names) {
  constexpr std::int64_t kLatestSecond = 10'000'000'000;  // what is later are milliseconds
  for (const std::string_view name : names) {
    const Json& member = value[name];
    if (const auto number = member.integer()) {
      // 1'700'000'000 stays as it is; 1'700'000'000'000 is above the limit and is divided to
      // 1'700'000'000.
      return *number <= kLatestSecond ? *number : *number / 1000;
    }
    if (const auto moment = from_rfc3339(member.text().value_or(""))) {
      return std::chrono::floor<std::chrono::seconds>(*moment).time_since_epoch().count();
    }
  }
  return std::nullopt;
}

}  // namespace brask
