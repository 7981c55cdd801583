// OtherProcess: for tests that need a second process.
#pragma once

#include <signal.h>
#include <spawn.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <string>
#include <system_error>
#include <vector>

#include "base/async/descriptor.h"

namespace brask {

// This test program once more, running one test alone, whose name begins with
// DISABLED_ so that it never runs by itself. It ends, by SIGKILL, with its owner.
class OtherProcess {
 public:
  OtherProcess(const std::string& test, const std::filesystem::path& argument) {
    Pipe pipe = make_pipe();
    posix_spawn_file_actions_t actions;
    ::posix_spawn_file_actions_init(&actions);
    ::posix_spawn_file_actions_adddup2(&actions, pipe.write.get(), kReports);
    std::string program = std::filesystem::read_symlink("/proc/self/exe");
    std::string filter = "--gtest_filter=" + test;
    std::string disabled = "--gtest_also_run_disabled_tests";
    std::string brief = "--gtest_brief=1";
    std::string variable = "OTHER_PROCESS_ARGUMENT=" + argument.string();
    std::vector<char*> environment = {variable.data()};
    for (char** entry = ::environ; *entry; ++entry) environment.push_back(*entry);
    environment.push_back(nullptr);
    char* arguments[] = {program.data(), filter.data(), disabled.data(), brief.data(), nullptr};
    const int error =
        ::posix_spawn(&id_, program.c_str(), &actions, nullptr, arguments, environment.data());
    ::posix_spawn_file_actions_destroy(&actions);
    if (error != 0) throw std::system_error(error, std::generic_category(), program);
    reports_ = std::move(pipe.read);
  }
  OtherProcess(const OtherProcess&) = delete;
  OtherProcess& operator=(const OtherProcess&) = delete;
  ~OtherProcess() { kill(); }

  // Waits for what the process reports next. Empty when it ended instead.
  std::string next_report() {
    std::string line;
    for (char next; read_some(reports_.get(), {&next, 1}) == 1 && next != '\n';) line += next;
    return line;
  }

  void kill() {
    if (id_ <= 0) return;
    ::kill(id_, SIGKILL);
    while (::waitpid(id_, nullptr, 0) < 0 && errno == EINTR) {
    }
    id_ = 0;
  }

  // For the test in the other process.
  static std::filesystem::path argument() { return ::getenv("OTHER_PROCESS_ARGUMENT"); }
  static void report(const std::string& line) { write_all(kReports, line + "\n"); }

 private:
  static constexpr int kReports = 3;

  pid_t id_ = 0;
  Descriptor reports_;
};

}  // namespace brask
