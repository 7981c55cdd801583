#include "base/process/run.h"

#include <sys/ioctl.h>

#include <algorithm>
#include <array>
#include <utility>

#include "base/process/run_until_exit.h"

namespace brask {

namespace {

// Collects one stream of a child up to a limit.
class Collector {
 public:
  Collector(const Descriptor& stream, std::size_t limit, std::string& text, bool& cut)
      : more_(ready::to_read(stream.get())), limit_(limit), text_(text), cut_(cut) {}

  // The source of more to read; never ready once the stream has ended.
  const ready& more() const { return more_; }
  bool ended() const { return more_.descriptor < 0; }

  std::size_t read() {
    std::array<char, 64 * 1024> buffer;
    const std::size_t size = read_some(more_.descriptor, buffer);
    if (size == 0) more_.descriptor = -1;
    const std::size_t kept = std::min(size, limit_ - text_.size());
    text_.append(buffer.data(), kept);
    cut_ = cut_ || kept < size;
    return size;
  }

  // Reads no more than what is there now, however much is written meanwhile.
  void read_the_present() {
    int present = 0;
    if (ended() || ::ioctl(more_.descriptor, FIONREAD, &present) != 0) return;
    while (present > 0 && !ended()) present -= static_cast<int>(read());
  }

 private:
  ready more_;
  const std::size_t limit_;
  std::string& text_;
  bool& cut_;
};

Output listen(Child& child, const RunLimits& limits, Deadline deadline,
              const std::string& program) {
  Output result;
  Collector text(child.output, limits.output, result.text, result.text_cut);
  Collector errors(child.errors, limits.output, result.errors, result.errors_cut);
  ready end = child.end();
  Deadline leave_rest = kNever;
  while (!(text.ended() && errors.ended() && end.descriptor < 0)) {
    // The streams come last: something that writes without a pause must not hide the rest.
    const auto won = wait_any(at(leave_rest), at(deadline), end, text.more(), errors.more());
    if (won.index() == 0) {
      text.read_the_present();
      errors.read_the_present();
      break;
    }
    if (won.index() == 1) {
      throw TimedOut("'" + program + "' took too long", std::move(result));
    }
    if (won.index() == 2) {
      end.descriptor = -1;
      if (limits.leave_rest_after) leave_rest = std::min(deadline, after(*limits.leave_rest_after));
    }
    if (won.index() == 3) text.read();
    if (won.index() == 4) errors.read();
    if (limits.kill_beyond_output && (result.text_cut || result.errors_cut)) {
      throw TooMuchOutput("'" + program + "' wrote more than " + std::to_string(limits.output) +
                          " bytes");
    }
  }
  result.status = child.wait();
  return result;
}

Output run_child(Command command, const RunLimits& limits, bool spares_rest) {
  command.pipe_output = true;
  command.pipe_errors = true;
  const Deadline deadline = after(limits.time);
  Child child(command);
  try {
    Output output = listen(child, limits, deadline, command.program);
    if (spares_rest) child.spare_the_rest();
    return output;
  } catch (...) {
    Child::terminate_later(std::move(child), limits.grace);
    throw;
  }
}

}  // namespace

Output run(Command command, const RunLimits& limits) {
  return run_child(std::move(command), limits, limits.leave_rest_after.has_value());
}

Output run_until_exit(Command command, RunLimits limits) {
  limits.leave_rest_after = std::chrono::milliseconds(100);
  return run_child(std::move(command), limits, false);
}

}  // namespace brask
