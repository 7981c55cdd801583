/*
 * Tables of texts and moments are run through the writers and readers. The first test goes from a
 * moment to its text and back, the second brings other zones to UTC, and the third lists what must
 * be refused. The last uses whole seconds alone, since the years 0 and 9999 lie beyond what a
 * Moment holds.
 */
#include <gtest/gtest.h>

#include "base/time/rfc3339.h"

namespace brask {
namespace {

using namespace std::chrono;

TEST(Rfc3339, WritesTheDigitsThatAMomentNeeds) {
  const Moment second = sys_days(2025y / 1 / 2) + 3h + 4min + 5s;
  const struct {
    Moment moment;
    const char* text;
    const char* milliseconds;
  } cases[] = {
      {second, "2025-01-02T03:04:05Z", "2025-01-02T03:04:05.000Z"},
      {second + 670ms, "2025-01-02T03:04:05.670Z", "2025-01-02T03:04:05.670Z"},
      {second + 1us, "2025-01-02T03:04:05.000001Z", "2025-01-02T03:04:05.000Z"},
      {second + 999'999'999ns, "2025-01-02T03:04:05.999999999Z", "2025-01-02T03:04:05.999Z"},
      {Moment(-1ms), "1969-12-31T23:59:59.999Z", "1969-12-31T23:59:59.999Z"},
  };
  for (const auto& it : cases) {
    EXPECT_EQ(to_rfc3339(it.moment), it.text);
    EXPECT_EQ(to_rfc3339_milliseconds(it.moment), it.milliseconds);
    // Only the full text is read back: the one with milliseconds has lost the 1 us of the third
    // case.
    EXPECT_EQ(from_rfc3339(it.text), it.moment) << it.text;
  }
  EXPECT_EQ(to_rfc3339(second, "+00:00"), "2025-01-02T03:04:05+00:00");
}

TEST(Rfc3339, ReadsEveryZone) {
  // At 01:45 behind UTC, 23:30 on February 29 is 01:15 on March 1. Digits past the ninth are cut.
  // The last case lies a few months before the end of what a Moment holds.
  const std::pair<const char*, const char*> cases[] = {
      {"2024-02-29T23:30:00.5-01:45", "2024-03-01T01:15:00.500Z"},
      {"2024-03-01 00:15:00+01:00", "2024-02-29T23:15:00Z"},
      {"2016-12-31t23:59:60z", "2017-01-01T00:00:00Z"},
      {"2024-01-01T00:00:00.1234567891234Z", "2024-01-01T00:00:00.123456789Z"},
      {"2262-01-01T00:00:00Z", "2262-01-01T00:00:00Z"},
  };
  for (const auto& [text, same] : cases) {
    const auto moment = from_rfc3339(text);
    ASSERT_TRUE(moment) << text;
    EXPECT_EQ(to_rfc3339(*moment), same);
  }
}

TEST(Rfc3339, TakesNothingElse) {
  // Parts are missing, out of range or followed by something more. The last two texts are well
  // formed, but out of reach for nanoseconds.
  for (const char* text :
       {"", "2024-01-01", "2024-01-01T00:00:00", "2024-01-01T00:00Z", "2023-02-29T00:00:00Z",
        "2024-13-01T00:00:00Z", "2024-01-01T24:00:00Z", "2024-01-01T00:60:00Z",
        "2024-01-01T00:00:61Z", "2024-01-01T00:00:00.Z", "2024-01-01T00:00:00,5Z",
        "2024-01-01T00:00:00+0100", "2024-01-01T00:00:00+24:00", "2024-01-01T00:00:00+01:00 ",
        "+024-01-01T00:00:00Z", " 2024-01-01T00:00:00Z", "2024-01-01T00:00:00ZZ",
        "9999-12-31T23:59:59Z", "0001-01-01T00:00:00Z"}) {
    EXPECT_EQ(from_rfc3339(text), std::nullopt) << text;
  }
}

TEST(Rfc3339, SecondsReachOverAllYears) {
  // The middle text is one second before 1970, where the count is negative.
  for (const char* text :
       {"0000-01-01T00:00:00Z", "1969-12-31T23:59:59Z", "9999-12-31T23:59:59Z"}) {
    const auto moment = seconds_from_rfc3339(text);
    ASSERT_TRUE(moment) << text;
    EXPECT_EQ(to_rfc3339_seconds(*moment), text);
  }
}

}  // namespace
}  // namespace brask
