/*
 * Shares one function out among a group of tasks and the calling thread, then joins the tasks as
 * they end.
 */
#include "base/async/parallel.h"

#include <algorithm>
#include <system_error>
#include <thread>

#include "base/async/task.h"

namespace brask {

std::size_t processor_count() {
  static const std::size_t count = std::max(1u, std::thread::hardware_concurrency());
  return count;
}

void in_parallel(std::size_t threads, const std::function<void()>& work) {
  TaskGroup<> others;
  try {
    // Starts at 1 since the caller works too: 4 threads need 3 tasks.
    for (std::size_t other = 1; other < threads; ++other) others.spawn([&] { work(); });
  } catch (const std::system_error&) {  // there are no more, and fewer do as well
  }
  work();
  while (!others.empty()) wait_for(others.next()).join();
}

}  // namespace brask
