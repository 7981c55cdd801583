// Work that uses several processors at once.
#pragma once

#include <cstddef>
#include <functional>

namespace brask {

// How many processors this process may use.
std::size_t processor_count();

// Calls `work` on `threads` threads at once, this one included, and returns when all calls
// have. On fewer, when the system has no more. Throws what one of them threw. A call that isn't to
// go on after a cancel has to ask.
void in_parallel(std::size_t threads, const std::function<void()>& work);

}  // namespace brask
