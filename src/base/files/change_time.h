// change_time: when a file was last written, moved or replaced, or got other permissions. Unlike
// the time of its last writing no program sets it.
#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <ctime>
#include <filesystem>

namespace brask {

// Unix milliseconds, by the clock of this machine.
std::uint64_t change_time(const struct stat& status);

// Of the path itself, not of what a link names. 0 where nothing is.
inline std::uint64_t change_time(const std::filesystem::path& path) {
  struct stat status;
  return ::lstat(path.c_str(), &status) == 0 ? change_time(status) : 0;
}

// The clock that gives files their times may be so many milliseconds behind the other one. It moves
// on by ticks, mostly of 4 ms, and is up to two of them behind.
inline constexpr std::uint64_t kClockTick = 10;

// No later than the time of any file that changes from now on.
inline std::uint64_t change_time_from_now() {
  struct timespec now = {};
  ::clock_gettime(CLOCK_REALTIME_COARSE, &now);
  return static_cast<std::uint64_t>(now.tv_sec) * 1000 +
         static_cast<std::uint64_t>(now.tv_nsec) / 1'000'000;
}

// Files on a server's disk have the times of that server. This asks the disk of a folder for its
// time, by a file that is made there, so that change_time() knows by how much the two clocks
// differ. To be called now and then, before anybody compares. Never throws.
//
// Gives whether the times there are exact: some disks know only whole seconds, or every other one.
bool has_exact_times(const std::filesystem::path& folder);

}  // namespace brask
