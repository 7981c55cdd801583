#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/wait.h>

#include <fstream>

#include "base/async/task.h"
#include "base/process/managed_runtimes.h"
#include "base/process/run.h"

namespace brask {
namespace {

using namespace std::chrono_literals;

Command shell(std::string script) {
  return {.program = "sh", .arguments = {"-c", std::move(script)}};
}

// Whether the process is there and no mere zombie.
bool is_running(pid_t id) {
  std::ifstream status("/proc/" + std::to_string(id) + "/stat");
  std::string number, name, state;
  return status >> number >> name >> state && state != "Z";
}

template <class Condition>
bool soon(Condition condition) {
  for (const Deadline deadline = after(10s); Clock::now() < deadline; sleep_for(2ms)) {
    if (condition()) return true;
  }
  return false;
}

TEST(Run, GivesWhatTheProgramWroteAndHowItEnded) {
  struct Case {
    std::string script;
    int code;
    int signal;
    std::string text;
    std::string errors;
  };
  const std::vector<Case> cases = {
      {"echo out; echo err >&2; exit 3", 3, 0, "out\n", "err\n"},
      {"cat", 0, 0, "", ""},  // nothing to read
      {"kill -9 $$", -1, SIGKILL, "", ""},
      {"echo $MORE; pwd", 0, 0, "more\n/\n", ""},
      // More than a pipe holds, on both at once.
      {"head -c 300000 /dev/zero; head -c 300000 /dev/zero >&2", 0, 0, std::string(300000, '\0'),
       std::string(300000, '\0')},
  };
  for (const auto& [script, code, signal, text, errors] : cases) {
    Command command = shell(script);
    command.directory = "/";
    command.environment["MORE"] = "more";
    const Output output = run(command);
    EXPECT_EQ(output.status.code, code) << script;
    EXPECT_EQ(output.status.signal, signal) << script;
    EXPECT_EQ(output.text, text) << script;
    EXPECT_EQ(output.errors, errors) << script;
  }
  const Output cut = run(shell("yes | head -c 300000"), {.output = 10});
  EXPECT_EQ(cut.text, "y\ny\ny\ny\ny\n");
  EXPECT_TRUE(cut.cut);
}

TEST(Run, SaysWhyAProgramCannotStart) {
  const auto fault = [](const Command& command) {
    try {
      run(command);
      return std::string("none");
    } catch (const std::system_error& error) {
      return std::string(error.what());
    }
  };
  EXPECT_EQ(fault({.program = "no-such-program"}), "no-such-program: No such file or directory");
  EXPECT_EQ(fault({.program = "/etc/passwd"}), "/etc/passwd: Permission denied");
  EXPECT_EQ(fault({.program = "/bin"}), "/bin: Permission denied");
  Command nowhere = shell("true");
  nowhere.directory = "/no/such/place";
  EXPECT_THAT(fault(nowhere), testing::HasSubstr("No such file or directory"));
}

TEST(Run, GivesNoneOfOurFilesToTheChild) {
  const auto pipe = make_pipe();
  const Output output = run(shell("ls -l /proc/self/fd | wc -l"));
  // Three streams, the directory that is listed, and the line with the total.
  EXPECT_EQ(output.text, "5\n");
}

TEST(Run, TakesTheWholeTreeWithItWhenItIsCancelledOrTooSlow) {
  const std::string script = "trap '' TERM; (trap '' TERM; sleep 1000) & echo $!; wait";
  pid_t grandchild = 0;
  {
    Command command = shell(script);
    command.pipe_output = true;
    Child child(command);
    std::array<char, 32> line{};
    read_some(child.output.get(), line);
    grandchild = std::atoi(line.data());
    EXPECT_TRUE(is_running(grandchild));
  }
  EXPECT_TRUE(soon([&] { return !is_running(grandchild); }));

  const Deadline start = Clock::now();
  EXPECT_THROW(run(shell("sleep 1000 & wait"), {.time = 50ms}), TimedOut);
  const auto task = spawn([&] { run(shell("sleep 1000")); });
  sleep_for(50ms);
  task.cancel();
  wait_for(task.end());
  EXPECT_LT(Clock::now() - start, 5s);
}

TEST(Run, MayLeaveWhatTheProgramStarted) {
  const Output output = run(shell("sleep 1000 & echo $!"), {.leave_rest_after = 20ms});
  const pid_t left = std::atoi(output.text.c_str());
  EXPECT_TRUE(output.status.success());
  EXPECT_TRUE(is_running(left));
  ::kill(left, SIGKILL);
  EXPECT_THROW(run(shell("sleep 1000 & echo"), {.time = 50ms}), TimedOut);
}

TEST(Child, EndsPolitelyFirst) {
  using enum Child::Ending;
  struct Case {
    std::string script;
    Child::Ending ending;
  };
  for (const auto& [script, ending] : std::vector<Case>{
           {"echo", already_over},
           {"echo; sleep 1000", graceful},
           {"sleep 1000 & echo", graceful},  // only something it started is left
           {"trap '' TERM; echo; sleep 1000 & wait; sleep 1000", forced},
       }) {
    Command command = shell(script);
    command.pipe_output = true;
    Child child(command);
    std::array<char, 8> line;
    read_some(child.output.get(), line);
    if (ending == already_over) wait_for(child.end());
    EXPECT_EQ(child.terminate(100ms), ending) << script;
    EXPECT_EQ(child.terminate(100ms), already_over) << script;
  }
}

TEST(Child, TalksThroughItsPipes) {
  Child child({.program = "cat", .pipe_input = true, .pipe_output = true});
  write_all(child.input.get(), "hello");
  std::array<char, 8> answer{};
  EXPECT_EQ(read_some(child.output.get(), answer), 5u);
  EXPECT_TRUE(child.wait().success());
}

TEST(Child, ManyAtOnceLeaveNoZombies) {
  TaskGroup<bool> group;
  for (int i = 0; i < 100; ++i) {
    group.spawn([i] { return run(shell("exit " + std::to_string(i))).status.code == i; });
  }
  while (!group.empty()) EXPECT_TRUE(wait_for(group.next()).join());
  EXPECT_EQ(::waitpid(-1, nullptr, WNOHANG), -1);
}

class ManagedRuntimesTest : public testing::Test {
 protected:
  ManagedRuntimesTest() {
    std::string pattern = "/tmp/runtimes-XXXXXX";
    root_ = ::mkdtemp(pattern.data());
  }
  ~ManagedRuntimesTest() override { std::filesystem::remove_all(root_); }

  void add(const std::string& file) {
    std::filesystem::create_directories((root_ / file).parent_path());
    std::ofstream(root_ / file) << "#!/bin/sh\n";
  }

  std::filesystem::path root_;
};

TEST_F(ManagedRuntimesTest, ProvideWhatTheUserHasNot) {
  add("poppler/current/bin/pdftoppm");
  add("office/current/program/soffice");
  add("node/current/bin/sh");
  const ManagedRuntimes runtimes(root_);
  EXPECT_EQ(runtimes.find("PDFtoppm.EXE"), root_ / "poppler/current/bin/pdftoppm");
  EXPECT_EQ(runtimes.find("soffice"), root_ / "office/current/program/soffice");
  EXPECT_EQ(runtimes.find("pandoc"), std::nullopt);
  EXPECT_EQ(runtimes.find("sh"), std::nullopt);
  EXPECT_FALSE(runtimes.resolve("sh")->managed);
  EXPECT_FALSE(runtimes.resolve("./no-such-file"));
  EXPECT_THAT(runtimes.directories(),
              testing::ElementsAre(root_ / "node/current", root_ / "node/current/bin",
                                   root_ / "office/current", root_ / "office/current/program",
                                   root_ / "poppler/current", root_ / "poppler/current/bin"));
  EXPECT_THAT(*runtimes.search_path(" /one:/one::/two "),
              testing::StartsWith(runtimes.directories().front().string()));
}

TEST(SearchPath, KeepsItsOrderWithoutGaps) {
  EXPECT_EQ(join_search_path(split_search_path(":/b::/a:")), "/b:/a");
  EXPECT_EQ(existing_once({"/tmp", "/no/such", "/usr", "/tmp"}), (Directories{"/tmp", "/usr"}));
}

}  // namespace
}  // namespace brask
