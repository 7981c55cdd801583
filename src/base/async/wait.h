// wait_any: waiting for the first of several things.
//
//   auto won = wait_any(shutdown.until(true), jobs, at(deadline));
//   switch (won.index()) { ... std::get<1>(won) ... }
//
// What can be waited for is a source. It has two members:
//
//   std::optional<X> try_take();  // what it has to give now, without waiting
//   Wake wake();                  // what to sleep on while it has nothing
//
// On every wake the sources are looked at in the order written, and only the
// winner is taken from: no half-read line and no event is lost to a wait that
// something else won. Every wait ends with Cancelled when its task is cancelled.
#pragma once

#include <poll.h>

#include <array>
#include <atomic>
#include <mutex>
#include <optional>
#include <span>
#include <utility>
#include <variant>

#include "base/async/cancel.h"
#include "base/async/deadline.h"

namespace brask {

class Sleeper;
class Signal;

// One thread's place in the list of a signal.
struct Watch {
  Sleeper* sleeper = nullptr;
  Signal* signal = nullptr;
  Watch* previous = nullptr;
  Watch* next = nullptr;
};

// Wakes the threads that sleep on it. A source changes its state first and
// notifies then; it does not notify while it holds a lock that try_take() needs.
class Signal {
 public:
  Signal() = default;
  Signal(const Signal&) = delete;
  Signal& operator=(const Signal&) = delete;

  void notify();

 private:
  friend class Sleep;
  void add(Watch& watch);
  void remove(Watch& watch);

  std::atomic<int> watching_ = 0;
  std::mutex mutex_;
  Watch* first_ = nullptr;
};

// What a wait sleeps on. The signal stays the same for the whole wait; the rest
// is asked for again before every sleep.
struct Wake {
  Signal* signal = nullptr;
  Deadline at = kNever;
  int descriptor = -1;
  short events = 0;  // as for poll()
};

// The sleeping of one wait. The first until_any() only starts to watch the
// signals, so that the caller looks at its sources once more before it sleeps.
class Sleep {
 public:
  Sleep();
  ~Sleep();
  Sleep(const Sleep&) = delete;
  Sleep& operator=(const Sleep&) = delete;

  static constexpr std::size_t kMostSources = 8;
  void until_any(std::span<const Wake> wakes);

 private:
  void watch(Signal* signal);

  const CancelToken token_;
  Sleeper& sleeper_;
  std::array<Watch, kMostSources + 1> watches_;
  std::size_t watching_ = 0;
};

template <class Source>
using Taken = std::remove_cvref_t<decltype(*std::declval<Source&>().try_take())>;

template <class... Sources>
std::variant<Taken<Sources>...> wait_any(Sources&&... sources) {
  static_assert(sizeof...(Sources) <= Sleep::kMostSources);
  std::optional<std::variant<Taken<Sources>...>> won;
  const auto look = [&]<std::size_t... I>(std::index_sequence<I...>) {
    const auto take = [&]<std::size_t Index>(auto& source) {
      if (auto taken = source.try_take())
        won.emplace(std::in_place_index<Index>, *std::move(taken));
      return won.has_value();
    };
    (void)(take.template operator()<I>(sources) || ...);
  };
  for (Sleep sleep;;) {
    throw_if_cancelled();
    look(std::index_sequence_for<Sources...>());
    if (won) return *std::move(won);
    sleep.until_any(std::array{Wake(sources.wake())...});
  }
}

// Waits for one source.
template <class Source>
Taken<Source> wait_for(Source&& source) {
  return std::get<0>(wait_any(source));
}

// The source of a moment: ready from then on.
struct at {
  Deadline deadline;

  explicit at(Deadline when) : deadline(when) {}
  std::optional<std::monostate> try_take() const {
    if (deadline == kNever || Clock::now() < deadline) return std::nullopt;
    return std::monostate();
  }
  Wake wake() const { return {.at = deadline}; }
};

void sleep_until(Deadline deadline);
void sleep_for(Duration duration);

// Ready while a descriptor can be read or written without blocking, or has
// ended or failed. Works for pipes, sockets, terminals and plain files, and
// needs no O_NONBLOCK, which would leak to the other end's owner.
struct ready {
  int descriptor;
  short events;

  static ready to_read(int descriptor) { return {descriptor, POLLIN}; }
  static ready to_write(int descriptor) { return {descriptor, POLLOUT}; }
  std::optional<std::monostate> try_take() const;
  Wake wake() const { return {.descriptor = descriptor, .events = events}; }
};

}  // namespace brask
