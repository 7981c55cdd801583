#include "base/process/run.h"

#include <algorithm>
#include <array>

namespace brask {

namespace {

// Collects one stream of a child up to a limit.
class Collector {
 public:
  Collector(int descriptor, std::size_t limit, std::string& text, bool& cut)
      : source_(ready::to_read(descriptor)), limit_(limit), text_(text), cut_(cut) {}

  // The source of more to read; never ready once the stream has ended.
  const ready& more() const { return source_; }
  bool ended() const { return source_.descriptor < 0; }

  void read() {
    std::array<char, 16 * 1024> buffer;
    const std::size_t size = read_some(source_.descriptor, buffer);
    if (size == 0) source_.descriptor = -1;
    const std::size_t kept = std::min(size, limit_ - text_.size());
    text_.append(buffer.data(), kept);
    cut_ = cut_ || kept < size;
  }

 private:
  ready source_;
  const std::size_t limit_;
  std::string& text_;
  bool& cut_;
};

}  // namespace

Output run(Command command, const RunLimits& limits) {
  command.pipe_output = true;
  command.pipe_errors = true;
  Deadline deadline = after(limits.time);
  Child child(command);
  child.input.close();
  Output result;
  Collector text(child.output.get(), limits.output, result.text, result.cut);
  Collector errors(child.errors.get(), limits.output, result.errors, result.cut);
  ready end = child.end();
  bool leave_rest = false;
  while (!(text.ended() && errors.ended())) {
    const auto won = wait_any(at(deadline), text.more(), errors.more(), end);
    if (won.index() == 0) {
      if (leave_rest) break;
      throw TimedOut("'" + command.program + "' took too long");
    }
    if (won.index() == 1) text.read();
    if (won.index() == 2) errors.read();
    if (won.index() == 3) {
      end.descriptor = -1;
      if (!limits.leave_rest_after) continue;
      leave_rest = true;
      deadline = std::min(deadline, after(*limits.leave_rest_after));
    }
  }
  if (!leave_rest && wait_any(at(deadline), child.end()).index() == 0) {
    throw TimedOut("'" + command.program + "' took too long");
  }
  result.status = child.wait();
  if (limits.leave_rest_after) child.spare_the_rest();
  return result;
}

}  // namespace brask
