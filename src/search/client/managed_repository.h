// ManagedRepository: for tests, a repository with a commit, and the server that clients start
// for it.
#pragma once

#include <signal.h>
#include <stdlib.h>
#include <sys/wait.h>

#include <algorithm>
#include <filesystem>
#include <string>

#include "base/files/read_file.h"
#include "base/git/test_repository.h"
#include "search/protocol/requests.h"
#include "search/server/state_file.h"

namespace brask::search {

class ManagedRepository : public TestRepository {
 public:
  ManagedRepository() {
    write("a.txt", "alpha\nbeta alpha\n");
    write("b.txt", "beta\n");
    commit();
    use_program(
        "exec '" +
        std::filesystem::read_symlink("/proc/self/exe").replace_filename("quarrix").string() +
        "' \"$@\"");
  }
  // The server goes with its repository.
  ~ManagedRepository() {
    if (std::filesystem::exists(state_file())) signal_server(SIGKILL);
  }

  // What is started as the server from now on.
  void use_program(const std::string& script) const {
    const std::filesystem::path program = *this / "../server";
    std::ofstream(program) << "#!/bin/sh\necho >>'" << starts_file().string() << "'\n" << script;
    std::filesystem::permissions(program, std::filesystem::perms::owner_all);
    ::setenv("QUARRIX_DAEMON_BIN", program.c_str(), 1);
  }
  std::size_t starts() const {
    const auto lines = read_file(starts_file()).value_or("");
    return static_cast<std::size_t>(std::ranges::count(lines, '\n'));
  }

  std::filesystem::path state_file() const {
    return *this / ".quarrix-index-engine/daemon-state.json";
  }
  // Returns when a server that is to stop or to end has done so.
  void signal_server(int signal) const {
    const auto server = static_cast<pid_t>(read_state_file(state_file()).pid);
    ::kill(server, signal);
    if (signal != SIGCONT) ::waitpid(server, nullptr, WUNTRACED);
  }

  protocol::OpenRepoParams params() const { return {.repo_path = path()}; }

 private:
  std::filesystem::path starts_file() const { return *this / "../starts"; }
};

}  // namespace brask::search
