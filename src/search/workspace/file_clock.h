// The clock that files are stamped by, in nanoseconds since 1970.
#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <ctime>

namespace brask::search {

inline std::uint64_t nanoseconds(const timespec& time) {
  return static_cast<std::uint64_t>(time.tv_sec) * 1'000'000'000 +
         static_cast<std::uint64_t>(time.tv_nsec);
}

// What changes from now on has this stamp or a later one. The clock stands still for some
// milliseconds at a time.
inline std::uint64_t file_clock_now() {
  timespec now{};
  ::clock_gettime(CLOCK_REALTIME_COARSE, &now);
  return nanoseconds(now);
}

// When a file has changed last. Nobody can set that back, as they can the time of its last writing.
inline std::uint64_t changed_at(const struct stat& status) { return nanoseconds(status.st_ctim); }

}  // namespace brask::search
