#include "base/process/process_group.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <functional>
#include <optional>
#include <set>
#include <system_error>

#include "base/async/descriptor.h"
#include "base/files/read_file.h"

namespace brask {

namespace {

struct Status {
  char state = 0;
  pid_t parent = 0;
  pid_t group = 0;
  pid_t session = 0;
  std::int64_t started = 0;  // in ticks since the start of the system

  bool alive() const { return state != 'Z'; }
};

// Of the process with that directory in /proc; nothing when there is none.
std::optional<Status> status_of(const std::filesystem::path& directory) {
  const Descriptor file(::open((directory / "stat").c_str(), O_RDONLY | O_CLOEXEC));
  std::array<char, 512> text{};
  if (!file || ::read(file.get(), text.data(), text.size() - 1) <= 0) return std::nullopt;
  // "12 (name) S 1 12 …": the name may hold anything; state, parent, group and session follow, and
  // after 15 others when it was started.
  const char* const name_end = std::strrchr(text.data(), ')');
  Status status;
  if (!name_end ||
      std::sscanf(
          name_end, ") %c %d %d %d %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %*s %ld",
          &status.state, &status.parent, &status.group, &status.session, &status.started) != 5) {
    return std::nullopt;
  }
  return status;
}

std::set<pid_t> living_groups(pid_t session) {
  std::set<pid_t> groups;
  std::error_code error;
  for (const auto& process : std::filesystem::directory_iterator("/proc", error)) {
    const auto status = status_of(process.path());
    if (status && status->session == session && status->alive()) groups.insert(status->group);
  }
  return groups;
}

// All others that are meant. `is_meant` gets their directories in "/proc".
void kill_all(const std::function<bool(const std::filesystem::path& process)>& is_meant,
              int signal = SIGKILL) {
  std::set<pid_t> killed = {::getpid(), 0};
  // What was started while we looked is there at the next look.
  for (bool more = true; more;) {
    more = false;
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator("/proc", error)) {
      const pid_t process = std::atoi(entry.path().filename().c_str());
      if (killed.contains(process) || !is_meant(entry.path())) continue;
      ::kill(process, signal);
      killed.insert(process);
      more = true;
    }
  }
}

// Each variable has a zero byte before it and one behind it. Who is just becoming another program
// has none for a moment.
std::string environment_of(const std::filesystem::path& process) {
  std::string all;
  std::error_code error;
  for (int tries = 0; tries < 5; ++tries) {
    all = readable_file(process / "environ").value_or("");
    const bool is_program = !std::filesystem::read_symlink(process / "exe", error).empty();
    if (!all.empty() || !is_program) break;
    ::usleep(1'000);
  }
  return '\0' + all;
}

}  // namespace

void kill_writers_to(int file, int signal) {
  struct stat wanted;
  if (::fstat(file, &wanted) != 0) return;
  kill_all(
      [&](const std::filesystem::path& process) {
        return std::ranges::any_of(std::array{"fd/1", "fd/2"}, [&](const char* stream) {
          struct stat status;
          return ::stat((process / stream).c_str(), &status) == 0 &&
                 status.st_dev == wanted.st_dev && status.st_ino == wanted.st_ino;
        });
      },
      signal);
}

std::vector<MarkedProcess> processes_with(const std::string& variable) {
  const std::string wanted = '\0' + variable + '=';
  const double now = static_cast<double>(std::time(nullptr));
  const double since_start = std::atof(read_file("/proc/uptime").value_or("").c_str());
  const double ticks = static_cast<double>(::sysconf(_SC_CLK_TCK));
  std::vector<MarkedProcess> found;
  std::error_code error;
  for (const auto& entry : std::filesystem::directory_iterator("/proc", error)) {
    const pid_t id = std::atoi(entry.path().filename().c_str());
    if (id == 0) continue;
    const std::string all = environment_of(entry.path());
    const std::size_t at = all.find(wanted);
    const auto status = at == all.npos ? std::nullopt : status_of(entry.path());
    if (!status || !status->alive()) continue;
    const double started = now - since_start + static_cast<double>(status->started) / ticks;
    found.push_back({id, status->session, all.c_str() + at + wanted.size(),
                     static_cast<std::int64_t>(started)});
  }
  std::ranges::stable_sort(found, {}, &MarkedProcess::started_at);
  return found;
}

void kill_those_with(const std::string& variable, const std::string& value) {
  const std::string wanted = '\0' + variable + '=' + value + '\0';
  kill_all([&](const std::filesystem::path& process) {
    return environment_of(process).find(wanted) != std::string::npos;
  });
}

bool is_alive(pid_t process) {
  if (process <= 0) return false;  // kill() would take it for a group
  if (::kill(process, 0) != 0 && errno != EPERM) return false;
  const auto status = status_of("/proc/" + std::to_string(process));
  return !status || status->alive();
}

bool has_orphan(pid_t session) {
  std::set<pid_t> members, parents;
  std::error_code error;
  for (const auto& process : std::filesystem::directory_iterator("/proc", error)) {
    const auto status = status_of(process.path());
    if (!status || status->session != session || !status->alive()) continue;
    const pid_t id = std::atoi(process.path().filename().c_str());
    members.insert(id);
    if (id != session) parents.insert(status->parent);
  }
  return !std::ranges::includes(members, parents);
}

bool has_living_member(pid_t session) { return !living_groups(session).empty(); }

void signal_later_groups(pid_t session, int signal) {
  std::set<pid_t> signalled = {session};
  // What was made while we looked is there at the next look.
  for (bool more = true; more;) {
    more = false;
    for (const pid_t group : living_groups(session)) {
      if (!signalled.insert(group).second) continue;
      ::kill(-group, signal);
      more = true;
    }
  }
}

}  // namespace brask
