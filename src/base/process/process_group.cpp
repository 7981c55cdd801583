/*
 * Reads the state of processes from /proc and signals those that belong together, by session, by
 * an environment variable or by the file they write to. Questions about life and membership rest
 * on status_of(): a zombie has a status but isn't counted as living. As /proc changes while it is
 * read, a process that vanishes between two steps is passed over, and the functions that signal
 * look again until a pass finds nobody new or their time is up.
 */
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
#include <functional>
#include <map>
#include <system_error>

#include "base/async/descriptor.h"
#include "base/files/entries_in.h"
#include "base/files/is_within.h"
#include "base/files/read_file.h"
#include "base/process/child.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"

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
  // One byte is left free, so that the text ends in a zero for strrchr() and sscanf().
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

std::map<pid_t, Status> living_members(pid_t session) {
  std::map<pid_t, Status> members;
  for (const std::filesystem::path& process : entries_in("/proc")) {
    const auto status = status_of(process);
    if (!status || status->session != session || !status->alive()) continue;
    members.emplace(std::atoi(process.filename().c_str()), *status);
  }
  return members;
}

// Each variable has a zero byte before it and one behind it. Who is just becoming another program
// has none for a moment.
std::string environment_of(const std::filesystem::path& process) {
  std::string all;
  std::error_code error;
  for (int tries = 0; tries < 5; ++tries) {
    all = readable_file(process / "environ").value_or("");
    // A process without a readable program, such as a thread of the kernel, isn't waited for: its
    // environment would stay empty.
    const bool is_program = !std::filesystem::read_symlink(process / "exe", error).empty();
    if (!all.empty() || !is_program) break;
    ::usleep(1'000);
  }
  return '\0' + all;
}

}  // namespace

void kill_writers_to(int file, int signal) {
  struct stat wanted, status;
  if (::fstat(file, &wanted) != 0) return;
  // Ourselves, and the 0 that atoi() makes of "self" and "sys": kill() with 0 would signal our
  // whole group.
  std::set<pid_t> killed = {::getpid(), 0};
  // What was started while we looked is there at the next look.
  for (bool more = true; more;) {
    more = false;
    for (const std::filesystem::path& process : entries_in("/proc")) {
      // Compared by device and inode, so a pipe, which has no path, is recognised as well.
      const bool writes = std::ranges::any_of(std::array{"fd/1", "fd/2"}, [&](const char* stream) {
        return ::stat((process / stream).c_str(), &status) == 0 && status.st_dev == wanted.st_dev &&
               status.st_ino == wanted.st_ino;
      });
      const pid_t id = std::atoi(process.filename().c_str());
      // Each is signalled once, so a process that survives the signal doesn't keep the loop going.
      if (!writes || !killed.insert(id).second) continue;
      ::kill(id, signal);
      more = true;
    }
  }
}

std::map<std::filesystem::path, std::string> files_being_written(
    const std::filesystem::path& folder) {
  constexpr std::string_view kFlags = "flags:";  // in octal digits
  std::map<std::filesystem::path, std::string> files;
  for (const std::filesystem::path& process : entries_in("/proc")) {
    const pid_t id = std::atoi(process.filename().c_str());
    if (id == 0 || id == ::getpid()) continue;
    for (const std::filesystem::path& it : entries_in(process / "fd")) {
      std::error_code closed;
      const std::filesystem::path file = std::filesystem::read_symlink(it, closed);
      if (closed || !is_within(file, folder)) continue;
      const std::string about = readable_file(process / "fdinfo" / it.filename()).value_or("");
      const std::size_t at = about.find(kFlags);
      if (at == about.npos) continue;
      const auto flags = std::strtoul(about.c_str() + at + kFlags.size(), nullptr, 8);
      if ((flags & O_ACCMODE) == O_RDONLY) continue;
      // emplace() keeps the first entry: of several programs that write to one file, the one met
      // first is named.
      files.emplace(file, trim(readable_file(process / "comm").value_or("")));
    }
  }
  return files;
}

std::vector<MarkedProcess> processes_with(const std::string& variable) {
  // With the zero byte in front, "MARK=" isn't found inside "MY_MARK=". environment_of() puts one
  // before the first variable too.
  const std::string wanted = '\0' + variable + '=';
  const double now = static_cast<double>(now_ms()) / 1000;
  const double since_start = std::atof(read_file("/proc/uptime").value_or("").c_str());
  const double ticks = static_cast<double>(::sysconf(_SC_CLK_TCK));
  std::vector<MarkedProcess> found;
  for (const std::filesystem::path& entry : entries_in("/proc")) {
    const pid_t id = std::atoi(entry.filename().c_str());
    if (id == 0) continue;
    const std::string all = environment_of(entry);
    const std::size_t at = all.find(wanted);
    const auto status = at == all.npos ? std::nullopt : status_of(entry);
    if (!status || !status->alive()) continue;
    // The start of the system plus the time from there: with now 1000, 400 seconds up, and 25000
    // ticks at 100 a second, 1000 - 400 + 250 = 850.
    const double started = now - since_start + static_cast<double>(status->started) / ticks;
    found.push_back(
        {id, status->parent, status->session, all.c_str() + at + wanted.size(), started});
  }
  std::ranges::stable_sort(found, {}, &MarkedProcess::started_at);
  return found;
}

std::optional<std::int64_t> end_marked(const std::string& variable,
                                       const std::function<bool(const MarkedProcess&)>& is_meant) {
  constexpr auto kNextLook = std::chrono::milliseconds(20);
  const auto left = [&] {
    auto all = processes_with(variable);
    std::erase_if(all, [&](const MarkedProcess& it) { return !is_meant(it); });
    return all;
  };
  const auto begun = left();
  if (begun.empty()) return std::nullopt;
  // Each signal gets up to kTidyUp. The second round starts with an empty set, so whoever is still
  // there is killed at its first look, also those that were spared before.
  for (const int signal : {SIGTERM, SIGKILL}) {
    std::set<pid_t> known;
    for (const Deadline latest = after(kTidyUp); Clock::now() < latest; sleep_for(kNextLook)) {
      const auto all = left();
      // Who knows that it has to end looks after what it starts from then on.
      const std::set<pid_t> before = known;
      for (const MarkedProcess& it : all) {
        // Say 10 and 11 are there at first: both are signalled. If 12 turns up later as a child of
        // 10 it is spared, but 13 with an unknown parent is signalled.
        if (known.insert(it.id).second && !before.contains(it.parent)) ::kill(it.id, signal);
      }
      if (all.empty()) break;
    }
  }
  return static_cast<std::int64_t>(begun.front().started_at);
}

bool is_alive(pid_t process) {
  if (process <= 0) return false;  // kill() would take it for a group
  // EPERM means that it exists but belongs to somebody else.
  if (::kill(process, 0) != 0 && errno != EPERM) return false;
  const auto status = status_of("/proc/" + std::to_string(process));
  // There, but its status can't be read: that counts as alive.
  return !status || status->alive();
}

bool has_orphan(pid_t session) {
  const auto members = living_members(session);
  return std::ranges::any_of(members, [&](const auto& it) {
    // The leader's parent is outside anyway. For another member this means that its starter has
    // ended and it was handed on.
    return it.first != session && !members.contains(it.second.parent);
  });
}

bool has_living_member(pid_t session) { return !living_members(session).empty(); }

std::string work_of(pid_t session) {
  std::string times;
  for (const auto& [id, first] : living_members(session)) {
    for (const auto& thread : entries_in("/proc/" + std::to_string(id) + "/task")) {
      // S is a sleep that a signal can end. A thread that runs or waits for a disk makes the
      // answer empty.
      if (const auto now = status_of(thread); now && now->state != 'S') return "";
      times += readable_file(thread / "schedstat").value_or("");
    }
  }
  return times;
}

void signal_later_groups(pid_t session, int signal) {
  // The first group has the number of the session, so it counts as done. With groups 10, 14, 14
  // and 20 in session 10, groups 14 and 20 get the signal once each.
  std::set<pid_t> signalled = {session};
  // What was made while we looked is there at the next look.
  for (bool more = true; more;) {
    more = false;
    for (const auto& [id, status] : living_members(session)) {
      if (!signalled.insert(status.group).second) continue;
      ::kill(-status.group, signal);
      more = true;
    }
  }
}

}  // namespace brask
