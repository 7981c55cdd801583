#include "base/process/run_to_its_end.h"

#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cassert>
#include <cerrno>
#include <system_error>
#include <utility>

#include "base/async/task.h"
#include "base/files/read_at.h"
#include "base/process/start_program.h"

namespace brask {

namespace {

// A stream that needs nobody to read it. It lies in memory.
class Record {
 public:
  Record() : file_(::memfd_create("output", MFD_CLOEXEC)) {
    if (!file_) throw std::system_error(errno, std::generic_category(), "memfd_create");
  }

  int descriptor() const { return file_.get(); }
  std::size_t size() const {
    struct stat status;
    return ::fstat(file_.get(), &status) == 0 ? static_cast<std::size_t>(status.st_size) : 0;
  }
  std::string text(std::size_t limit) const {
    return read_at(file_.get(), 0, std::min(size(), limit));
  }

 private:
  Descriptor file_;
};

// Nobody looks how much is written when we are gone. So this throws it away from then on, as long
// as somebody of the program's group is alive. In some containers nobody collects the dead.
constexpr const char* kHeir = R"(
read -r group || exit
read -r end
is_alive() {
  for process in "/proc/$group/stat" /proc/[0-9]*/stat; do
    read -r facts <"$process" || continue
    set -- ${facts##*) }
    [ "$3" != "$group" ] || case $1 in [XZ]) ;; *) return 0 ;; esac
  done 2>/dev/null
  return 1
}
while kill -0 "-$group" 2>/dev/null && is_alive; do
  : >/proc/self/fd/1
  : >/proc/self/fd/2
  sleep 0.2
done
)";

// Its outputs are the locked files. Nobody may be there to notice the end of the program, or to say
// which one it is.
constexpr const char* kKeeperOfLocks = R"(
read -r program || exit
read -r end
while read -r state <"/proc/$program/stat"; do
  case $state in *") "[XZ]*) exit ;; esac
  sleep 0.2
done 2>/dev/null
)";

// The program begins when the heirs know it, and never when we are gone by then: it would work
// without its locks.
constexpr const char* kBegin = R"(read -r now && exec "$0" "$@" </dev/null)";

// As long as we are there and the keeper is, whoever waits for the program.
void keep_locks(const LockedFiles& locked, const Child& keeper) {
  Descriptor end(static_cast<int>(::syscall(SYS_pidfd_open, keeper.id(), 0)));
  if (!end) throw std::system_error(errno, std::generic_category(), "pidfd_open");
  const CancelShield shield;
  spawn([locked, end = std::move(end)] { wait_for(ready::to_read(end.get())); }).abandon();
}

}  // namespace

Output run_to_its_end(Command command, const RunLimits& limits, const LockedFiles& locked) {
  constexpr auto kNextLook = std::chrono::milliseconds(100);
  const Record text, errors;
  assert(command.input.empty() && !command.pipe_input);
  // The shell would look for it in the command's directory, too.
  command.arguments.insert(command.arguments.begin(), {"-c", kBegin, locate(command)});
  command.pipe_input = true;
  command.write_to = text.descriptor();
  command.write_errors_to = errors.descriptor();
  const std::string name = std::exchange(command.program, "/bin/sh");
  const Deadline deadline = after(limits.time);
  std::vector<Child> heirs;  // who do what is left to do when we are gone
  const auto add_heir = [&](const char* script, int output, int more_output) {
    heirs.emplace_back(Command{.program = "/bin/sh",
                               .arguments = {"-c", script},
                               .directory = "/",
                               .pipe_input = true,
                               .write_to = output,
                               .write_errors_to = more_output});
  };
  add_heir(kHeir, text.descriptor(), errors.descriptor());
  if (locked && !locked->empty()) {
    add_heir(kKeeperOfLocks, locked->front().file.get(), locked->back().file.get());
    keep_locks(locked, heirs.back());
  }
  const auto leave_heirs = [&] {
    for (Child& heir : heirs) Child::leave(std::move(heir));
  };
  Child child(command);
  const std::string id = std::to_string(child.id()) + "\n";
  for (const Child& heir : heirs) write_all(heir.input.get(), id);
  // The last thing that can fail: from here on it would end half-way.
  write_all(child.input.get(), "\n");
  child.input.close();
  const auto output = [&] {
    return Output{.text = text.text(limits.output),
                  .errors = errors.text(limits.output),
                  .text_cut = text.size() > limits.output,
                  .errors_cut = errors.size() > limits.output};
  };
  const auto end_it = [&] {
    Child::terminate_later(std::move(child), limits.grace);
    leave_heirs();
  };
  try {
    while (wait_any(child.end(), at(std::min(deadline, after(kNextLook)))).index() != 0) {
      if (Clock::now() >= deadline) {
        Output so_far = output();  // the heirs throw it away
        end_it();
        throw TimedOut("'" + name + "' took too long", std::move(so_far));
      }
      if (std::max(text.size(), errors.size()) > limits.output) {
        end_it();
        throw TooMuchOutput("'" + name + "' wrote more than " + std::to_string(limits.output) +
                            " bytes");
      }
    }
  } catch (const Cancelled&) {
    Child::leave(std::move(child));
    leave_heirs();
    throw;
  }
  child.spare_the_rest();
  Output result = output();
  result.status = child.wait();
  return result;
}

}  // namespace brask
