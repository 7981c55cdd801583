/*
 * Tests schedules through the functions that the application calls, with tables of cases. The
 * first two tests compute next runs: calendar schedules are followed for up to three runs as
 * texts, intervals for one step in plain milliseconds. The last one checks the messages for
 * schedules that can't be used, and that usable ones give none.
 */
#include "work/schedules/schedule.h"

#include <gtest/gtest.h>

#include "base/failure_of.h"
#include "base/time/rfc3339.h"

namespace brask {
namespace {

std::int64_t ms(std::string_view text) { return parse_rfc3339_ms(text).value(); }

// The next runs as texts, up to the third.
std::string runs(const CronSchedule& schedule, std::string_view now) {
  std::string all;
  std::optional<std::int64_t> time = ms(now);
  for (int count = 0; count < 3; ++count) {
    // Each run is the `now` of the following one, so a schedule that returned the same moment
    // again would show up as a repeated time.
    time = compute_next_run_at_ms(schedule, *time);
    if (!time) return all + "never";
    all += to_rfc3339(Moment(std::chrono::milliseconds(*time))) + " ";
  }
  return all;
}

TEST(CronSchedule, FindsTheTimesOfAnExpression) {
  const struct {
    const char* expression;
    const char* zone;
    // Often a time that fits the expression itself, which must not be returned: 08:00Z on the 29th
    // of March is 9:00 in Berlin, so the next run is on the 30th.
    const char* now;
    const char* expected;
  } cases[] = {
      {"*/20 * * * *", "", "2025-01-01T00:20:00Z",
       "2025-01-01T00:40:00Z 2025-01-01T01:00:00Z 2025-01-01T01:20:00Z "},
      {"  15  30 8 * *  MON-fri ", "", "2025-01-03T08:30:14.999Z",
       "2025-01-03T08:30:15Z 2025-01-06T08:30:15Z 2025-01-07T08:30:15Z "},
      // Sunday has two numbers, and may end a week.
      {"0 0 * * 0", "", "2025-01-04T00:00:00Z",
       "2025-01-05T00:00:00Z 2025-01-12T00:00:00Z 2025-01-19T00:00:00Z "},
      {"0 0 * * sat-sun", "", "2025-01-04T00:00:00Z",
       "2025-01-05T00:00:00Z 2025-01-11T00:00:00Z 2025-01-12T00:00:00Z "},
      // With both days restricted either suffices.
      {"0 0 13 * 5", "", "2025-06-06T00:00:00Z",
       "2025-06-13T00:00:00Z 2025-06-20T00:00:00Z 2025-06-27T00:00:00Z "},
      {"0 0 */2 * 7", "", "2025-06-01T00:00:00Z",
       "2025-06-15T00:00:00Z 2025-06-29T00:00:00Z 2025-07-13T00:00:00Z "},
      {"0 0 29 2 *", "", "2096-03-01T00:00:00Z",
       "2104-02-29T00:00:00Z 2108-02-29T00:00:00Z 2112-02-29T00:00:00Z "},
      {"50-59/5,5 59 23 31 12 ? 2025,2027", "", "2025-12-31T23:59:50Z",
       "2025-12-31T23:59:55Z 2027-12-31T23:59:05Z 2027-12-31T23:59:50Z "},
      {"0 0 30 2 *", "", "2025-01-01T00:00:00Z", "never"},
      {"0 0 0 1 1 * 2020", "", "2025-01-01T00:00:00Z", "never"},
      {"0 9 * * *", " Europe/Berlin ", "2025-03-29T08:00:00Z",
       "2025-03-30T07:00:00Z 2025-03-31T07:00:00Z 2025-04-01T07:00:00Z "},
      // The clocks pass over 2:30 on the 30th of March, and show it twice on the 26th of October.
      {"30 2 * * *", "Europe/Berlin", "2025-03-29T00:00:00Z",
       "2025-03-29T01:30:00Z 2025-03-30T01:00:00Z 2025-03-31T00:30:00Z "},
      {"0,30 2,3 * * *", "Europe/Berlin", "2025-03-30T00:00:00Z",
       "2025-03-30T01:00:00Z 2025-03-30T01:30:00Z 2025-03-31T00:00:00Z "},
      {"30 2 * * *", "Europe/Berlin", "2025-10-25T12:00:00Z",
       "2025-10-26T00:30:00Z 2025-10-27T01:30:00Z 2025-10-28T01:30:00Z "},
      {"*/30 * * * *", "Europe/Berlin", "2026-10-25T00:00:00Z",
       "2026-10-25T00:30:00Z 2026-10-25T01:00:00Z 2026-10-25T01:30:00Z "},
      {"*/30 * * * *", "Europe/Berlin", "2026-03-29T00:00:00Z",
       "2026-03-29T00:30:00Z 2026-03-29T01:00:00Z 2026-03-29T01:30:00Z "},
      {"0 9 * * *", "europe/berlin", "2025-03-29T08:00:00Z", "never"}};
  for (const auto& it : cases) {
    EXPECT_EQ(runs(CalendarSchedule{it.expression, it.zone}, it.now), it.expected)
        << it.expression << " " << it.zone;
  }
}

// Before the anchor the anchor itself is next, and exactly on it the run after. The longest
// interval from anchor 1 would end one past kLast and is cut to it, while a longer one has no next
// run.
TEST(CronSchedule, CountsIntervalsFromTheirAnchor) {
  constexpr std::int64_t kLast = std::numeric_limits<std::int64_t>::max();
  const struct {
    IntervalSchedule schedule;
    std::int64_t now;
    std::optional<std::int64_t> expected;
  } cases[] = {{{60000, 1000}, 999, 1000},
               {{60000, 1000}, 1000, 61000},
               {{60000, 1000}, 61001, 121000},
               {{60000, {}}, 5000, 65000},
               {{0, {}}, 5000, 5001},
               {{std::uint64_t(kLast), 1}, 5000, kLast},
               {{std::uint64_t(kLast) + 1, {}}, 5000, std::nullopt}};
  for (const auto& it : cases) {
    EXPECT_EQ(compute_next_run_at_ms(it.schedule, it.now), it.expected)
        << it.schedule.every_ms << " at " << it.now;
  }
  // The offset makes it 23:00Z on the day before. Asked again from that moment, there is nothing
  // later.
  EXPECT_EQ(runs(OnceSchedule{" 2024-01-01T00:00:00+01:00 "}, "2023-12-31T22:59:59Z"),
            "2023-12-31T23:00:00Z never");
}

TEST(CronSchedule, SaysWhatIsWrong) {
  const struct {
    CronSchedule schedule;
    const char* expected;
  } cases[] = {
      {OnceSchedule{"2001-01-01T00:00:00Z"}, ""},
      {OnceSchedule{"tomorrow"}, "schedule `at` must be an RFC 3339 timestamp"},
      {IntervalSchedule{}, "schedule interval must be greater than zero"},
      {CalendarSchedule{" "}, "cron expression is required"},
      {CalendarSchedule{" 0 9 *  * "},
       "cron expression '0 9 *  *' must contain 5, 6, or 7 fields, found 4"},
      {CalendarSchedule{" 60 9 *  * * "},
       "invalid cron expression '60 9 *  * *': '60' is no minute (0 to 59)"},
      {CalendarSchedule{"0 9 * * 5-1"},
       "invalid cron expression '0 9 * * 5-1': '5-1' ends before it begins"},
      {CalendarSchedule{"*/0 9 * * *"}, "invalid cron expression '*/0 9 * * *': '*/0' has no step"},
      {CalendarSchedule{"1, 9 * * *"},
       "invalid cron expression '1, 9 * * *': '1,' is no minute (0 to 59)"},
      {CalendarSchedule{"0 9 * * *", " "}, ""},
      {CalendarSchedule{"0 9 * * *", " europe/berlin"},
       "invalid timezone 'europe/berlin': failed to parse timezone"}};
  for (const auto& it : cases) {
    const std::string expected = it.expected;
    // An empty expectation stands for a schedule that passes, such as a moment long gone.
    EXPECT_EQ(failure_of([&] { validate_cron_schedule(it.schedule); }),
              expected.empty() ? "" : "invalid_trigger: " + expected);
  }
}

}  // namespace
}  // namespace brask
