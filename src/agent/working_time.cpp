/*
 * Runs work beside a clock that cancels it through a child token once its time is used up. The
 * clock counts only while no WaitingForUser block is open, which it learns from a counter that the
 * thread-local pointer leads to.
 */
#include "agent/working_time.h"

#include <utility>

#include "base/async/task.h"
#include "base/async/watched.h"

namespace brask {

namespace {

// How many waits for the user go on in the work of this thread; null without a limit.
thread_local Watched<int>* waits = nullptr;

void add_to_waits(int change) {
  if (waits) waits->update([&](int& now) { now += change; });
}

}  // namespace

WaitingForUser::WaitingForUser() { add_to_waits(1); }
WaitingForUser::~WaitingForUser() { add_to_waits(-1); }

bool within_working_time(Duration limit, const std::function<void()>& work) {
  const CancelToken outer = CancelToken::current();
  const CancelToken inner = outer.child();
  Watched<int> own_waits;
  const auto is_working = [](int count) { return count == 0; };
  const auto is_waiting = [](int count) { return count > 0; };
  const Task<> clock = spawn([&] {
    for (Duration left = limit; left > Duration::zero();) {
      wait_for(own_waits.until(is_working));
      const Deadline start = Clock::now();
      // Ends at the first wait for the user or when the time is up; either way only the time that
      // passed is taken off.
      wait_any(own_waits.until(is_waiting), at(after(left)));
      left -= Clock::now() - start;
    }
    inner.cancel();
  });
  const struct Restore {
    Watched<int>* before;
    ~Restore() { waits = before; }
  } restore{std::exchange(waits, &own_waits)};
  try {
    const UseToken use(inner);
    work();
    return true;
  } catch (const Cancelled&) {
    // A cancellation from outside must go on to its own catcher; false is for this clock alone.
    if (outer.cancelled() || !inner.cancelled()) throw;
    return false;
  }
}

}  // namespace brask
