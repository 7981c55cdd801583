#include "base/process/child.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <set>
#include <system_error>
#include <utility>

#include "base/async/guarded.h"
#include "base/async/task.h"
#include "base/process/process_group.h"
#include "base/process/start_program.h"
#include "base/process/terminal.h"

namespace brask {

namespace {

[[noreturn]] void fail(const char* call) {
  throw std::system_error(errno, std::generic_category(), call);
}

// Whoever started us may ignore the ends of children, and then so do we: the system
// would forget at once how ours ended, and give their ids away.
void hear_of_ends() {
  struct sigaction now;
  if (::sigaction(SIGCHLD, nullptr, &now) == 0 && now.sa_handler == SIG_IGN) {
    ::signal(SIGCHLD, SIG_DFL);
  }
}

// Those that terminate_later() has not ended yet.
Guarded<std::set<pid_t>>& unfinished() {
  static auto& children = *new Guarded<std::set<pid_t>>;  // needed to the very end
  [[maybe_unused]] static const int at_exit = std::atexit([] {
    const Deadline latest = after(kTidyUp);
    while (!unfinished().lock()->empty() && Clock::now() < latest) ::usleep(10'000);
    const auto left = unfinished().lock();
    for (const pid_t child : *left) {
      ::kill(-child, SIGKILL);
      signal_later_groups(child, SIGKILL);
    }
  });
  return children;
}

// In memory, to be read from its beginning. Unlike a pipe it needs nobody to write while
// the program reads, if it reads at all.
Descriptor file_with(std::string_view text) {
  Descriptor file(::memfd_create("input", MFD_CLOEXEC));
  if (!file) fail("memfd_create");
  write_all(file.get(), text);
  if (::lseek(file.get(), 0, SEEK_SET) != 0) fail("lseek");
  return file;
}

// Makes the pipe large enough, so that nobody has to read yet.
void write_ahead(const Pipe& pipe, std::string_view text) {
  const int to = pipe.write.get();
  if (std::cmp_less(::fcntl(to, F_GETPIPE_SZ), text.size()) &&
      ::fcntl(to, F_SETPIPE_SZ, static_cast<int>(text.size())) < 0) {
    fail("F_SETPIPE_SZ");
  }
  write_all(to, text);
}

// The system keeps an ended program in its list until somebody does that.
void collect_later(pid_t id) {
  try {
    const CancelShield shield;
    spawn([id] { ::waitpid(id, nullptr, 0); }).abandon();
  } catch (const std::system_error&) {
    // No thread to be had: it stays there until we end.
  }
}

struct Unfinished {
  explicit Unfinished(Child it) : id(it.id()), child(std::move(it)) {
    unfinished().lock()->insert(id);
  }
  Unfinished(const Unfinished&) = delete;
  Unfinished& operator=(const Unfinished&) = delete;
  ~Unfinished() {
    child.reset();
    unfinished().lock()->erase(id);
  }

  const pid_t id;
  std::optional<Child> child;
};

}  // namespace

std::string ExitStatus::describe() const {
  if (signal == 0) return "exit status: " + std::to_string(code);
  const char* const name = ::sigabbrev_np(signal);
  return "signal: " + std::to_string(signal) + (name ? std::string(" (SIG") + name + ")" : "");
}

Child::Child(const Command& command) : cage_(command.cage) {
  hear_of_ends();
  Pipe in, out, err;
  if (command.pipe_input) {
    in = make_pipe();
    write_ahead(in, command.input);
  } else if (!command.input.empty()) {
    in.read = file_with(command.input);
  }
  if (command.pipe_output) out = make_pipe();
  if (command.pipe_errors) err = make_pipe();
  std::array<int, 3> streams = {in.read.get(),
                                command.pipe_output ? out.write.get() : command.write_to,
                                command.pipe_errors            ? err.write.get()
                                : command.write_errors_to >= 0 ? command.write_errors_to
                                                               : command.write_to};
  Descriptor window;
  if (command.terminal) {
    terminal = open_terminal(*command.terminal);
    window = other_side(terminal);
    if (!window) fail("TIOCGPTPEER");
    streams.fill(window.get());
  }
  id_ = start_program(command, streams);
  if (command.never_outlives_us) kept_.emplace(id_);
  process_ = Descriptor(static_cast<int>(::syscall(SYS_pidfd_open, id_, 0)));
  if (!process_) {
    const int error = errno;
    ::kill(-id_, SIGKILL);
    ::waitpid(id_, nullptr, 0);
    errno = error;
    fail("pidfd_open");
  }
  input = std::move(in.write);
  output = std::move(out.read);
  errors = std::move(err.read);
}

// Only here is the program's end collected. Until then the system keeps its id, so
// that no signal for the group can reach strangers.
Child::~Child() {
  if (!process_) return;
  const auto ends_within = [&](int milliseconds) {
    pollfd process{process_.get(), POLLIN, 0};
    return ::poll(&process, 1, milliseconds) > 0;
  };
  const bool runs = !ends_within(0);
  if (runs && !was_asked_) {
    terminate_later(std::move(*this));
    return;
  }
  if (runs || !spare_the_rest_) ::kill(-id_, SIGKILL);
  // Looking for them takes too long to do it behind every program that ended by itself.
  if (runs) signal_later_groups(id_, SIGKILL);
  if (ends_within(1000)) {
    ::waitpid(id_, nullptr, 0);
    return;
  }
  collect_later(id_);  // even a killed process can hang in the system
}

bool Child::has_ended() {
  if (status_) return true;
  siginfo_t end{};
  if (::waitid(P_PID, static_cast<id_t>(id_), &end, WEXITED | WNOHANG | WNOWAIT) != 0) {
    fail("waitid");
  }
  if (end.si_pid == 0) return false;
  status_ =
      end.si_code == CLD_EXITED ? ExitStatus{end.si_status, 0} : ExitStatus{-1, end.si_status};
  return true;
}

ExitStatus Child::wait() {
  input.close();
  while (!has_ended()) wait_for(end());
  return *status_;
}

bool Child::session_is_alive() { return !has_ended() || has_living_member(id_); }

void Child::signal_session(int signal) {
  if (::kill(-id_, signal) != 0 && errno != ESRCH) fail("kill");
  signal_later_groups(id_, signal);
}

Child::Ending Child::terminate(Duration grace, int request) {
  if (!session_is_alive()) return Ending::already_exited;
  was_asked_ = true;
  signal_session(request);
  return await_end(after(grace));
}

Child::Ending Child::await_end(Deadline latest) {
  // A database waits for its clients until it is told again, and then in this way. That may break
  // off what others do to tidy up, so it comes late.
  std::optional<Deadline> next = latest - (latest - Clock::now()) / 4;
  while (session_is_alive()) {
    if (Clock::now() >= latest) {
      signal_session(SIGKILL);
      wait();
      return Ending::forced;
    }
    if (next && Clock::now() >= *next) {
      signal_session(SIGINT);
      next.reset();
    }
    // Nothing tells us of the ends of its own children.
    constexpr auto kNextLook = std::chrono::milliseconds(20);
    if (has_ended()) {
      sleep_for(kNextLook);
    } else {
      wait_any(end(), at(next.value_or(latest)));
    }
  }
  return Ending::graceful;
}

void Child::hang_up(Duration grace) {
  spare_the_rest();
  terminal.close();
  if (has_ended() || wait_any(end(), at(after(grace))).index() == 0) return;
  ::kill(id_, SIGKILL);
  wait();
  signal_session(SIGHUP);  // as a shell that isn't killed does with its jobs
}

void Child::leave(Child child) {
  const Descriptor process = std::move(child.process_);  // so nothing happens when it's dropped
  collect_later(child.id_);
}

void Child::terminate_later(Child child, Duration grace, int request) {
  const Deadline latest = after(grace);
  try {
    child.was_asked_ = true;
    child.signal_session(request);
    for (const Deadline soon = after(std::chrono::milliseconds(50)); Clock::now() < soon;) {
      pollfd process{child.process_.get(), POLLIN, 0};
      ::poll(&process, 1, 10);
      if (!child.session_is_alive()) return;
      if (process.revents != 0) ::usleep(5'000);  // only what it has started is left
    }
    // Not to be cancelled with whoever had no time.
    const CancelShield shield;
    spawn([it = std::make_unique<Unfinished>(std::move(child)), latest] {
      it->child->await_end(latest);
    }).abandon();
  } catch (const std::system_error&) {
    // It isn't ours to end, or there is no thread to be had: dropping the child has killed it.
  }
}

}  // namespace brask
