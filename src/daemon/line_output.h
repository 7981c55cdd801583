// LineOutput: the one way to the desktop shell, shared by everybody who writes.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>

#include "base/async/guarded.h"
#include "base/async/task.h"

namespace brask {

// For any number of tasks. Whole lines come out in the order in which they were given, however
// slowly the other side reads. Everything throws std::system_error once that side is gone.
class LineOutput {
 public:
  explicit LineOutput(int descriptor);

  // Never waits for the other side.
  void put(std::string_view lines) { give(lines); }

  // Returns when these lines, and so all before them, are written. They are written also when
  // the waiting is cancelled.
  void write(std::string_view lines);

  // The source of the moment when the other side has not too much left to read.
  auto has_room() const {
    return when([](const State& it) { return it.given - it.written < kMostUnread; });
  }
  // The source of the moment when more was given than these bytes.
  auto has_more_than(std::uint64_t bytes) const {
    return when([bytes](const State& it) { return it.given > bytes; });
  }
  std::uint64_t given() const { return state_.lock()->given; }
  // A source that only ever throws.
  auto loss() const {
    return when([](const State&) { return false; });
  }

 private:
  static constexpr std::uint64_t kMostUnread = 64 << 20;

  struct State {
    std::string waiting;
    std::uint64_t given = 0;  // in bytes, as is the next
    std::uint64_t written = 0;
    bool is_writing = false;
    int error = 0;
  };

  template <class Holds>
  struct When {
    const LineOutput& output;
    Holds holds;
    std::optional<std::monostate> try_take() const {
      const auto state = output.state_.lock();
      if (state->error != 0) fail(state->error);
      if (!holds(*state)) return std::nullopt;
      return std::monostate();
    }
    Wake wake() const { return {.signal = &output.changed_}; }
  };
  template <class Holds>
  When<Holds> when(Holds holds) const {
    return {*this, std::move(holds)};
  }

  [[noreturn]] static void fail(int error);
  std::uint64_t give(std::string_view lines);
  void write_now(std::string_view lines);
  void write_waiting();

  const int descriptor_;
  Guarded<State> state_;
  Signal changed_;
  Task<> writing_;  // what the other side had no room for
};

}  // namespace brask
