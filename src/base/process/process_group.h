// Which processes are alive, and ending those that belong together. Dead ones that wait for
// their parent to collect them don't count: in a container that may be never.
#pragma once

#include <signal.h>
#include <sys/types.h>

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace brask {

bool is_alive(pid_t process);
bool has_living_member(pid_t session);
// Whether something goes on in the session that nobody there waits for, such as a server: who has
// started it is gone.
bool has_orphan(pid_t session);

// How long each thread of a session has worked. That stays the same as long as all of them wait for
// something else than a disk; it's empty when one doesn't.
std::string work_of(pid_t session);

// Signals the groups that were made in a session, as "timeout" and shells with job control
// make them, but not the first group, its leader's.
void signal_later_groups(pid_t session, int signal);

// Signals every other process whose output or errors go to that open file. It finds what left
// the session of the program that was started with it.
void kill_writers_to(int file, int signal = SIGKILL);

// The files below a folder, which has no links in its path, that another process has open for
// writing, as far as the user may know that; and what that program is called.
std::map<std::filesystem::path, std::string> files_being_written(
    const std::filesystem::path& folder);

// Every process that has that variable in the environment it was started with, the oldest first: a
// program and whatever it has started, also in other sessions.
struct MarkedProcess {
  pid_t id = 0;
  pid_t parent = 0;
  pid_t session = 0;
  std::string value;
  double started_at = 0;  // Unix time in seconds, to some 20 ms
};
std::vector<MarkedProcess> processes_with(const std::string& variable);

// Asks all processes to end that have the variable and are meant, and kills what is still there
// after `kTidyUp`. What they start to tidy up isn't asked. Returns when they have ended. Says since
// when the oldest has run, in Unix seconds; nothing when there was none.
std::optional<std::int64_t> end_marked(const std::string& variable,
                                       const std::function<bool(const MarkedProcess&)>& is_meant);

}  // namespace brask
