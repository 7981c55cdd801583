// CronSchedule: when something is to happen by itself, as users set it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/record.h"

namespace brask {

// Once. `at` is a moment such as "2025-01-31T09:00:00+01:00".
struct OnceSchedule {
  static constexpr std::string_view tag = "at";

  std::string at;

  static void fields(auto& f, auto& it) { f("at", it.at, required); }
  bool operator==(const OnceSchedule&) const = default;
};

// Each time that many milliseconds have passed, counted from a moment if there is one.
struct IntervalSchedule {
  static constexpr std::string_view tag = "every";

  std::uint64_t every_ms = 0;
  std::optional<std::int64_t> anchor_ms;

  static void fields(auto& f, auto& it) {
    f("everyMs", it.every_ms, required);
    f("anchorMs", it.anchor_ms);
  }
  bool operator==(const IntervalSchedule&) const = default;
};

// By an expression such as "0 9 * * MON-FRI", in UTC when no zone is given.
struct CalendarSchedule {
  static constexpr std::string_view tag = "cron";

  std::string expr;
  std::optional<std::string> tz;

  static void fields(auto& f, auto& it) {
    f("expr", it.expr, required);
    f("tz", it.tz);
  }
  bool operator==(const CalendarSchedule&) const = default;
};

struct CronSchedule : Tagged<"kind", OnceSchedule, IntervalSchedule, CalendarSchedule> {
  using Tagged::Tagged;
};

// All times are in milliseconds since the beginning of 1970.

// Throws Failure with what the user has to mend.
void validate_cron_schedule(const CronSchedule& schedule);

// The first time after `now`. Nothing when there is none, or the schedule can't be read.
std::optional<std::int64_t> compute_next_run_at_ms(const CronSchedule& schedule, std::int64_t now);

// When a clock has been ahead, what repeats may have its next run far too late. Computed from this
// time, the right one is earlier. After a small step back, what has just run isn't due again.
std::int64_t time_to_recompute_from(std::int64_t now, std::optional<std::int64_t> last_run);

std::optional<std::int64_t> parse_rfc3339_ms(std::string_view text);

}  // namespace brask
