/*
 * Runs a table of headers and replies through retry_after and compares the seconds. The rows fix
 * the order in which the places are asked, and what is passed over as senseless.
 */
#include "models/wire/retry_after.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(RetryAfter, TakesTheFirstWishThatMakesSense) {
  const Json reply = parse_json(R"({"error":{"retry_after_ms":9000}})");
  // "inf" is a number but not finite, so that row falls through to the 9000 ms of the reply and
  // expects 9. The date has long passed and expects 0.
  const std::vector<std::tuple<HttpHeaders, Json, std::optional<double>>> cases = {
      {{{"Retry-After", " 2.5 "}}, reply, 2.5},
      {{{"retry-after", "-1"}, {"retry-after-ms", "1500"}}, reply, 1.5},
      {{{"retry-after", "Wed, 21 Oct 2015 07:28:00 GMT"}}, reply, 0},
      {{{"retry-after", "inf"}}, reply, 9},
      {{}, parse_json(R"({"retry_after_ms":500})"), 0.5},
      {{}, parse_json(R"({"error":"x","retry_after_ms":500})"), std::nullopt},
      {{}, parse_json(R"({"retry_after_ms":-1})"), std::nullopt},
      {{}, parse_json(R"([{"error":{"details":[{"reason":"x"},{"retryDelay":"34.5s"}]}}])"), 34.5},
      {{}, parse_json(R"({"error":{"details":[{"retryDelay":"soon"}]}})"), std::nullopt},
      {{}, nullptr, std::nullopt},
  };
  for (const auto& [headers, said, seconds] : cases) {
    EXPECT_EQ(retry_after({429, headers}, said), seconds) << write_json(said);
  }
}

}  // namespace
}  // namespace brask
