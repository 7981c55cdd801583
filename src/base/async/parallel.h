// Work that uses several processors at once.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <functional>

namespace brask {

// How many processors this process may use.
std::size_t processor_count();

// Calls `work` on `threads` threads at once, this one included, and returns when all calls
// have. On fewer, when the system has no more. Throws what one of them threw. A call that isn't to
// go on after a cancel has to ask.
void in_parallel(std::size_t threads, const std::function<void()>& work);

// Does the same for each item, for so many at once. What fails for one ends it for the rest.
void each_in_parallel(std::size_t threads, auto& items, const auto& action) {
  std::atomic<std::size_t> next = 0;
  in_parallel(std::min(threads, items.size()), [&] {
    try {
      for (std::size_t at; (at = next++) < items.size();) action(items[at]);
    } catch (...) {
      next = items.size();
      throw;
    }
  });
}

}  // namespace brask
