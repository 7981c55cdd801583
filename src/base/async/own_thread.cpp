/*
 * Joins a fresh thread at once and carries its exception over, which would end the program if it
 * left the thread.
 */
#include "base/async/own_thread.h"

#include <exception>
#include <thread>

namespace brask {

void on_own_thread(const std::function<void()>& work) {
  std::exception_ptr error;
  std::thread([&] {
    try {
      work();
    } catch (...) {
      error = std::current_exception();
    }
  }).join();
  if (error) std::rethrow_exception(error);
}

}  // namespace brask
