// Child: a program that runs beside us, with everything it starts.
#pragma once

#include <signal.h>
#include <sys/types.h>

#include <memory>
#include <optional>
#include <string>

#include "base/async/descriptor.h"
#include "base/async/wait.h"
#include "base/process/command.h"
#include "base/process/keeper.h"

namespace brask {

struct ExitStatus {
  int code = -1;   // -1 when a signal ended it
  int signal = 0;  // which one

  bool success() const { return code == 0; }
  // For people: "exit status: 1", "signal: 9 (SIGKILL)".
  std::string describe() const;
};

// How long a program may tidy up that is to end: git removes its locks then, browsers and databases
// close.
inline constexpr Duration kTidyUp = std::chrono::seconds(2);

// It leads a session of its own, so that whatever it starts ends with it: dropping the child ends
// the whole session by terminate_later(), or kills its first group when the program has ended.
// Used by one thread at a time; its pipes and its end() may be waited for by others.
class Child {
 public:
  // Throws std::system_error when the program can't be started.
  explicit Child(const Command& command);
  Child(Child&& other) noexcept = default;
  Child& operator=(Child&&) = delete;
  ~Child();

  // Also the id of its session and group. No other process gets it while the Child is there.
  pid_t id() const { return id_; }

  // Our ends of the pipes.
  Descriptor input;
  Descriptor output;
  Descriptor errors;
  // Our end of its terminal, if it has one; see terminal.h.
  Descriptor terminal;

  // The source of the program's end. What it started may still run then.
  ready end() const { return ready::to_read(process_.get()); }
  // Closes the input and waits for the end.
  ExitStatus wait();

  enum class Ending {
    already_exited,  // nothing was left to end
    graceful,        // all of it ended when asked to
    forced,          // some of it was still there after `grace`, and was killed
  };
  // Ends the whole session. `request` is what it gets first: some programs tidy up for SIGINT only.
  // Throws std::system_error when the system forbids it, as for programs of another user.
  Ending terminate(Duration grace = kTidyUp, int request = SIGTERM);

  // Takes the terminal away, as when somebody closes its window: the program and what it runs
  // hear of that and end, but for what was told not to care. A program that is still there
  // after `grace` is killed.
  void hang_up(Duration grace);

  // Does what terminate() does, but the caller waits for a moment at most: that is enough for most
  // programs. When our own process ends, it gives the others what is left of kTidyUp.
  static void terminate_later(Child child, Duration grace = kTidyUp, int request = SIGTERM);

  // Nobody minds it any more: it goes on, also when we end.
  static void leave(Child child);

  bool is_caged() const { return cage_ != nullptr; }

  // What the program leaves running when it has ended may stay, unless it is in a cage.
  void spare_the_rest() { spare_the_rest_ = !cage_; }

 private:
  // Both look without waiting.
  bool has_ended();
  bool session_is_alive();
  void signal_session(int signal);
  Ending await_end(Deadline latest);

  pid_t id_ = 0;
  std::optional<Kept> kept_;
  Descriptor process_;  // readable once the program has ended
  std::optional<ExitStatus> status_;
  bool spare_the_rest_ = false;
  bool was_asked_ = false;            // to end
  std::shared_ptr<const Cage> cage_;  // with its scratch directory
};

}  // namespace brask
