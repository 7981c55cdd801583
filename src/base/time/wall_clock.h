// The time of day, as files and other programs note it.
#pragma once

#include <cstdint>
#include <string>

namespace brask {

// Since the beginning of 1970; 0 when the clock stands before it.
std::int64_t unix_seconds();
std::int64_t unix_milliseconds();
// As records count them.
inline std::uint64_t now_ms() { return static_cast<std::uint64_t>(unix_milliseconds()); }
std::int64_t unix_nanoseconds();

// Now, in UTC: utc_now("%Y%m%d_%H%M%S") gives "20250131_235959".
std::string utc_now(const char* format);
// The same as the clocks on the user's walls show it.
std::string local_now(const char* format);

}  // namespace brask
