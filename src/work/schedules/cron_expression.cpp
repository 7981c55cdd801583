/*
 * Reads cron expressions and finds the next moment they allow. The constructor turns the fields
 * into one bitset each, and the searches just test those bits. Local times are searched without
 * regard to a zone, by skipping years and months and then trying days, hours, minutes and seconds;
 * the public next_after() turns the results into moments and deals with changes of the clocks.
 * Expressions have to pass through normalize_cron_expression() first, since the constructor
 * expects the second in front and single blanks.
 */
#include "work/schedules/cron_expression.h"

#include <algorithm>
#include <span>

#include "base/failure.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"

namespace brask {

using namespace std::chrono;

namespace {

// The order is that of the fields in an expression and of kFields, and the values index allowed_
// as well, so they have to change together.
enum { second, minute, hour, day_of_month, month_of_year, day_of_week, year_number };

constexpr std::string_view kMonths[] = {"january",   "february", "march",    "april",
                                        "may",       "june",     "july",     "august",
                                        "september", "october",  "november", "december"};
constexpr std::string_view kWeekdays[] = {"sunday",   "monday", "tuesday", "wednesday",
                                          "thursday", "friday", "saturday"};
// The last year also bounds the search, which would otherwise go on for ever with a day like 30
// February. From 1970 to 2200 there are 231 years, which fit the 256 bits of a field.
constexpr int kFirstYear = 1970, kLastYear = 2200;

struct Field {
  std::string_view name;
  int lowest, highest;
  std::span<const std::string_view> words = {};  // for the numbers from the lowest on

  [[noreturn]] void refuse(std::string_view text) const {
    throw Failure(fill_in("'{}' is no {} ({} to {})", text, name, lowest, highest));
  }

  // Names may be shortened to three letters or more.
  int number(std::string_view text) const {
    const std::string lower = to_lower(text);
    // The first word that begins with the text counts: `jun` finds index 5 of the months and gives
    // 1 + 5 = 6.
    const auto word = std::ranges::find_if(
        words, [&](std::string_view it) { return lower.size() >= 3 && it.starts_with(lower); });
    if (word != words.end()) return lowest + static_cast<int>(word - words.begin());
    const auto number = parse_number<unsigned>(text);
    if (!number || *number < static_cast<unsigned>(lowest) ||
        *number > static_cast<unsigned>(highest)) {
      refuse(text);
    }
    return static_cast<int>(*number);
  }
};

const Field kFields[] = {
    {"second", 0, 59},
    {"minute", 0, 59},
    {"hour", 0, 23},
    {"day of the month", 1, 31},
    {"month", 1, 12, kMonths},
    {"day of the week", 0, 7, kWeekdays},
    {"year", kFirstYear, kLastYear},
};

}  // namespace

std::string normalize_cron_expression(std::string_view expression) {
  std::string fields = one_line(expression);
  // `0 9 * * MON-FRI` has four blanks, so five fields, and becomes `0 0 9 * * MON-FRI`. Six fields
  // are taken to begin with the second, not to end with a year.
  const auto count = fields.empty() ? 0 : std::ranges::count(fields, ' ') + 1;
  if (count < 5 || count > 7) {
    throw Failure(
        fill_in("invalid_trigger: cron expression '{}' must contain 5, 6, or 7 fields, found {}",
                expression, count));
  }
  return count == 5 ? "0 " + fields : fields;
}

CronExpression::CronExpression(std::string_view fields) {
  std::array<bool, 7> names_some{};
  for (std::size_t place = 0; place < std::size(kFields); ++place) {
    const Field& field = kFields[place];
    std::string_view text = fields.empty() ? "*" : take_until(' ', fields);
    // The loop below ends as soon as nothing is left, so it would pass over the empty part after a
    // last comma.
    if (text.ends_with(',')) field.refuse(text);
    names_some[place] = !text.starts_with('*') && !text.starts_with('?');
    do {
      const std::string_view part = take_until(',', text);
      std::string_view step = part;
      std::string_view range = take_until('/', step);
      int first = field.lowest, last = field.highest, every = 1;
      if (range != "*" && range != "?") {
        std::string_view end = range;
        first = last = field.number(take_until('-', end));
        if (range.find('-') != range.npos) {
          last = field.number(end);
          // A week may end with Sunday.
          if (place == day_of_week && last == 0 && first > 0) last = 7;
          if (last < first) throw Failure(fill_in("'{}' ends before it begins", range));
        } else if (part.find('/') != part.npos) {
          // `10/15` for the minute runs on to the end of the field: 10, 25, 40 and 55.
          last = field.highest;
        }
      }
      if (part.find('/') != part.npos) {
        const auto number = parse_number<std::uint8_t>(step);
        if (!number || *number == 0) throw Failure(fill_in("'{}' has no step", part));
        every = *number;
      }
      for (int each = first; each <= last; each += every) {
        // `FRI-SUN` runs from 5 to 7, and the 7 lands on the bit of Sunday, 0.
        const int number = place == day_of_week ? each % 7 : each;
        allowed_[place].set(static_cast<std::size_t>(number - field.lowest));
      }
    } while (!text.empty());
  }
  any_day_suffices_ = names_some[day_of_month] && names_some[day_of_week];
}

bool CronExpression::has_day(year_month_day day) const {
  const bool by_month = allowed_[day_of_month].test(unsigned(day.day()) - 1);
  const bool by_week = allowed_[day_of_week].test(weekday(local_days(day)).c_encoding());
  return any_day_suffices_ ? by_month || by_week : by_month && by_week;
}

std::optional<LocalTime> CronExpression::next_after(LocalTime time) const {
  // One second on, so that the time given isn't found again.
  const LocalTime from = time + seconds(1);
  const auto first_day = floor<days>(from);
  for (auto day = first_day;;) {
    const year_month_day date(day);
    if (int(date.year()) > kLastYear) return std::nullopt;
    if (int(date.year()) < kFirstYear ||
        !allowed_[year_number].test(static_cast<std::size_t>(int(date.year()) - kFirstYear))) {
      day = local_days((date.year() + years(1)) / January / 1);
      continue;
    }
    if (!allowed_[month_of_year].test(unsigned(date.month()) - 1)) {
      day = local_days((date.year() / date.month() + months(1)) / 1);
      continue;
    }
    if (has_day(date)) {
      const hh_mm_ss begin(day == first_day ? from - day : seconds(0));
      auto m = static_cast<std::size_t>(begin.minutes().count());
      auto s = static_cast<std::size_t>(begin.seconds().count());
      // Smaller units start again from 0 with each new hour or minute: from 9:30:15, with 10 the
      // one hour allowed, the search goes on at 10:00:00.
      for (auto h = static_cast<std::size_t>(begin.hours().count()); h < 24; ++h, m = s = 0) {
        for (; allowed_[hour].test(h) && m < 60; ++m, s = 0) {
          for (; allowed_[minute].test(m) && s < 60; ++s) {
            if (allowed_[second].test(s)) return day + hours(h) + minutes(m) + seconds(s);
          }
        }
      }
    }
    day += days(1);
  }
}

std::optional<Moment> CronExpression::next_of_any_hour(Moment moment, const TimeZone& zone) const {
  // Works with one fixed offset up to where the zone changes it. If the time found isn't before
  // that end, the search goes on with the next offset from one second earlier, so that the end
  // itself can still be found.
  for (auto period = zone.period_at(moment);; period = zone.period_at(period.end)) {
    const auto next =
        next_after(LocalTime(floor<seconds>(moment).time_since_epoch() + period.offset));
    if (!next) return std::nullopt;
    const Moment found(next->time_since_epoch() - period.offset);
    if (found < period.end) return found;
    moment = period.end - seconds(1);
  }
}

std::optional<Moment> CronExpression::next_after(Moment moment, const TimeZone& zone) const {
  constexpr std::size_t kHours = 24;
  if (allowed_[hour].count() == kHours) return next_of_any_hour(moment, zone);
  const auto shown = [&](Moment it) {
    return LocalTime(floor<seconds>(it).time_since_epoch() + zone.period_at(it).offset);
  };
  for (LocalTime time = shown(moment);;) {
    const auto next = next_after(time);
    if (!next) return std::nullopt;
    const Moment found = zone.moment_of(*next);
    // After the clocks are set back, a local time can belong to a moment that isn't after the
    // given one. The search then goes on from that local time, so each round gets further.
    if (found > moment) return found;
    time = *next;
  }
}

}  // namespace brask
