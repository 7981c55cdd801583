// on_own_thread: work that changes its thread for good, as far as the system is concerned.
#pragma once

#include <functional>

namespace brask {

// Runs it on a new thread that ends with it, and gives what it throws. Not for anything that takes
// long: a cancel doesn't reach it.
void on_own_thread(const std::function<void()>& work);

}  // namespace brask
