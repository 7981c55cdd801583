#include "base/async/wait.h"

#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <cassert>
#include <cerrno>
#include <condition_variable>
#include <cstdint>
#include <system_error>
#include <vector>

#include "base/async/cancel_state.h"
#include "base/async/guarded.h"

namespace brask {

// How one thread sleeps and is woken: on a condition variable, or inside poll()
// when descriptors are among what it waits for.
class Sleeper {
 public:
  ~Sleeper() {
    if (bell_ >= 0) ::close(bell_);
  }

  static Sleeper& here() {
    static thread_local Sleeper sleeper;
    return sleeper;
  }

  void wake() {
    const std::lock_guard lock(mutex_);
    woken_ = true;
    if (polling_) {
      const std::uint64_t one = 1;
      [[maybe_unused]] const auto written = ::write(bell_, &one, sizeof one);
    } else {
      condition_.notify_one();
    }
  }

  // A wake for an earlier wait must not end the next one early for ever, but one
  // spurious look at the sources does no harm.
  void sleep(Deadline deadline) {
    std::unique_lock lock(mutex_);
    if (deadline == kNever) {
      condition_.wait(lock, [this] { return woken_; });
    } else {
      condition_.wait_until(lock, deadline, [this] { return woken_; });
    }
    woken_ = false;
  }

  void poll(Deadline deadline, std::vector<pollfd>& descriptors) {
    {
      const std::lock_guard lock(mutex_);
      if (std::exchange(woken_, false)) return;
      if (bell_ < 0) bell_ = ::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
      if (bell_ < 0) throw std::system_error(errno, std::generic_category(), "eventfd");
      polling_ = true;
    }
    descriptors.push_back({.fd = bell_, .events = POLLIN, .revents = 0});
    timespec left{};
    if (deadline != kNever) {
      const auto wait = std::max(Duration(0), Duration(deadline - Clock::now()));
      left.tv_sec = std::chrono::duration_cast<std::chrono::seconds>(wait).count();
      left.tv_nsec = (wait % std::chrono::seconds(1)).count();
    }
    ::ppoll(descriptors.data(), descriptors.size(), deadline == kNever ? nullptr : &left, nullptr);
    const std::lock_guard lock(mutex_);
    polling_ = false;
    if (std::exchange(woken_, false)) {
      std::uint64_t rung;
      [[maybe_unused]] const auto count = ::read(bell_, &rung, sizeof rung);
    }
  }

 private:
  std::mutex mutex_;
  std::condition_variable condition_;
  bool woken_ = false;
  bool polling_ = false;
  int bell_ = -1;
};

void Signal::notify() {
  if (watching_.load() == 0) return;
  const std::lock_guard lock(mutex_);
  for (Watch* watch = first_; watch; watch = watch->next) watch->sleeper->wake();
}

void Signal::add(Watch& watch) {
  const std::lock_guard lock(mutex_);
  watch.next = first_;
  if (first_) first_->previous = &watch;
  first_ = &watch;
  ++watching_;
}

void Signal::remove(Watch& watch) {
  const std::lock_guard lock(mutex_);
  (watch.previous ? watch.previous->next : first_) = watch.next;
  if (watch.next) watch.next->previous = watch.previous;
  --watching_;
}

Sleep::Sleep() : token_(CancelToken::current()), sleeper_(Sleeper::here()) {
  assert(guards_held == 0 && "a wait while data is locked");
}

Sleep::~Sleep() {
  for (std::size_t i = 0; i < watching_; ++i) {
    if (watches_[i].signal) watches_[i].signal->remove(watches_[i]);
  }
}

void Sleep::watch(Signal* signal) {
  Watch& watch = watches_[watching_++];
  watch.sleeper = &sleeper_;
  watch.signal = signal;
  if (signal) signal->add(watch);
}

void Sleep::until_any(std::span<const Wake> wakes) {
  if (watching_ == 0) {
    watch(token_.state_ ? &token_.state_->signal : nullptr);
    for (const Wake& wake : wakes) watch(wake.signal);
    return;
  }
  Deadline deadline = token_.state_ ? token_.state_->deadline : kNever;
  std::vector<pollfd> descriptors;
  for (const Wake& wake : wakes) {
    deadline = std::min(deadline, wake.at);
    if (wake.descriptor >= 0) descriptors.push_back({wake.descriptor, wake.events, 0});
  }
  if (descriptors.empty()) {
    sleeper_.sleep(deadline);
  } else {
    sleeper_.poll(deadline, descriptors);
  }
}

void sleep_until(Deadline deadline) { wait_for(at(deadline)); }

void sleep_for(Duration duration) { sleep_until(after(duration)); }

std::optional<std::monostate> ready::try_take() const {
  pollfd asked{descriptor, events, 0};
  if (::poll(&asked, 1, 0) > 0) return std::monostate();
  return std::nullopt;
}

}  // namespace brask
