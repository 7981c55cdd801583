// CronExpression: moments as crontab(5) describes them, "0 9 * * MON-FRI" for nine o'clock on
// workdays.
#pragma once

#include <array>
#include <bitset>
#include <optional>
#include <string>
#include <string_view>

#include "base/time/zones/time_zone.h"

namespace brask {

// The expression with single blanks between its fields, and the second 0 before those that begin
// with the minute. Throws Failure when the number of fields is none of 5, 6 and 7.
std::string normalize_cron_expression(std::string_view expression);

class CronExpression {
 public:
  // Takes what normalize_cron_expression() gives: second, minute, hour, day of the month, month,
  // day of the week and, if there is a seventh field, the year. Fields are "*" or lists of numbers,
  // names and ranges, each with a step if one likes: "*/5", "MON-FRI", "10-30/10,45". Sunday is 0
  // and 7. Throws Failure with what is wrong.
  explicit CronExpression(std::string_view fields);

  // The first moment after that one, by the clocks of the zone; nothing when there is none any
  // more. What the clocks pass over when they are changed comes right after that. What they show
  // twice counts once. If each hour has its times, they go on as they do in other nights.
  std::optional<Moment> next_after(Moment moment, const TimeZone& zone) const;

 private:
  std::optional<LocalTime> next_after(LocalTime time) const;
  std::optional<Moment> next_of_any_hour(Moment moment, const TimeZone& zone) const;
  bool has_day(std::chrono::year_month_day day) const;

  // What each field allows, counted from the field's lowest number.
  std::array<std::bitset<256>, 7> allowed_;
  bool any_day_suffices_ = false;  // one of the two fields for days, since both name some
};

}  // namespace brask
