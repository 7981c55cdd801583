/*
 * Checks which moment belongs to a time on the wall, above all where clocks are changed, and which
 * names are no zones.
 */
#include "base/time/zones/time_zone.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

Moment moment(const char* text) { return from_rfc3339(text).value(); }
// The "Z" is there only for the reader of texts: the same count of seconds is then taken as local
// time.
LocalTime local(const char* text) {
  return LocalTime(std::chrono::floor<std::chrono::seconds>(moment(text)).time_since_epoch());
}

TEST(TimeZone, FindsTheMomentThatClocksShow) {
  // In Berlin the second 02:00 comes at 01:00 UTC, so `latest` at 00:59 still gives the first and
  // at 01:00 the second. Cairo skips from 00:00 to 01:00, so the change itself is expected.
  const struct {
    const char* zone;
    const char* shown;
    const char* latest;
    const char* expected;
  } cases[] = {
      {"UTC", "2025-07-01T00:00:00Z", "2025-07-01T00:00:00Z", "2025-07-01T00:00:00Z"},
      {"Europe/Berlin", "2025-07-01T00:00:00Z", "2025-07-01T00:00:00Z", "2025-06-30T22:00:00Z"},
      // There twice.
      {"Europe/Berlin", "2025-10-26T02:00:00Z", "2025-10-26T00:59:00Z", "2025-10-26T00:00:00Z"},
      {"Europe/Berlin", "2025-10-26T02:00:00Z", "2025-10-26T01:00:00Z", "2025-10-26T01:00:00Z"},
      // Passed over: at midnight, a day without its beginning.
      {"Africa/Cairo", "2025-04-25T00:00:00Z", "2025-04-25T00:00:00Z", "2025-04-24T22:00:00Z"}};
  for (const auto& it : cases) {
    const auto zone = TimeZone::find(it.zone);
    ASSERT_TRUE(zone) << it.zone;
    EXPECT_EQ(to_rfc3339(zone->moment_of(local(it.shown), moment(it.latest))), it.expected)
        << it.zone << " " << it.shown;
  }
  // Names have to match exactly, in their capital letters too.
  for (const char* name : {"europe/berlin", "", "../Europe/Berlin", "Nowhere"}) {
    EXPECT_FALSE(TimeZone::find(name)) << name;
  }
}

}  // namespace
}  // namespace brask
