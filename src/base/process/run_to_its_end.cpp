#include "base/process/run_to_its_end.h"

#include <algorithm>
#include <cassert>
#include <utility>

#include "base/process/start_program.h"

namespace brask {

namespace {

// Its outputs are the pipes that the program writes into. When nobody waits for that any more, it
// throws away what comes there.
constexpr const char* kReader = "read -r end; cat <&1 >/dev/null & exec cat <&2 >/dev/null";

// Its outputs are the locked files. Nobody may be there to notice the end of the program.
constexpr const char* kKeeperOfLocks = R"(
read -r end
while read -r state <"/proc/$0/stat"; do
  case $state in *") "[XZ]*) exit ;; esac
  sleep 0.2
done 2>/dev/null
)";

// The program begins when the heirs are there, and never when we are gone by then: it would work
// without its locks.
constexpr const char* kBegin = R"(read -r now && exec "$0" "$@" </dev/null)";

}  // namespace

Output run_to_its_end(Command command, const RunLimits& limits, const LockedFiles& locked) {
  assert(command.input.empty() && !command.pipe_input);
  // The shell would look for it in the command's directory, too.
  command.arguments.insert(command.arguments.begin(), {"-c", kBegin, locate(command)});
  const std::string name = std::exchange(command.program, "/bin/sh");
  command.pipe_input = command.pipe_output = command.pipe_errors = true;
  Child child(command);
  std::vector<Child> heirs;  // who do what is left to do when we are gone
  const auto add_heir = [&](const char* script, int output, int more) {
    heirs.emplace_back(Command{.program = "/bin/sh",
                               .arguments = {"-c", script, std::to_string(child.id())},
                               .directory = "/",
                               .pipe_input = true,
                               .write_to = output,
                               .write_errors_to = more});
  };
  add_heir(kReader, child.output.get(), child.errors.get());
  if (locked && !locked->empty()) {
    add_heir(kKeeperOfLocks, locked->front().file(), locked->back().file());
  }
  // The last thing that can fail: from here on it would end half-way.
  write_all(child.input.get(), "\n");
  child.input.close();
  const auto leave_heirs = [&] {
    for (Child& heir : heirs) Child::leave(std::move(heir));
    if (locked) std::ranges::for_each(*locked, &FileLock::leave);
  };
  try {
    Output output = listen_to(child, name, limits);
    child.spare_the_rest();
    Child::leave(std::move(heirs.front()));  // what stays may go on to write
    return output;
  } catch (const TimedOut&) {
    Child::terminate_later(std::move(child), limits.grace);
    leave_heirs();
    throw;
  } catch (...) {
    Child::leave(std::move(child));
    leave_heirs();
    throw;
  }
}

}  // namespace brask
