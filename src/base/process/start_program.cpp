#include "base/process/start_program.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/ioctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>
#include <vector>

#include "base/async/descriptor.h"
#include "base/async/wait.h"
#include "base/process/cage.h"
#include "base/process/find_program.h"
#include "base/process/keeper.h"

#if __has_feature(thread_sanitizer)
// The sanitizer's own vfork() copies the process, which takes longer than most programs do.
extern "C" __attribute__((returns_twice)) pid_t __vfork();
#define vfork __vfork
#endif

namespace brask {

namespace {

void check(int error, const std::string& what) {
  if (error != 0) throw std::system_error(error, std::generic_category(), what);
}

// When we were started without standard streams, files of ours may have their numbers.
Descriptor move_up(int file) {
  Descriptor moved(::fcntl(file, F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
  if (!moved) check(errno, "fcntl");
  return moved;
}

// What a new process does before it is the program.
class Plan {
 public:
  // Streams are as start_program() has them.
  Plan(const Command& command, const std::array<int, 3>& streams) : command_(command) {
    for (const int number : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
      const auto index = static_cast<std::size_t>(number);
      if (streams[index] < 0 && number == STDERR_FILENO) continue;
      const Descriptor nothing(streams[index] < 0 ? ::open("/dev/null", O_RDWR | O_CLOEXEC) : -1);
      streams_[index] = move_up(nothing ? nothing.get() : streams[index]);
    }
  }

  // Gives the error. Only the new process enters a cage: whoever is in there may end all others
  // that are. And it leads its session before, which nobody leaves in there.
  int start(pid_t& id, const std::string& program, std::vector<std::string>& arguments,
            std::vector<std::string>& environment) const {
    const auto texts = pointers(arguments), variables = pointers(environment);
    Pipe failure = make_pipe();
    failure.write = move_up(failure.write.get());
    sigset_t all, before;
    sigfillset(&all);
    ::pthread_sigmask(SIG_SETMASK, &all, &before);  // no handler of ours runs in there
    const pid_t child = ::vfork();
    if (child == 0) {
      const int error =
          become(program.c_str(), texts.data(), variables.data(), failure.write.get());
      [[maybe_unused]] const auto told = ::write(failure.write.get(), &error, sizeof(error));
      ::_exit(1);
    }
    int error = child < 0 ? errno : 0;
    failure.write.close();
    if (error == 0 && ::read(failure.read.get(), &error, sizeof(error)) > 0) {
      ::waitpid(child, nullptr, 0);
      if (command_.never_outlives_us) tell_keeper("ends", child);
    }
    ::pthread_sigmask(SIG_SETMASK, &before, nullptr);
    id = child;
    return error;
  }

 private:
  // Gives the error. This process shares our memory until it is the program, so there are no more
  // than calls to the system.
  int become(const char* program, char* const* arguments, char* const* environment,
             int failure) const {
    // A session of its own is also a group. And it has no terminal but the one that it is given: a
    // program that asks for a password at ours would wait for ever, since nobody sees that.
    ::setsid();
    if (command_.never_outlives_us) tell_keeper("begins", ::getpid());
    // Up to here broken pipes are ignored, as we do; the program decides for itself.
    // Not by signal(): the thread sanitizer would note it for us, who share the memory.
    constexpr unsigned long kDefault[4] = {};  // as the system has it, with its set of signals
    for (int signal = 1; signal < NSIG; ++signal) {
      ::syscall(SYS_rt_sigaction, signal, kDefault, nullptr, sizeof(kDefault[0]));
    }
    for (const int number : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
      const Descriptor& stream = streams_[static_cast<std::size_t>(number)];
      if (stream && ::dup2(stream.get(), number) < 0) return errno;
    }
    // Its session gets job control there, and all that.
    if (command_.terminal && ::ioctl(STDIN_FILENO, TIOCSCTTY, 0) != 0) return errno;
    if (const int error = command_.cage ? command_.cage->enter() : 0) return error;
    // Whatever else we have open stays with us. Somebody may wait for the end of a pipe, and the
    // disk with the directory may not answer.
    ::close_range(STDERR_FILENO + 1, static_cast<unsigned>(failure) - 1, 0);
    ::close_range(static_cast<unsigned>(failure) + 1, ~0U, 0);
    if (!command_.directory.empty() && ::chdir(command_.directory.c_str()) != 0) return errno;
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

  const Command& command_;
  std::array<Descriptor, 3> streams_;
};

std::vector<std::string> environment_of(const Command& command) {
  Environment environment = command.environment;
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

pid_t start_program(const Command& command, const std::array<int, 3>& streams) {
  if (command.never_outlives_us) start_keeper();
  std::vector<std::string> arguments = {command.program};
  arguments.insert(arguments.end(), command.arguments.begin(), command.arguments.end());
  auto environment = environment_of(command);
  check_texts({command.directory}, command.program);
  check_texts(arguments, command.program);
  check_texts(environment, command.program);
  const std::string program = locate(command);

  const Plan plan(command, streams);
  pid_t id = 0;
  const auto start = [&](const std::string& program) {
    return plan.start(id, program, arguments, environment);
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
