// How long a silent model is waited for, and what is told of it meanwhile.
#pragma once

#include "base/async/wait.h"
#include "models/wire/model_call.h"

namespace brask {

using EventSink = std::function<void(const StreamEvent&)>;

using Seconds = std::chrono::duration<double>;  // may be infinite

// The longest wait for the head of a reply, or for the first event after it.
Seconds first_byte_limit(const EngineSettings& config);
// The longest silence later on, and the longest wait for what is read in one piece.
Seconds idle_limit(const EngineSettings& config);

// "90.0s"
std::string to_text(Seconds limit);

// Says `waiting` every now and then while nothing comes.
class Heartbeat {
 public:
  Heartbeat(const EngineSettings& config, const EventSink& on_event);

  Deadline next() const { return next_; }
  void beat_when_due(StreamEvent::Phase phase);
  void start_again();

 private:
  const EventSink& on_event_;
  const Seconds interval_;
  Deadline silent_since_;
  Deadline next_;
};

// Guards one streamed reply. Only what its reader calls progress counts as such.
class StreamWatchdog {
 public:
  StreamWatchdog(const EngineSettings& config, const EventSink& on_event);

  // Waits for a source. Throws AttemptError when a limit has run out.
  template <class Source>
  auto wait(Source& source) {
    for (;;) {
      auto won = wait_any(source, at(next_deadline()));
      if (won.index() == 0) return std::get<0>(std::move(won));
      check_limits();
      heartbeat_.beat_when_due(phase());
    }
  }

  void progress();
  Deadline last_progress() const { return last_progress_; }

  // While a tool call is being written, that has a limit too.
  void tool_input_started();
  void tool_input_progress();
  void tool_input_ended();

 private:
  Deadline next_deadline() const;
  void check_limits() const;
  StreamEvent::Phase phase() const;

  const Seconds idle_limit_;
  const Seconds first_byte_limit_;
  const Seconds tool_input_limit_;
  const Seconds whole_limit_;
  Heartbeat heartbeat_;
  const Deadline ends_;
  Deadline stalls_;
  Deadline last_progress_ = Clock::now();
  Deadline tool_input_ends_ = kNever;
  bool progressed_ = false;
  bool in_tool_input_ = false;
};

}  // namespace brask
