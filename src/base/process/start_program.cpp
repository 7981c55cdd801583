#include "base/process/start_program.h"

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <unistd.h>

#include <cerrno>
#include <string>
#include <system_error>
#include <vector>

#include "base/async/descriptor.h"
#include "base/async/own_thread.h"
#include "base/async/wait.h"
#include "base/process/cage.h"
#include "base/process/find_program.h"
#include "base/process/program_file.h"

namespace brask {

namespace {

// The library's calls return their error instead of setting errno.
void check(int error, const std::string& what) {
  if (error != 0) throw std::system_error(error, std::generic_category(), what);
}

// How the child's side is to be laid out before the program runs.
class Plan {
 public:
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
  Plan(const Plan&) = delete;
  Plan& operator=(const Plan&) = delete;
  ~Plan() {
    posix_spawn_file_actions_destroy(&actions_);
    posix_spawnattr_destroy(&attributes_);
  }

  // As start_program() has them.
  void use_streams(const std::array<int, 3>& streams) {
    for (const int number : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
      const auto index = static_cast<std::size_t>(number);
      if (streams[index] < 0) {
        if (number != STDERR_FILENO) open(number, "/dev/null");
        continue;
      }
      // When we were started without standard streams, ours may have their numbers.
      moved_[index] = Descriptor(::fcntl(streams[index], F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
      if (!moved_[index]) check(errno, "fcntl");
      use(moved_[index].get(), number);
    }
  }
  // The first terminal that a new session opens by its name is its own, with job control and
  // all that.
  void use_terminal(const std::string& name) {
    open(STDIN_FILENO, name.c_str());
    use(STDIN_FILENO, STDOUT_FILENO);
    use(STDIN_FILENO, STDERR_FILENO);
  }
  // Whatever we have open beyond the three streams stays with us, also what we
  // were started with.
  void keep_other_files() {
    check(posix_spawn_file_actions_addclosefrom_np(&actions_, STDERR_FILENO + 1), "posix_spawn");
  }
  void change_to(const std::string& directory) {
    check(posix_spawn_file_actions_addchdir_np(&actions_, directory.c_str()), "posix_spawn");
  }

  // Gives the error.
  int start(pid_t& id, const std::string& program, std::vector<std::string>& arguments,
            std::vector<std::string>& environment) const {
    return ::posix_spawn(&id, program.c_str(), &actions_, &attributes_, pointers(arguments).data(),
                         pointers(environment).data());
  }

 private:
  void use(int descriptor, int number) {
    check(posix_spawn_file_actions_adddup2(&actions_, descriptor, number), "posix_spawn");
  }
  void open(int number, const char* path) {
    check(posix_spawn_file_actions_addopen(&actions_, number, path, O_RDWR, 0), "posix_spawn");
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

}  // namespace

pid_t start_program(const Command& command, const std::array<int, 3>& streams,
                    const std::string& terminal, const Environment& more) {
  std::vector<std::string> arguments = {command.program};
  arguments.insert(arguments.end(), command.arguments.begin(), command.arguments.end());
  auto environment = environment_of(command, more);
  check_texts({command.directory}, command.program);
  check_texts(arguments, command.program);
  check_texts(environment, command.program);
  const std::string program = locate(command);

  Plan plan;
  if (terminal.empty()) {
    plan.use_streams(streams);
  } else {
    plan.use_terminal(terminal);
  }
  plan.keep_other_files();
  if (!command.directory.empty()) plan.change_to(command.directory);

  pid_t id = 0;
  const auto start = [&](const std::string& program) {
    int error = 0;
    const auto begin = [&] { error = plan.start(id, program, arguments, environment); };
    if (!command.cage) {
      begin();
      return error;
    }
    // Whatever a thread starts is in its cage, and no thread gets out again.
    on_own_thread([&] {
      command.cage->enter();
      begin();
    });
    return error;
  };
  int error = start(program);
  // If we have just written the program, a child that is being started at this moment
  // may still hold the file open.
  for (const Deadline soon = after(std::chrono::seconds(1));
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
