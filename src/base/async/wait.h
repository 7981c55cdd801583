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
// something else won. Every wait throws Cancelled, and takes nothing, when its task
// is cancelled, also when a source is ready. What a source throws, it throws. A source
// has to outlive the waits for it.
#pragma once

#include <poll.h>

#include <array>
#include <atomic>
#include <cassert>
#include <optional>
#include <span>
#include <utility>
#include <variant>

#include "base/async/cancel.h"
#include "base/async/deadline.h"
#include "base/async/guarded.h"

namespace brask {

// Wakes the threads that sleep on it. A source changes its state first, under a
// lock or in an atomic, and notifies then, best when it has unlocked again.
//
// Whoever saw the change may destroy the source at once: notify() uses nothing of
// the signal but its address.
class Signal {
 public:
  Signal() = default;
  Signal(const Signal&) = delete;
  Signal& operator=(const Signal&) = delete;

  void notify() const;
};

// What a wait sleeps on. The signal stays the same for the whole wait; the rest
// is asked for again before every sleep.
struct Wake {
  const Signal* signal = nullptr;
  Deadline at = kNever;
  int descriptor = -1;
  short events = 0;  // as for poll()
};

// The sleeping of one wait. It hears of every signal from its beginning on, so a
// look at the sources after that misses nothing.
class Sleep {
 public:
  static constexpr std::size_t kMostSources = 8;

  explicit Sleep(std::span<const Wake> wakes) noexcept;
  ~Sleep();
  Sleep(const Sleep&) = delete;
  Sleep& operator=(const Sleep&) = delete;

  // Returns when one of them may have something, or the task is cancelled.
  void until_any(std::span<const Wake> wakes);

 private:
  friend class Signal;
  enum State : int { awake, asleep, polling, woken };

  void watch(const Signal* signal);
  void sleep(Deadline deadline);
  void poll(Deadline deadline, std::span<pollfd> descriptors);

  std::atomic<int> state_ = awake;
  std::atomic<int> bell_ = -1;  // ends a poll()
  std::array<const Signal*, kMostSources + 1> signals_;
  std::size_t watching_ = 0;
};

template <class Source>
using Taken = std::remove_cvref_t<decltype(*std::declval<Source&>().try_take())>;

template <class... Sources>
std::variant<Taken<Sources>...> wait_any(Sources&&... sources) {
  static_assert(sizeof...(Sources) <= Sleep::kMostSources);
  assert(guards_held == 0 && "a wait while data is locked");
  std::optional<std::variant<Taken<Sources>...>> won;
  const auto take = [&]<std::size_t Index>(auto& source) {
    if (auto taken = source.try_take()) won.emplace(std::in_place_index<Index>, *std::move(taken));
    return won.has_value();
  };
  const auto look = [&]<std::size_t... I>(std::index_sequence<I...>) {
    throw_if_cancelled();
    return (take.template operator()<I>(sources) || ...);
  };
  constexpr std::index_sequence_for<Sources...> kAll;
  if (look(kAll)) return *std::move(won);
  for (Sleep sleep(std::array{Wake(sources.wake())...}); !look(kAll);) {
    sleep.until_any(std::array{Wake(sources.wake())...});
  }
  return *std::move(won);
}

// Waits for one source. By itself, since nearly every file has some: a wait_any for it compiles
// four times as long.
template <class Source>
Taken<Source> wait_for(Source&& source) {
  assert(guards_held == 0 && "a wait while data is locked");
  throw_if_cancelled();
  if (auto taken = source.try_take()) return *std::move(taken);
  for (Sleep sleep({{source.wake()}});; sleep.until_any({{source.wake()}})) {
    throw_if_cancelled();
    if (auto taken = source.try_take()) return *std::move(taken);
  }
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
void sleep_for(auto duration) { sleep_until(after(duration)); }

// Ready while a descriptor can be read or written without blocking, or has
// ended or failed. Works for pipes, sockets, terminals and plain files, and
// needs no O_NONBLOCK, which would leak to the other end's owner. A negative
// number, as of an empty Descriptor, is never ready.
struct ready {
  int descriptor;
  short events;

  static ready to_read(int descriptor) { return {descriptor, POLLIN}; }
  static ready to_write(int descriptor) { return {descriptor, POLLOUT}; }
  std::optional<std::monostate> try_take() const;
  Wake wake() const { return {.descriptor = descriptor, .events = events}; }
};

}  // namespace brask
