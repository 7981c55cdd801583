// Child: a program that runs beside us, with everything it starts.
#pragma once

#include <sys/types.h>

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/async/descriptor.h"
#include "base/async/wait.h"

namespace brask {

// What to start. The program gets our environment with these changes, and none of
// our open files.
struct Command {
  std::string program;  // a path, or a name that is looked up along the child's PATH
  std::vector<std::string> arguments = {};
  std::string directory = {};  // empty: ours
  std::map<std::string, std::string> environment = {};

  // What isn't piped is /dev/null, but for the errors, which go where ours go.
  bool pipe_input = false;
  bool pipe_output = false;
  bool pipe_errors = false;
};

struct ExitStatus {
  int code = -1;   // -1 when a signal ended it
  int signal = 0;  // which one

  bool success() const { return code == 0; }
};

// It leads a process group of its own, so that whatever it starts ends with it.
// Dropping the child kills the whole group.
class Child {
 public:
  // Throws std::system_error when the program can't be started.
  explicit Child(const Command& command);
  Child(Child&& other) noexcept;
  Child& operator=(Child&&) = delete;
  ~Child();

  pid_t id() const { return id_; }

  // Our ends of the pipes.
  Descriptor input;
  Descriptor output;
  Descriptor errors;

  // The source of the program's end. What it started may still run then.
  ready end() const { return ready::to_read(process_.get()); }
  // Closes the input and waits for the end.
  ExitStatus wait();

  enum class Ending {
    already_over,  // nothing was left to end
    graceful,      // all of it ended when asked to
    forced,        // some of it was still there after `grace`, and was killed
  };
  // Ends the whole group.
  Ending terminate(Duration grace);

  // The same behind the caller's back, for those who can't wait.
  static void terminate_later(Child child, Duration grace);

  // What the program leaves running when it has ended may stay.
  void spare_the_rest() { spare_the_rest_ = true; }

 private:
  // Looks whether the program has ended, without waiting.
  bool has_ended();
  bool group_is_alive();
  void signal_group(int signal);

  pid_t id_ = 0;
  Descriptor process_;  // readable once the program has ended
  std::optional<ExitStatus> status_;
  // Once the group was seen gone its id may belong to strangers.
  bool gone_ = false;
  bool spare_the_rest_ = false;
};

}  // namespace brask
