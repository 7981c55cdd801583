#include "base/async/wait.h"

#include <linux/futex.h>
#include <sys/eventfd.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <mutex>
#include <vector>

namespace brask {

namespace {

// Some of the signals that threads sleep on, and who does.
struct Row {
  std::mutex mutex;
  std::vector<std::pair<const Signal*, Sleep*>> sleeps;
  std::atomic<int> size = 0;  // to be asked without the lock
};

Row& row_of(const Signal* signal) {
  // Never destroyed: threads use it while the process ends.
  static auto& rows = *new std::array<Row, 256>;
  return rows[reinterpret_cast<std::uintptr_t>(signal) * 0x9E37'79B9'7F4A'7C15 >> 56];
}

timespec to_timespec(Duration duration) {
  return {.tv_sec = duration / std::chrono::seconds(1),
          .tv_nsec = (duration % std::chrono::seconds(1)).count()};
}

// Sleeps while the number is `value`; may also wake for nothing.
void futex_wait(std::atomic<int>& number, int value, Deadline deadline) {
  const timespec end = to_timespec(deadline.time_since_epoch());
  ::syscall(SYS_futex, &number, FUTEX_WAIT_BITSET_PRIVATE, value,
            deadline == kNever ? nullptr : &end, nullptr, FUTEX_BITSET_MATCH_ANY);
}

// The system only looks for sleepers at the address: nothing need live there any more.
void futex_wake(std::atomic<int>* number) {
  ::syscall(SYS_futex, number, FUTEX_WAKE_PRIVATE, 1, nullptr, nullptr, 0);
}

// This thread's way out of poll(), kept for the next time.
struct Bell {
  int descriptor = -1;
  ~Bell() {
    if (descriptor >= 0) ::close(std::exchange(descriptor, -1));
  }
};
thread_local Bell bell;

}  // namespace

void Signal::notify() const {
  Row& row = row_of(this);
  if (row.size == 0) return;
  std::atomic<int>* last = nullptr;
  {
    const std::lock_guard lock(row.mutex);
    for (const auto& [signal, sleep] : row.sleeps) {
      if (signal != this) continue;
      const int before = sleep->state_.exchange(Sleep::woken);
      if (before == Sleep::polling) ::eventfd_write(sleep->bell_, 1);
      if (before != Sleep::asleep) continue;
      if (last) futex_wake(last);
      last = &sleep->state_;
    }
  }
  // The lock is the next thing a woken thread wants, so one that is alone finds it
  // free. A crowd may queue for it: it would only be asleep again before the next
  // notify(), which then had to wake it all once more.
  if (last) futex_wake(last);
}

// Half of it must not stay listed when memory runs out, hence noexcept.
Sleep::Sleep(std::span<const Wake> wakes) noexcept {
  watch(CancelToken::current().wake().signal);
  for (const Wake& wake : wakes) watch(wake.signal);
}

Sleep::~Sleep() {
  for (const Signal* signal : std::span(signals_).first(watching_)) {
    Row& row = row_of(signal);
    const std::lock_guard lock(row.mutex);
    const auto mine = std::ranges::find(row.sleeps, std::pair(signal, this));
    *mine = row.sleeps.back();
    row.sleeps.pop_back();
    --row.size;
  }
}

void Sleep::watch(const Signal* signal) {
  if (!signal) return;
  Row& row = row_of(signal);
  const std::lock_guard lock(row.mutex);
  row.sleeps.emplace_back(signal, this);
  ++row.size;
  signals_[watching_++] = signal;
}

void Sleep::until_any(std::span<const Wake> wakes) {
  Deadline deadline = CancelToken::current().wake().at;
  std::array<pollfd, kMostSources + 1> descriptors;
  std::size_t count = 0;
  for (const Wake& wake : wakes) {
    deadline = std::min(deadline, wake.at);
    if (wake.descriptor >= 0) descriptors[count++] = {wake.descriptor, wake.events, 0};
  }
  if (count == 0) {
    sleep(deadline);
  } else {
    poll(deadline, std::span(descriptors).first(count + 1));
  }
}

void Sleep::sleep(Deadline deadline) {
  int before = awake;
  if (state_.compare_exchange_strong(before, asleep)) {
    do {
      futex_wait(state_, asleep, deadline);
    } while (state_ == asleep && Clock::now() < deadline);
  }
  state_ = awake;
}

void Sleep::poll(Deadline deadline, std::span<pollfd> descriptors) {
  if (bell.descriptor < 0) bell.descriptor = ::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
  bell_ = bell.descriptor;
  // With no descriptor to spare nobody can ring: look again soon.
  if (bell_ < 0) deadline = std::min(deadline, after(std::chrono::milliseconds(10)));
  descriptors.back() = {.fd = bell_, .events = POLLIN, .revents = 0};

  int before = awake;
  if (state_.compare_exchange_strong(before, polling)) {
    const timespec left = to_timespec(std::max<Duration>(deadline - Clock::now(), Duration(0)));
    ::ppoll(descriptors.data(), descriptors.size(), deadline == kNever ? nullptr : &left, nullptr);
    if (descriptors.back().revents != 0) {
      eventfd_t rung;
      ::eventfd_read(bell_, &rung);
    }
  }
  state_ = awake;
}

void sleep_until(Deadline deadline) { wait_for(at(deadline)); }

std::optional<std::monostate> ready::try_take() const {
  pollfd asked{descriptor, events, 0};
  if (::poll(&asked, 1, 0) > 0) return std::monostate();
  return std::nullopt;
}

}  // namespace brask
