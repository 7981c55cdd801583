/*
 * Turns the settings into limits and holds one streamed reply to them. `wait` sleeps until the
 * source is ready or the nearest deadline comes; then check_limits throws if a limit has run out,
 * and otherwise the heartbeat may speak and the waiting goes on. The reader of the stream has to
 * report progress, which moves the stall deadline and replaces the first-byte limit by the idle
 * limit.
 */
#include "models/wire/stream_watchdog.h"

#include <array>
#include <charconv>
#include <limits>

#include "models/engine_settings.h"
#include "models/wire/attempt_error.h"

namespace brask {

namespace {

constexpr Seconds kNoLimit(std::numeric_limits<double>::infinity());

// Raises small settings: 200 ms with a least of 1000 gives 1 s. An idle limit of 0 thus becomes 1
// s and does not switch the limit off.
Seconds at_least(std::uint64_t milliseconds, std::uint64_t least) {
  return Seconds(static_cast<double>(std::max(milliseconds, least)) / 1000);
}

// A limit that is left out with 0.
Seconds optional_limit(std::uint64_t milliseconds, std::uint64_t least = 1000) {
  return milliseconds == 0 ? kNoLimit : at_least(milliseconds, least);
}

}  // namespace

Seconds idle_limit(const EngineSettings& config) {
  return at_least(config.stream_idle_timeout_ms, 1000);
}

// Bounded by the idle limit, so it stays finite even when its own setting is 0.
Seconds first_byte_limit(const EngineSettings& config) {
  return std::min(idle_limit(config), optional_limit(config.stream_first_byte_timeout_ms));
}

std::string to_text(Seconds limit) {
  // Room for the largest double, which has 309 digits before the point.
  std::array<char, 400> digits;
  const auto end = std::to_chars(digits.data(), digits.data() + digits.size(), limit.count(),
                                 std::chars_format::fixed, 1);
  return std::string(digits.data(), end.ptr) + "s";
}

Heartbeat::Heartbeat(const EngineSettings& config, const EventSink& on_event)
    : on_event_(on_event), interval_(optional_limit(config.stream_heartbeat_ms, 10)) {
  start_again();
}

void Heartbeat::beat_when_due(StreamEvent::Phase phase) {
  if (Clock::now() < next_) return;
  // Counted from now, so a late call brings one beat and not a row of them. silent_since_ stays as
  // it is, so waited_ms grows from beat to beat.
  next_ = after(interval_);
  const auto waited = std::chrono::floor<std::chrono::milliseconds>(Clock::now() - silent_since_);
  on_event_({.kind = StreamEvent::Kind::waiting,
             .phase = phase,
             .waited_ms = static_cast<std::uint64_t>(waited.count())});
}

void Heartbeat::start_again() {
  silent_since_ = Clock::now();
  next_ = after(interval_);
}

StreamWatchdog::StreamWatchdog(const EngineSettings& config, const EventSink& on_event)
    : idle_limit_(idle_limit(config)),
      first_byte_limit_(first_byte_limit(config)),
      tool_input_limit_(optional_limit(config.stream_tool_input_timeout_ms)),
      whole_limit_(optional_limit(config.stream_max_duration_ms.value_or(0))),
      heartbeat_(config, on_event),
      ends_(after(whole_limit_)),
      stalls_(after(first_byte_limit_)) {}

void StreamWatchdog::progress() {
  progressed_ = true;
  last_progress_ = Clock::now();
  stalls_ = after(idle_limit_);
  heartbeat_.start_again();
}

void StreamWatchdog::tool_input_started() {
  in_tool_input_ = true;
  // Set at the start and not moved by later pieces, so a call that grows slowly but steadily still
  // runs into it.
  tool_input_ends_ = after(tool_input_limit_);
  progress();
}

void StreamWatchdog::tool_input_progress() {
  // A piece that comes without an announced start counts as the start, or it would have no limit.
  if (!in_tool_input_) return tool_input_started();
  progress();
}

void StreamWatchdog::tool_input_ended() {
  in_tool_input_ = false;
  tool_input_ends_ = kNever;
}

Deadline StreamWatchdog::next_deadline() const {
  return std::min({stalls_, tool_input_ends_, ends_, heartbeat_.next()});
}

void StreamWatchdog::check_limits() const {
  const Deadline now = Clock::now();
  // Progress never moves this deadline, so even a lively stream ends here.
  if (now >= ends_) {
    throw AttemptError::broken("stream exceeded max duration (" + to_text(whole_limit_) + ")");
  }
  if (now >= tool_input_ends_) {
    throw AttemptError::broken("stream tool-input assembly timed out after " +
                               to_text(tool_input_limit_));
  }
  // Nothing has run out: it was the heartbeat that ended the wait.
  if (now < stalls_) return;
  if (progressed_) {
    throw AttemptError::broken("stream stalled without meaningful progress for " +
                               to_text(idle_limit_) +
                               " (mid-stream idle timeout; the upstream likely dropped the "
                               "connection)");
  }
  throw AttemptError::broken("no response headers or first stream event within " +
                             to_text(first_byte_limit_) +
                             " (first-byte timeout; the upstream gateway may be unresponsive, "
                             "rate-limited, or out of quota)");
}

StreamEvent::Phase StreamWatchdog::phase() const {
  using enum StreamEvent::Phase;
  if (in_tool_input_) return tool_input;
  return progressed_ ? streaming : first_byte;
}

}  // namespace brask
