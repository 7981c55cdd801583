/*
 * Checks schedules and computes when they are due next. Both visit the schedule, so that its kind
 * picks the function. Checking throws a message for the user, while computing answers with nothing
 * when a schedule can't be read.
 */
#include "work/schedules/schedule.h"

#include <algorithm>
#include <chrono>
#include <limits>

#include "base/json/record_code.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "work/schedules/cron_expression.h"

template struct brask::RecordCode<brask::CronSchedule>;

namespace brask {

namespace {

using std::chrono::milliseconds;

constexpr std::int64_t kLast = std::numeric_limits<std::int64_t>::max();

void validate(const OnceSchedule& schedule) {
  // A moment that has passed is accepted here; it merely has no next run.
  if (!parse_rfc3339_ms(schedule.at)) {
    throw Failure("invalid_trigger: schedule `at` must be an RFC 3339 timestamp");
  }
}

void validate(const IntervalSchedule& schedule) {
  if (schedule.every_ms == 0) {
    throw Failure("invalid_trigger: schedule interval must be greater than zero");
  }
}

void validate(const CalendarSchedule& schedule) {
  const std::string_view expression = trim(schedule.expr);
  if (expression.empty()) throw Failure("invalid_trigger: cron expression is required");
  // Stays outside the `try`, so that a wrong number of fields is told in the words of its own
  // failure. Only what CronExpression finds wrong is put into the message below.
  const std::string fields = normalize_cron_expression(expression);
  try {
    const CronExpression readable(fields);
  } catch (const Failure& failure) {
    throw Failure(fill_in("invalid_trigger: invalid cron expression '{}': {}", expression,
                          std::string(failure.what())));
  }
  if (const auto zone = filled(schedule.tz); zone && !TimeZone::find(*zone)) {
    throw Failure(
        fill_in("invalid_trigger: invalid timezone '{}': failed to parse timezone", *zone));
  }
}

std::optional<std::int64_t> next_run(const OnceSchedule& schedule, std::int64_t now) {
  const auto at = parse_rfc3339_ms(schedule.at);
  return at && *at > now ? at : std::nullopt;
}

std::optional<std::int64_t> next_run(const IntervalSchedule& schedule, std::int64_t now) {
  if (schedule.every_ms > static_cast<std::uint64_t>(kLast)) return std::nullopt;
  const __int128 anchor = schedule.anchor_ms.value_or(now);
  // Only an anchor that was given can be later than `now`, and then it is the first run itself.
  if (anchor > now) return schedule.anchor_ms;
  const __int128 interval = std::max<std::uint64_t>(schedule.every_ms, 1);
  // With anchor 1000, interval 60000 and now 61001, one interval has passed in full, so the second
  // ends at 121000. A run due exactly now counts as passed. In 128 bits the sum can't overflow
  // before it is cut to kLast.
  const __int128 next = anchor + ((now - anchor) / interval + 1) * interval;
  return static_cast<std::int64_t>(std::min<__int128>(next, kLast));
}

std::optional<std::int64_t> next_run(const CalendarSchedule& schedule, std::int64_t now) {
  const auto zone = TimeZone::find(filled(schedule.tz).value_or("UTC"));
  if (!zone) return std::nullopt;
  try {
    const CronExpression expression(normalize_cron_expression(schedule.expr));
    const auto next = expression.next_after(Moment(milliseconds(now)), *zone);
    if (!next) return std::nullopt;
    return std::chrono::floor<milliseconds>(*next).time_since_epoch().count();
  } catch (const Failure&) {
    return std::nullopt;
  }
}

}  // namespace

void validate_cron_schedule(const CronSchedule& schedule) {
  std::visit([](const auto& kind) { validate(kind); }, schedule);
}

std::optional<std::int64_t> compute_next_run_at_ms(const CronSchedule& schedule, std::int64_t now) {
  return std::visit([&](const auto& kind) { return next_run(kind, now); }, schedule);
}

std::int64_t time_to_recompute_from(std::int64_t now, std::optional<std::int64_t> last_run) {
  constexpr std::int64_t kSmallStep = 60'000;
  // With now at 100000, a last run at 130000 is 30000 ahead, so counting starts from there. One at
  // 160000 is a full minute ahead, and counting starts from now.
  return last_run && *last_run > now && *last_run - now < kSmallStep ? *last_run : now;
}

std::optional<std::int64_t> parse_rfc3339_ms(std::string_view text) {
  const auto moment = from_rfc3339(trim(text));
  if (!moment) return std::nullopt;
  return std::chrono::floor<milliseconds>(*moment).time_since_epoch().count();
}

}  // namespace brask
