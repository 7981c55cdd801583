#include "base/process/start_program.h"

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>
#include <vector>

#include "base/async/descriptor.h"
#include "base/async/wait.h"
#include "base/process/cage.h"
#include "base/process/find_program.h"

namespace brask {

namespace {

// The library's calls return their error instead of setting errno.
void check(int error, const std::string& what) {
  if (error != 0) throw std::system_error(error, std::generic_category(), what);
}

// When we were started without standard streams, files of ours may have their numbers.
Descriptor move_up(int file) {
  Descriptor moved(::fcntl(file, F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
  if (!moved) check(errno, "fcntl");
  return moved;
}

// How the child's side is to be laid out before the program runs.
class Plan {
 public:
  // Streams and terminal are as start_program() has them.
  Plan(const std::array<int, 3>& streams, const std::string& terminal, const std::string& directory)
      : Plan() {
    terminal.empty() ? use_streams(streams) : use_terminal(terminal);
    // Whatever we have open beyond the three streams stays with us, also what we were started with.
    check(posix_spawn_file_actions_addclosefrom_np(&actions_, STDERR_FILENO + 1), "posix_spawn");
    directory_ = directory;
    if (directory.empty()) return;
    check(posix_spawn_file_actions_addchdir_np(&actions_, directory.c_str()), "posix_spawn");
  }
  Plan(const Plan&) = delete;
  Plan& operator=(const Plan&) = delete;
  ~Plan() {
    posix_spawn_file_actions_destroy(&actions_);
    posix_spawnattr_destroy(&attributes_);
  }

  // Gives the error.
  int start(pid_t& id, const std::string& program, std::vector<std::string>& arguments,
            std::vector<std::string>& environment) const {
    return ::posix_spawn(&id, program.c_str(), &actions_, &attributes_, pointers(arguments).data(),
                         pointers(environment).data());
  }

  // The same in a cage, but without a terminal. Only the new process enters it: whoever is in there
  // may end all others that are. And it leads its session before, which nobody leaves in there.
  int start_in(const Cage& cage, pid_t& id, const std::string& program,
               std::vector<std::string>& arguments, std::vector<std::string>& environment) const {
    const auto texts = pointers(arguments), variables = pointers(environment);
    Pipe failure = make_pipe();
    failure.write = move_up(failure.write.get());
    sigset_t all, before;
    sigfillset(&all);
    ::pthread_sigmask(SIG_SETMASK, &all, &before);  // no handler of ours runs in there
    const pid_t child = ::vfork();
    if (child == 0) {
      const int error = become(cage, program.c_str(), texts.data(), variables.data());
      [[maybe_unused]] const auto told = ::write(failure.write.get(), &error, sizeof(error));
      ::_exit(1);
    }
    int error = child < 0 ? errno : 0;
    ::pthread_sigmask(SIG_SETMASK, &before, nullptr);
    failure.write.close();
    if (error == 0 && ::read(failure.read.get(), &error, sizeof(error)) > 0) {
      ::waitpid(child, nullptr, 0);
    }
    id = child;
    return error;
  }

 private:
  Plan() {
    check(posix_spawnattr_init(&attributes_), "posix_spawn");
    check(posix_spawn_file_actions_init(&actions_), "posix_spawn");
    // We ignore broken pipes; the child decides for itself.
    sigset_t all, none;
    sigfillset(&all);
    sigemptyset(&none);
    posix_spawnattr_setsigdefault(&attributes_, &all);
    posix_spawnattr_setsigmask(&attributes_, &none);
    // A session of its own is also a group. And it has no terminal but the one that it is given:
    // a program that asks for a password at ours would wait for ever, since nobody sees that.
    posix_spawnattr_setflags(&attributes_,
                             POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK);
  }
  void use_streams(const std::array<int, 3>& streams) {
    for (const int number : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
      const auto index = static_cast<std::size_t>(number);
      if (streams[index] < 0 && number == STDERR_FILENO) continue;
      const Descriptor nothing(streams[index] < 0 ? ::open("/dev/null", O_RDWR | O_CLOEXEC) : -1);
      moved_[index] = move_up(nothing ? nothing.get() : streams[index]);
      use(moved_[index].get(), number);
    }
  }
  // The first terminal that a new session opens by its name is its own, with job control and
  // all that.
  void use_terminal(const std::string& name) {
    check(posix_spawn_file_actions_addopen(&actions_, STDIN_FILENO, name.c_str(), O_RDWR, 0),
          "posix_spawn");
    use(STDIN_FILENO, STDOUT_FILENO);
    use(STDIN_FILENO, STDERR_FILENO);
  }
  void use(int descriptor, int number) {
    check(posix_spawn_file_actions_adddup2(&actions_, descriptor, number), "posix_spawn");
  }

  // Gives the error. This process shares our memory until it is the program, so there are no more
  // than calls to the system.
  int become(const Cage& cage, const char* program, char* const* arguments,
             char* const* environment) const {
    ::setsid();
    for (int signal = 1; signal < NSIG; ++signal) ::signal(signal, SIG_DFL);
    for (const int number : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
      const Descriptor& stream = moved_[static_cast<std::size_t>(number)];
      if (stream && ::dup2(stream.get(), number) < 0) return errno;
    }
    ::close_range(STDERR_FILENO + 1, ~0U, CLOSE_RANGE_CLOEXEC);
    if (!directory_.empty() && ::chdir(directory_.c_str()) != 0) return errno;
    if (const int error = cage.enter()) return error;
    sigset_t none;
    sigemptyset(&none);
    ::sigprocmask(SIG_SETMASK, &none, nullptr);
    ::execve(program, arguments, environment);
    return errno;
  }

  // With the null at the end that the system wants.
  static std::vector<char*> pointers(std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    for (auto& text : texts) pointers.push_back(text.data());
    pointers.push_back(nullptr);
    return pointers;
  }

  posix_spawnattr_t attributes_;
  posix_spawn_file_actions_t actions_;
  std::array<Descriptor, 3> moved_;
  std::string directory_;
};

std::vector<std::string> environment_of(const Command& command, const Environment& more) {
  Environment environment = more;
  environment.insert(command.environment.begin(), command.environment.end());
  if (command.inherit_environment) environment.merge(own_environment());
  std::vector<std::string> entries;
  for (const auto& [name, value] : environment) entries.push_back(name + "=" + value);
  return entries;
}

// The system would take a text with a zero byte for a shorter one.
void check_texts(const std::vector<std::string>& texts, const std::string& what) {
  for (const auto& text : texts) {
    if (text.find('\0') != std::string::npos) check(EINVAL, what);
  }
}

}  // namespace

std::string locate(const Command& command) {
  // A path is the system's business, seen from the child's directory.
  if (command.program.find('/') != std::string::npos) return command.program;
  const auto path = command.environment.find("PATH");
  const auto found = find_program(
      command.program,
      split_search_path(path == command.environment.end() ? own_search_path() : path->second));
  if (!found) check(ENOENT, command.program);
  return std::filesystem::absolute(*found);
}

pid_t start_program(const Command& command, const std::array<int, 3>& streams,
                    const std::string& terminal, const Environment& more) {
  std::vector<std::string> arguments = {command.program};
  arguments.insert(arguments.end(), command.arguments.begin(), command.arguments.end());
  auto environment = environment_of(command, more);
  check_texts({command.directory}, command.program);
  check_texts(arguments, command.program);
  check_texts(environment, command.program);
  const std::string program = locate(command);

  const Plan plan(streams, terminal, command.directory);
  pid_t id = 0;
  const auto start = [&](const std::string& program) {
    return command.cage ? plan.start_in(*command.cage, id, program, arguments, environment)
                        : plan.start(id, program, arguments, environment);
  };
  int error = start(program);
  // If we have just written the program, a child that is being started at this moment
  // may still hold the file open, on a busy machine for some seconds.
  for (const Deadline soon = after(std::chrono::seconds(10));
       error == ETXTBSY && Clock::now() < soon;) {
    sleep_for(std::chrono::milliseconds(2));
    error = start(program);
  }
  // A script that doesn't say what runs it is the shell's.
  if (error == ENOEXEC && is_text_file(std::filesystem::path(command.directory) / program)) {
    arguments.front() = program;
    arguments.insert(arguments.begin(), "sh");
    error = start("/bin/sh");
  }
  if (error != 0 && !command.directory.empty() && ::access(command.directory.c_str(), X_OK) != 0) {
    check(error, command.directory);
  }
  check(error, command.program);
  return id;
}

}  // namespace brask
