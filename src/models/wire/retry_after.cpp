/*
 * Finds how many seconds to wait before asking again, trying several places in turn and stopping
 * at the first that gives a usable amount. A value that is malformed, negative or infinite counts
 * as missing, so the search goes on to the next place.
 */
#include "models/wire/retry_after.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/json/elements.h"
#include "base/net/http_date.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "models/wire/attempt_error.h"

namespace brask {

namespace {

std::optional<double> amount_of_time(std::optional<double> number) {
  return number && std::isfinite(*number) && *number >= 0 ? number : std::nullopt;
}

std::optional<double> parse_amount(std::string_view text) {
  double number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  // The whole text has to be a number: "5 min" gives nothing instead of 5, and so does an empty
  // text, which stands for a missing header.
  if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return amount_of_time(number);
}

// Google says it among the details of an error: "34.07s".
std::optional<double> delay_in_details(const Json& error) {
  for (const Json& detail : elements(error["details"])) {
    const std::string_view delay = detail["retryDelay"].text().value_or("");
    // Details without a delay read as "" and are passed over. The first one that ends in "s"
    // decides, even if what stands before the "s" is no number.
    if (delay.ends_with('s')) return parse_amount(delay.substr(0, delay.size() - 1));
  }
  return std::nullopt;
}

}  // namespace

std::optional<double> retry_after(const HttpHead& head, const Json& reply) {
  const std::string_view wish = trim(head.header("retry-after").value_or(""));
  if (const auto seconds = parse_amount(wish)) return seconds;
  if (const auto date = parse_http_date(std::string(wish))) {
    // A date that has already passed means 0, never a negative wait.
    return static_cast<double>(std::max<std::int64_t>(0, *date - unix_seconds()));
  }
  const Json& error = described_error(reply);
  auto milliseconds = parse_amount(trim(head.header("retry-after-ms").value_or("")));
  if (!milliseconds) milliseconds = amount_of_time(error["retry_after_ms"].number());
  if (!milliseconds) return delay_in_details(error);
  return *milliseconds / 1000;
}

}  // namespace brask
