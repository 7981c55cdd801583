// run: a program from its start to its end, with what it wrote.
#pragma once

#include <optional>
#include <string>

#include "base/failure.h"
#include "base/process/child.h"

namespace brask {

struct RunLimits {
  Duration time = Duration::max();
  // Of each stream; what comes beyond it is read and thrown away.
  std::size_t output = 64 * 1024 * 1024;
  bool kill_beyond_output = false;  // instead, a program that writes more: see TooMuchOutput
  // For people to read: the end is kept as well as the beginning, since that tells how it went. The
  // text says how much is missing between.
  bool keep_end = false;
  // How long to listen on when the program has ended but something it started
  // holds its output open. Such a rest is left running then; otherwise we wait for
  // it too, and kill what still runs when the output has ended.
  std::optional<Duration> leave_rest_after = std::nullopt;
  bool kill_rest = false;  // instead of leaving it, then
  // How long a program that takes too long, or whose run is cancelled, may tidy up after
  // it was asked to end. That happens behind our back.
  Duration grace = kTidyUp;
};

struct Output {
  ExitStatus status;
  std::string text;
  std::string errors;
  // Whether some was beyond the limit.
  bool text_cut = false;
  bool errors_cut = false;
};

class TimedOut : public Failure {
 public:
  TimedOut(const std::string& text, Output output) : Failure(text), output(std::move(output)) {}
  Output output;  // up to then
};

struct TooMuchOutput : Failure {
  using Failure::Failure;
};

// A piped input stays open, and empty, as long as the program runs.
//
// Throws std::system_error when the program can't be started, and TimedOut when it
// takes too long: it is killed then, with all that it started. So it is when this
// is cancelled. In a cage nobody has anything to wait for, such as what others write into a named
// pipe: who does so for some seconds takes too long.
Output run(Command command, const RunLimits& limits = {});

// The same for a child that has pipes for both. It isn't ended when this throws.
Output listen_to(Child& child, const std::string& program, const RunLimits& limits);

}  // namespace brask
