/*
 * Both directions run through a shared helper, and the public functions only choose digits, zone
 * and range. Writing formats all nine digits of the fraction and then cuts what isn't wanted.
 * Reading checks the shape first, then the ranges, then the zone. It keeps whole seconds apart
 * from the fraction, so that the functions for seconds reach years whose count of nanoseconds
 * would overflow.
 */
#include "base/time/rfc3339.h"

#include <algorithm>
#include <array>
#include <cstdio>

namespace brask {

namespace {

using namespace std::chrono;

std::string to_text(sys_seconds moment, nanoseconds fraction, int digits, std::string_view zone) {
  const auto day = floor<days>(moment);
  const year_month_day date(day);
  const hh_mm_ss time(moment - day);
  std::array<char, 32> text;
  const int size = std::snprintf(text.data(), text.size(), "%04d-%02u-%02uT%02d:%02d:%02d.%09d",
                                 int(date.year()), unsigned(date.month()), unsigned(date.day()),
                                 int(time.hours().count()), int(time.minutes().count()),
                                 int(time.seconds().count()), int(fraction.count()));
  // Without a fraction its point goes as well.
  const int left_out = digits == 0 ? 10 : 9 - digits;
  // Three digits leave out six of the nine, so .999999999 becomes .999: it is cut, never rounded
  // up into the next second.
  return std::string(text.data(), static_cast<std::size_t>(size - left_out)).append(zone);
}

std::string to_text(Moment moment, int digits, std::string_view zone) {
  // Rounding down keeps the fraction from being negative before 1970: -1 ms is second -1 and 999
  // ms.
  const auto whole = floor<seconds>(moment);
  return to_text(whole, moment - whole, digits, zone);
}

// Whether the text begins like the pattern, where 0 is any digit and T what stands
// between date and time.
bool begins_like(std::string_view text, std::string_view pattern) {
  return text.size() >= pattern.size() &&
         std::ranges::equal(text.substr(0, pattern.size()), pattern, [](char c, char wanted) {
           if (wanted == '0') return c >= '0' && c <= '9';
           return c == wanted || (wanted == 'T' && (c == 't' || c == ' '));
         });
}

// Of digits, with zeros behind them when they are fewer than asked for.
int number(std::string_view digits, std::size_t size) {
  int value = 0;
  // "5" with size 9 gives 500000000, and digits past the ninth are ignored, so the value fits an
  // int.
  for (std::size_t i = 0; i < size; ++i) {
    value = 10 * value + (i < digits.size() ? digits[i] - '0' : 0);
  }
  return value;
}

struct Parts {
  sys_seconds whole;
  nanoseconds fraction{0};
};

std::optional<Parts> parts_of(std::string_view text) {
  constexpr std::string_view kPattern = "0000-00-00T00:00:00";
  if (!begins_like(text, kPattern)) return std::nullopt;
  // Reads from what is left of the text: once the date and the fraction are removed, places count
  // from the sign of the zone.
  const auto two = [&](std::size_t at) { return number(text.substr(at), 2); };
  const year_month_day date(year(number(text, 4)), month(two(5)), day(two(8)));
  // A leap second counts as the one after it.
  if (!date.ok() || two(11) > 23 || two(14) > 59 || two(17) > 60) return std::nullopt;
  sys_seconds moment = sys_days(date) + hours(two(11)) + minutes(two(14)) + seconds(two(17));
  text.remove_prefix(kPattern.size());

  nanoseconds fraction(0);
  // A point needs a digit behind it. Otherwise it stays in the text, and the check of the zone
  // refuses it.
  if (begins_like(text, ".0")) {
    text.remove_prefix(1);
    const auto digits = text.substr(0, text.find_first_not_of("0123456789"));
    fraction = nanoseconds(number(digits, 9));
    text.remove_prefix(digits.size());
  }

  if (text.size() == 6 && (begins_like(text, "+00:00") || begins_like(text, "-00:00"))) {
    if (two(1) > 23 || two(4) > 59) return std::nullopt;
    const minutes ahead = hours(two(1)) + minutes(two(4));
    // Clocks at +01:00 are ahead of UTC, so their hour is taken off.
    moment -= text[0] == '+' ? ahead : -ahead;
  } else if (text != "Z" && text != "z") {
    return std::nullopt;
  }
  return Parts{moment, fraction};
}

}  // namespace

std::string to_rfc3339(Moment moment, std::string_view zone) {
  const auto fraction = moment - floor<seconds>(moment);
  int digits = 9;
  // 670 ms are 670000000 ns: two groups of three zeros go and three digits stay. A fraction of
  // zero goes down to none.
  for (auto part = fraction.count(); digits > 0 && part % 1000 == 0; part /= 1000) digits -= 3;
  return to_text(moment, digits, zone);
}

std::string rfc3339_now() { return to_rfc3339(std::chrono::system_clock::now(), "+00:00"); }

std::string to_rfc3339_milliseconds(Moment moment) { return to_text(moment, 3, "Z"); }

std::optional<Moment> from_rfc3339(std::string_view text) {
  const auto parts = parts_of(text);
  constexpr auto kFarthest = floor<seconds>(Moment::max().time_since_epoch());
  // Compared in seconds, before anything is counted in nanoseconds. Staying below the last whole
  // second leaves room for the fraction.
  if (!parts || abs(parts->whole.time_since_epoch()) >= kFarthest) return std::nullopt;
  return parts->whole + parts->fraction;
}

std::string to_rfc3339_seconds(sys_seconds moment) {
  return to_text(moment, nanoseconds(0), 0, "Z");
}

std::optional<sys_seconds> seconds_from_rfc3339(std::string_view text) {
  const auto parts = parts_of(text);
  // A fraction must be well formed here too, but it is dropped and not rounded.
  return parts ? std::optional(parts->whole) : std::nullopt;
}

}  // namespace brask
