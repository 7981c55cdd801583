#include "daemon/line_output.h"

#include <limits.h>

#include <system_error>

#include "base/async/descriptor.h"

namespace brask {

LineOutput::LineOutput(int descriptor) : descriptor_(descriptor) {
  const CancelShield shield;  // it ends with its owner
  writing_ = spawn([this] { write_waiting(); });
}

void LineOutput::fail(int error) {
  throw std::system_error(error, std::generic_category(), "write");
}

void LineOutput::write(std::string_view lines) {
  const std::uint64_t end = give(lines);
  wait_for(when([end](const State& it) { return it.written >= end; }));
}

// Gives the place where the lines end.
std::uint64_t LineOutput::give(std::string_view lines) {
  std::uint64_t end = 0;
  // So few bytes never block a pipe that is ready.
  bool at_once = lines.size() <= PIPE_BUF && ready::to_write(descriptor_).try_take();
  {
    const auto state = state_.lock();
    if (state->error != 0) fail(state->error);
    end = state->given += lines.size();
    at_once = at_once && !state->is_writing && state->waiting.empty();
    if (at_once) {
      state->is_writing = true;
    } else {
      state->waiting += lines;
    }
  }
  if (at_once) {
    const CancelShield shield;  // it doesn't take long, and a line that was begun has an end
    write_now(lines);
  } else {
    changed_.notify();
  }
  return end;
}

// Writes the lines. Only whoever has set `is_writing` may call it.
void LineOutput::write_now(std::string_view lines) {
  int error = 0;
  try {
    write_all(descriptor_, lines);
  } catch (const std::system_error& failure) {
    error = failure.code().value();
  }
  {
    const auto state = state_.lock();
    state->is_writing = false;
    state->written += lines.size();
    state->error = error;
  }
  changed_.notify();
  if (error != 0) fail(error);
}

void LineOutput::write_waiting() {
  const auto is_next = when([](const State& it) { return !it.is_writing && !it.waiting.empty(); });
  try {
    for (;;) {
      wait_for(is_next);
      std::string lines;
      {
        const auto state = state_.lock();
        if (state->is_writing) continue;
        state->is_writing = true;
        lines.swap(state->waiting);
      }
      write_now(lines);
    }
  } catch (const std::system_error&) {
    // Everybody hears of it who still has something to say.
  }
}

}  // namespace brask
