// RemoteShells: shells that wait on another machine for scripts, since starting one there takes
// longer than what most scripts do.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/async/guarded.h"
#include "base/process/run.h"

namespace brask {

Failure too_much(std::size_t most);

// For any number of tasks. Each runs one script after the other, or starts another shell.
class RemoteShells {
 public:
  // A script that reads no input, to its end; `shell` starts a POSIX shell that takes commands from
  // its input. One that is a single command, with "exec" before it, is quicker. What that says
  // before, as some do when they start, is left out. A shell that is gone gives the status of the
  // SSH client. Throws TimedOut, and Failure for more than `most` bytes.
  Output run(const Command& shell, const std::string& script, Duration time, std::size_t most);

 private:
  std::unique_ptr<Child> take_idle();

  Guarded<std::vector<std::unique_ptr<Child>>> idle_;
};

}  // namespace brask
