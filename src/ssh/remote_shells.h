// RemoteShells: shells that wait on another machine for scripts, since starting one there takes
// longer than what most scripts do.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/async/guarded.h"
#include "base/async/wait.h"
#include "base/process/run.h"

namespace brask {

Failure too_much(std::size_t most);

// For any number of tasks. Each shell runs one script after the other. There are only a few, since
// a server takes only so many at once; who finds all of them busy for long gets one of their own.
class RemoteShells {
 public:
  // Runs a script that reads no input to its end. `shell` starts a POSIX shell that takes commands
  // from its input; what that says at its start is left out. A script of one command is quicker
  // with "exec " before it. When the shell is gone, the status is that of the SSH client. Throws
  // TimedOut, and Failure for more than `most` bytes.
  Output run(const Command& shell, const std::string& script, Duration time, std::size_t most);

 private:
  struct State {
    std::vector<std::unique_ptr<Child>> idle;
    std::size_t busy = 0;
  };
  struct Place;
  // The source of a shell that waits, or of leave to start one.
  struct Next {
    RemoteShells& all;
    std::optional<std::unique_ptr<Child>> try_take();
    Wake wake() const { return {.signal = &all.changed_}; }
  };

  Guarded<State> state_;
  Signal changed_;
};

}  // namespace brask
