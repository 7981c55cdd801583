/*
 * Reads the system clock and gives it as a count since 1970 or as a text in a format of strftime.
 */
#include "base/time/wall_clock.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <ctime>

namespace brask {

namespace {

template <class Unit>
std::int64_t since_1970() {
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  // Never negative, so the cast to unsigned in now_ms can't wrap.
  return std::max<std::int64_t>(std::chrono::floor<Unit>(now).count(), 0);
}

std::string now_by(std::tm* (*clock)(const std::time_t*, std::tm*), const char* format) {
  const std::time_t now = std::chrono::system_clock::to_time_t(std::chrono::system_clock::now());
  std::tm fields;
  // Both clocks fill the fields they are given, so threads share no buffer.
  clock(&now, &fields);
  std::array<char, 128> text;
  // strftime returns 0 when the text and its closing null don't fit into the array; the result is
  // then empty.
  return {text.data(), std::strftime(text.data(), text.size(), format, &fields)};
}

}  // namespace

std::int64_t unix_seconds() { return since_1970<std::chrono::seconds>(); }
std::int64_t unix_milliseconds() { return since_1970<std::chrono::milliseconds>(); }
std::int64_t unix_nanoseconds() { return since_1970<std::chrono::nanoseconds>(); }

std::string utc_now(const char* format) { return now_by(::gmtime_r, format); }
std::string local_now(const char* format) { return now_by(::localtime_r, format); }

}  // namespace brask
