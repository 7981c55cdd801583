// Watched: the latest value of something, and waiting for it to change.
#pragma once

#include <cstdint>
#include <optional>
#include <utility>

#include "base/async/guarded.h"
#include "base/async/wait.h"

namespace brask {

// For any number of tasks. Readers see the latest value only: what was set in
// between two looks is lost. Whoever has a const Watched can look and wait, not set.
template <class T>
class Watched {
 public:
  Watched() = default;
  explicit Watched(T value) : state_(State{std::move(value)}) {}

  T get() const { return state_.lock()->value; }

  void set(T value) {
    // The old value goes when nothing is locked.
    update([&](T& now) { std::swap(now, value); });
  }

  // `change` gets the value to alter, and must be quick: readers wait for it.
  template <class Change>
  void update(Change change) {
    {
      auto state = state_.lock();
      change(state->value);
      ++state->revision;
    }
    changed_.notify();
  }

  // The source of the moment when `wanted(value)` holds; at once if it already does.
  // It gives the value. `wanted` is called while the value is locked: no wait in it.
  template <class Wanted>
  struct Until {
    const Watched& watched;
    Wanted wanted;
    std::optional<T> try_take() const {
      const auto state = watched.state_.lock();
      if (!wanted(state->value)) return std::nullopt;
      return state->value;
    }
    Wake wake() const { return {.signal = &watched.changed_}; }
  };
  template <class Wanted>
  requires std::is_invocable_r_v<bool, Wanted, const T&> Until<Wanted> until(Wanted wanted)
  const { return {*this, std::move(wanted)}; }
  auto until(T value) const {
    return until([value = std::move(value)](const T& now) { return now == value; });
  }

  // The source of every new value from now on.
  struct Changes {
    const Watched& watched;
    std::uint64_t seen;
    std::optional<T> try_take() {
      const auto state = watched.state_.lock();
      if (state->revision == seen) return std::nullopt;
      seen = state->revision;
      return state->value;
    }
    Wake wake() const { return {.signal = &watched.changed_}; }
  };
  Changes changes() const { return {*this, state_.lock()->revision}; }

 private:
  struct State {
    T value{};
    std::uint64_t revision = 0;
  };
  Guarded<State> state_;
  Signal changed_;
};

}  // namespace brask
