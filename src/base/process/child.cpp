#include "base/process/child.h"

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cctype>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <memory>
#include <sstream>
#include <system_error>
#include <utility>

#include "base/async/task.h"
#include "base/process/find_program.h"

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
    posix_spawnattr_setpgroup(&attributes_, 0);
    posix_spawnattr_setflags(
        &attributes_, POSIX_SPAWN_SETPGROUP | POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK);
  }
  Plan(const Plan&) = delete;
  Plan& operator=(const Plan&) = delete;
  ~Plan() {
    posix_spawn_file_actions_destroy(&actions_);
    posix_spawnattr_destroy(&attributes_);
  }

  void use(const Descriptor& end, int number) {
    check(posix_spawn_file_actions_adddup2(&actions_, end.get(), number), "posix_spawn");
  }
  void use_nothing(int number) {
    check(posix_spawn_file_actions_addopen(&actions_, number, "/dev/null", O_RDWR, 0),
          "posix_spawn");
  }
  // Whatever we have open beyond the three streams stays with us, also what we
  // were started with.
  void keep_other_files() {
    check(posix_spawn_file_actions_addclosefrom_np(&actions_, STDERR_FILENO + 1), "posix_spawn");
  }
  void change_to(const std::string& directory) {
    check(posix_spawn_file_actions_addchdir_np(&actions_, directory.c_str()), "posix_spawn");
  }

  pid_t start(const std::string& program, char* const* arguments, char* const* environment) {
    pid_t id = 0;
    check(::posix_spawn(&id, program.c_str(), &actions_, &attributes_, arguments, environment),
          program);
    return id;
  }

 private:
  posix_spawnattr_t attributes_;
  posix_spawn_file_actions_t actions_;
};

// Pointers to the texts, with the null at the end that the system wants.
std::vector<char*> pointers(std::vector<std::string>& texts) {
  std::vector<char*> pointers;
  for (auto& text : texts) pointers.push_back(text.data());
  pointers.push_back(nullptr);
  return pointers;
}

std::vector<std::string> environment_with(const std::map<std::string, std::string>& changes) {
  std::vector<std::string> entries;
  for (char** entry = environ; *entry; ++entry) {
    const std::string_view text = *entry;
    if (!changes.contains(std::string(text.substr(0, text.find('='))))) entries.emplace_back(text);
  }
  for (const auto& [name, value] : changes) entries.push_back(name + "=" + value);
  return entries;
}

// Dead processes stay in their group until their parent collects them, which in a
// container may be never. They don't count as alive.
bool has_living_member(pid_t group) {
  std::error_code error;
  bool found = false;
  for (const auto& entry : std::filesystem::directory_iterator("/proc", error)) {
    if (!std::isdigit(entry.path().filename().native().front())) continue;
    std::ifstream file(entry.path() / "stat");
    std::string stat;
    std::getline(file, stat, '\0');
    // "12 (name) S 1 12 …": the name may hold anything; state, parent and group follow.
    const auto name_end = stat.rfind(')');
    if (name_end == std::string::npos) continue;
    found = true;
    std::istringstream rest(stat.substr(name_end + 1));
    char state = 0;
    pid_t parent = 0, member_of = 0;
    if (rest >> state >> parent >> member_of && member_of == group && state != 'Z') return true;
  }
  return !found;  // without /proc we can't tell
}

std::string locate(const Command& command) {
  const auto path = command.environment.find("PATH");
  const auto directories =
      split_search_path(path == command.environment.end() ? own_search_path() : path->second);
  const auto found = find_program(command.program, directories);
  // A path that isn't there, or no program, gets its error from the system.
  if (!found && command.program.find('/') == std::string::npos) check(ENOENT, command.program);
  return found ? found->string() : command.program;
}

}  // namespace

Child::Child(const Command& command) {
  Plan plan;
  std::array<Descriptor, 3> their_ends;
  const auto connect = [&](bool piped, int number, Descriptor& ours) {
    if (piped) {
      auto [read, write] = make_pipe();
      ours = std::move(number == STDIN_FILENO ? write : read);
      their_ends[static_cast<std::size_t>(number)] =
          std::move(number == STDIN_FILENO ? read : write);
      plan.use(their_ends[static_cast<std::size_t>(number)], number);
    } else if (number != STDERR_FILENO) {
      plan.use_nothing(number);
    }
  };
  connect(command.pipe_input, STDIN_FILENO, input);
  connect(command.pipe_output, STDOUT_FILENO, output);
  connect(command.pipe_errors, STDERR_FILENO, errors);
  plan.keep_other_files();
  const std::string program = locate(command);
  if (!command.directory.empty()) plan.change_to(command.directory);

  std::vector<std::string> arguments = {command.program};
  arguments.insert(arguments.end(), command.arguments.begin(), command.arguments.end());
  auto environment = environment_with(command.environment);
  id_ = plan.start(program, pointers(arguments).data(), pointers(environment).data());

  process_ = Descriptor(static_cast<int>(::syscall(SYS_pidfd_open, id_, 0)));
  if (!process_) {
    const int error = errno;
    ::kill(-id_, SIGKILL);
    ::waitpid(id_, nullptr, 0);
    check(error, "pidfd_open");
  }
}

Child::Child(Child&& other) noexcept
    : input(std::move(other.input)),
      output(std::move(other.output)),
      errors(std::move(other.errors)),
      id_(std::exchange(other.id_, 0)),
      process_(std::move(other.process_)),
      status_(other.status_),
      gone_(other.gone_),
      spare_the_rest_(other.spare_the_rest_) {}

Child::~Child() {
  if (id_ == 0) return;
  const bool ended = has_ended();
  if (!(ended && spare_the_rest_)) signal_group(SIGKILL);
  if (ended) return;
  // Even a killed process can hang in the system. Somebody has to collect it.
  constexpr auto kUsualDeath = std::chrono::seconds(1);
  const CancelShield shield;
  if (wait_any(end(), at(after(kUsualDeath))).index() == 0) {
    ::waitpid(id_, nullptr, 0);
  } else {
    spawn([id = id_] { ::waitpid(id, nullptr, 0); }).abandon();
  }
}

bool Child::has_ended() {
  if (status_) return true;
  int status = 0;
  if (::waitpid(id_, &status, WNOHANG) != id_) return false;
  status_ =
      WIFEXITED(status) ? ExitStatus{WEXITSTATUS(status), 0} : ExitStatus{-1, WTERMSIG(status)};
  group_is_alive();
  return true;
}

ExitStatus Child::wait() {
  input.close();
  while (!has_ended()) wait_for(end());
  return *status_;
}

bool Child::group_is_alive() {
  if (!gone_) gone_ = (::kill(-id_, 0) != 0 && errno != EPERM) || !has_living_member(id_);
  return !gone_;
}

void Child::signal_group(int signal) {
  if (!gone_ && ::kill(-id_, signal) != 0 && errno == ESRCH) gone_ = true;
}

Child::Ending Child::terminate(Duration grace) {
  if (has_ended() && !group_is_alive()) return Ending::already_over;
  signal_group(SIGTERM);
  const Deadline deadline = after(grace);
  for (;;) {
    const bool ended = has_ended();
    if (!group_is_alive()) {
      if (!ended) wait();
      return Ending::graceful;
    }
    if (Clock::now() >= deadline) break;
    sleep_for(std::chrono::milliseconds(20));
  }
  signal_group(SIGKILL);
  wait();
  return Ending::forced;
}

void Child::terminate_later(Child child, Duration grace) {
  // Not to be cancelled with whoever had no time.
  const CancelShield shield;
  spawn([child = std::make_shared<Child>(std::move(child)), grace] {
    child->terminate(grace);
  }).abandon();
}

}  // namespace brask
