#include "daemon/spare_memory.h"

#include <malloc.h>
#include <unistd.h>

#include <algorithm>
#include <cstddef>
#include <fstream>
#include <system_error>

namespace brask {

namespace {

std::size_t resident_bytes() {
  std::ifstream status("/proc/self/statm");
  std::size_t all = 0, resident = 0;
  status >> all >> resident;
  return resident * static_cast<std::size_t>(::sysconf(_SC_PAGESIZE));
}

}  // namespace

void give_back_memory(const LineOutput& output) {
  constexpr auto kMoment = std::chrono::seconds(5);
  // Giving back takes up to a quarter of a second where much is in use, and a moment elsewhere.
  constexpr std::size_t kLeastWorth = 16 << 20, kMostWorth = 64 << 20;
  std::size_t least = resident_bytes();  // since it was last given back
  try {
    for (;;) {
      const std::uint64_t told = output.given();
      sleep_for(kMoment);
      const std::size_t now = resident_bytes();
      least = std::min(least, now);
      if (now > least + std::clamp(least / 4, kLeastWorth, kMostWorth)) {
        ::malloc_trim(0);
        least = resident_bytes();
      }
      wait_for(output.has_more_than(told));
    }
  } catch (const std::system_error&) {  // nobody listens any more
  }
}

}  // namespace brask
