/*
 * Converts between moments and what the clocks of a region show, by the rules of the date library,
 * while UTC is answered without the database.
 */
#include "base/time/zones/time_zone.h"

#include <date/tz.h>

#include <algorithm>

namespace brask {

namespace {

// The database reaches further than a Moment can.
Moment within_reach(date::sys_seconds time) {
  // Rounded inwards, so that both limits in whole seconds still fit into a Moment.
  constexpr auto kFirst = std::chrono::ceil<std::chrono::seconds>(Moment::min());
  constexpr auto kLast = std::chrono::floor<std::chrono::seconds>(Moment::max());
  return std::clamp<date::sys_seconds>(time, kFirst, kLast);
}

}  // namespace

std::optional<TimeZone> TimeZone::find(std::string_view name) {
  if (name == "UTC") return TimeZone(nullptr);
  try {
    // An unknown name is reported by an exception, which becomes an empty result.
    return TimeZone(date::locate_zone(name));
  } catch (const std::exception&) {
    return std::nullopt;
  }
}

TimeZone::Period TimeZone::period_at(Moment moment) const {
  if (!zone_) return {Moment::min(), Moment::max(), std::chrono::seconds(0)};
  // Rounded down and not towards zero, so that before 1970 a moment just ahead of a change isn't
  // taken for one behind it.
  const date::sys_info info = zone_->get_info(std::chrono::floor<std::chrono::seconds>(moment));
  return {within_reach(info.begin), within_reach(info.end), info.offset};
}

Moment TimeZone::moment_of(LocalTime time, Moment latest) const {
  const std::chrono::seconds shown = time.time_since_epoch();
  if (!zone_) return within_reach(date::sys_seconds(shown));
  const date::local_info info = zone_->get_info(date::local_seconds(shown));
  if (info.result == date::local_info::nonexistent) return within_reach(info.first.end);
  const Moment first = within_reach(date::sys_seconds(shown - info.first.offset));
  if (info.result == date::local_info::unique) return first;
  const Moment second = within_reach(date::sys_seconds(shown - info.second.offset));
  // When clocks go back from +2 h to +1 h, 02:00 is shown at 00:00 UTC and again at 01:00 UTC. The
  // second counts only if `latest` has reached it.
  return second <= latest ? second : first;
}

}  // namespace brask
