/*
 * Gathers what a child program writes, in one loop that waits for timers, the child's end and both
 * of its pipes at once. Each stream has a collector that writes straight into the Output being
 * built, so finish() has to run before that Output is returned or thrown with TimedOut. The loop
 * ends when both streams and the program have ended, or when the time for leftovers is over.
 */
#include "base/process/run.h"

#include <sys/ioctl.h>

#include <algorithm>
#include <array>
#include <utility>

#include "base/process/process_group.h"

namespace brask {

namespace {

// Collects one stream of a child up to a limit.
class Collector {
 public:
  Collector(const Descriptor& stream, std::size_t limit, bool keep_end, std::string& text,
            bool& cut)
      : more_(ready::to_read(stream.get())),
        limit_(limit),
        keep_end_(keep_end),
        text_(text),
        cut_(cut) {}

  // The source of more to read; never ready once the stream has ended.
  const ready& more() const { return more_; }
  bool ended() const { return more_.descriptor < 0; }

  std::size_t read() {
    std::array<char, 64 * 1024> buffer;
    const std::size_t size = read_some(more_.descriptor, buffer);
    if (size == 0) more_.descriptor = -1;
    // Without keep_end the text never outgrows the limit, so the subtraction can't wrap. With a
    // limit of 100 and 90 bytes held, a read of 30 keeps 10 and sets the cut. Later reads keep
    // nothing but still drain the pipe, or the program would block on it.
    const std::size_t kept = keep_end_ ? size : std::min(size, limit_ - text_.size());
    text_.append(buffer.data(), kept);
    cut_ = cut_ || kept < size;
    // Not each time, since the end has to move.
    if (keep_end_ && text_.size() / 2 > limit_) leave_out_middle();
    return size;
  }

  // Once nothing more is read.
  void finish() {
    if (!keep_end_) return;
    leave_out_middle();
    if (!cut_) return;
    // The note marks the seam and comes on top of the limit, so nothing may be cut after it.
    text_.insert(limit_ / 2, "\n[" + std::to_string(left_out_) + " bytes were left out here]\n");
  }

  // Reads no more than what is there now, however much is written meanwhile.
  void read_the_present() {
    int present = 0;
    if (ended() || ::ioctl(more_.descriptor, FIONREAD, &present) != 0) return;
    while (present > 0 && !ended()) present -= static_cast<int>(read());
  }

 private:
  void leave_out_middle() {
    if (text_.size() <= limit_) return;
    const std::size_t size = text_.size() - limit_;
    // With a limit of 10 and 25 bytes held, 15 go from offset 5: bytes 0 to 4 and 20 to 24 stay.
    text_.erase(limit_ / 2, size);
    left_out_ += size;
    cut_ = true;
  }

  ready more_;
  const std::size_t limit_;
  const bool keep_end_;
  std::size_t left_out_ = 0;
  std::string& text_;
  bool& cut_;
};

}  // namespace

Output listen_to(Child& child, const std::string& program, const RunLimits& limits) {
  const Deadline deadline = after(limits.time);
  Output result;
  Collector text(child.output, limits.output, limits.keep_end, result.text, result.text_cut);
  Collector errors(child.errors, limits.output, limits.keep_end, result.errors, result.errors_cut);
  ready end = child.end();
  Deadline leave_rest = kNever;
  constexpr auto kNextLook = std::chrono::seconds(2);
  Deadline next_look = child.is_caged() ? after(kNextLook) : kNever;
  std::string work;
  while (!(text.ended() && errors.ended() && end.descriptor < 0)) {
    // The streams come last: something that writes without a pause must not hide the rest.
    const auto won = wait_any(at(leave_rest), at(std::min(deadline, next_look)), end, text.more(),
                              errors.more());
    if (won.index() == 0) {
      text.read_the_present();
      errors.read_the_present();
      break;
    }
    if (won.index() == 1) {
      const std::string before = std::exchange(work, work_of(child.id()));
      next_look = after(kNextLook);
      // Before the deadline, only two looks in a row with the same text, not an empty one, end the
      // run. The first look has just an empty text to compare with, so it never does.
      if (Clock::now() < deadline && (work.empty() || work != before)) continue;
      text.finish();
      errors.finish();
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
  text.finish();
  errors.finish();
  // The loop is left only after the program's end was seen, so this doesn't wait for a running
  // program.
  result.status = child.wait();
  return result;
}

Output run(Command command, const RunLimits& limits) {
  command.pipe_output = true;
  command.pipe_errors = true;
  Child child(command);
  try {
    Output output = listen_to(child, command.program, limits);
    if (limits.leave_rest_after && !limits.kill_rest) child.spare_the_rest();
    return output;
  } catch (...) {
    // Cancelling comes through here too, so the child gets its grace without holding up the
    // caller.
    Child::terminate_later(std::move(child), limits.grace);
    throw;
  }
}

}  // namespace brask
