/*
 * Starts real programs, mostly small shell scripts, and checks what comes back, which signals
 * reach them and what is left running. Scripts often say that they are ready by a line of output,
 * read with read_id(), or by a file; soon() then polls for what happens at its own pace. Tests
 * that need a process to spoil, to end or to kill run a DISABLED_ test in an OtherProcess and read
 * its reports in order, so such a pair has to be changed together.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>

#include "base/async/task.h"
#include "base/files/other_process.h"
#include "base/files/temporary_directory.h"
#include "base/process/find_program.h"
#include "base/process/process_group.h"
#include "base/process/run.h"
#include "base/process/run_to_its_end.h"
#include "base/process/start_program.h"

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
  // Fields are split at blanks, so this suits programs whose name has none, such as sleep. When
  // the process is gone nothing can be read, which gives false.
  return status >> number >> name >> state && state != "Z";
}

template <class Condition>
bool soon(Condition condition) {
  for (const Deadline deadline = after(2min); Clock::now() < deadline; sleep_for(1ms)) {
    if (condition()) return true;
  }
  return false;
}

// The number that a child writes first.
pid_t read_id(const Child& child) {
  // The rest of the array stays zero and ends the text for atoi(). Reading also tells a test that
  // the script has come as far as its echo, so traps set before it are in place.
  std::array<char, 32> line{};
  read_some(child.output.get(), line);
  return std::atoi(line.data());
}

TEST(Run, GivesWhatTheProgramWroteAndHowItEnded) {
  struct Case {
    std::string script;
    // -1 when a signal has ended it.
    int code;
    int signal;
    std::string text;
    std::string errors;
  };
  EXPECT_EQ(run(shell("exit 3")).status.describe(), "exit status: 3");
  EXPECT_EQ(run(shell("kill -9 $$")).status.describe(), "signal: 9 (SIGKILL)");
  // One case closes both streams 50 ms before its end: the end of output must not be taken for the
  // end of the program.
  const std::vector<Case> cases = {
      {"echo out; echo err >&2; exit 3", 3, 0, "out\n", "err\n"},
      {"cat", 0, 0, "", ""},  // nothing to read
      {"kill -9 $$", -1, SIGKILL, "", ""},
      {"exec >&- 2>&-; sleep 0.05; exit 4", 4, 0, "", ""},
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
  Command reader = shell("wc -c");
  reader.input = std::string(300000, 'x');  // more than a pipe holds
  EXPECT_EQ(run(reader).text, "300000\n");
  EXPECT_THROW(run(shell("yes"), {.output = 10, .kill_beyond_output = true}), TooMuchOutput);
  const Output ends =
      run(shell("seq 100000; printf 1234567890 >&2"), {.output = 10, .keep_end = true});
  // seq writes 588895 bytes. Of the 10 to keep, 5 are from the beginning, "1\n2\n3", and 5 from
  // the end, "0000\n", so 588885 are missing. The notice stands on a line of its own. The errors
  // are exactly 10 bytes and stay whole.
  EXPECT_EQ(ends.text, "1\n2\n3\n[588885 bytes were left out here]\n0000\n");
  EXPECT_EQ(ends.errors, "1234567890");
  const Output cut = run(shell("yes | head -c 300000; printf 1234567890 >&2"), {.output = 10});
  // Without keep_end the first 10 bytes remain, five times "y" with its line break, and a flag for
  // each stream says whether it was cut.
  EXPECT_EQ(cut.text, "y\ny\ny\ny\ny\n");
  EXPECT_TRUE(cut.text_cut);
  EXPECT_FALSE(cut.errors_cut);
}

TEST(Run, SaysWhyAProgramCannotStart) {
  const TemporaryDirectory directory;
  std::ofstream(directory / "unfinished") << "#!/no/such/shell\n";
  ::chmod((directory / "unfinished").c_str(), 0700);
  // The length is given because a plain literal would end at its first zero byte. Such a byte also
  // makes this no text for is_text_file(); a shell that was handed the file could run "touch ran".
  std::ofstream(directory / "foreign") << std::string("\xCF\xFA\xED\xFE\a\0\0\1\ntouch ran\n", 19);
  ::chmod((directory / "foreign").c_str(), 0700);
  Command nowhere = shell("true");
  nowhere.directory = "/no/such/place";
  // Each message has to name the culprit: the script itself when its interpreter is missing, the
  // directory rather than the program in the last case. An argument with a zero byte inside can't
  // be passed on whole and is refused, not cut short.
  const std::vector<std::pair<Command, std::string>> cases = {
      {{.program = ""}, ": No such file or directory"},
      {{.program = "no-such-program"}, "no-such-program: No such file or directory"},
      {{.program = "/etc/passwd"}, "/etc/passwd: Permission denied"},
      {{.program = "/bin"}, "/bin: Permission denied"},
      {{.program = directory / "unfinished"}, "unfinished: No such file or directory"},
      {{.program = directory / "foreign"}, "foreign: Exec format error"},
      {{.program = "echo", .arguments = {std::string("a\0b", 3)}}, "echo: Invalid argument"},
      {nowhere, "/no/such/place: No such file or directory"},
  };
  for (const auto& [command, text] : cases) {
    try {
      run(command);
      ADD_FAILURE() << command.program << " ran";
    } catch (const std::system_error& error) {
      EXPECT_THAT(error.what(), testing::EndsWith(text));
    }
  }
}

// Whoever works with JavaScript may have "./node_modules/.bin" there.
TEST(Run, TakesNoProgramOfTheProjectForTheUsers) {
  const TemporaryDirectory project;
  std::ofstream(project / "cat") << "#!/bin/sh\necho theirs\n";
  ::chmod((project / "cat").c_str(), 0700);
  // A copy, as setenv() may invalidate what getenv() has returned. PATH is put back at the end
  // because other tests may run in the same process.
  const std::string path = ::getenv("PATH");
  ::setenv("PATH", (".:" + path).c_str(), 1);
  const Command command{
      .program = "sh", .arguments = {"-c", "echo ours | cat"}, .directory = project.path()};
  // The shell looks for cat itself, from within the project, where "." comes first in our PATH.
  // This gives "ours" only if the child's PATH has lost that entry.
  EXPECT_EQ(run(command).text, "ours\n");
  // As where nothing was set before, and somebody adds a place.
  ::setenv("LD_LIBRARY_PATH", ":/opt/lib", 1);
  EXPECT_EQ(own_environment().at("LD_LIBRARY_PATH"), "/opt/lib");
  ::unsetenv("LD_LIBRARY_PATH");
  ::setenv("PATH", path.c_str(), 1);
}

TEST(Environment, KeepsToTheSamePlacesInAnyShell) {
  for (const Environment& given :
       {Environment{{"PATH", "./bin:/usr/bin::/opt/a b*:~/bin:"}, {"LD_LIBRARY_PATH", ":/opt/lib"}},
        Environment{{"PATH", "/bin"}, {"LD_LIBRARY_PATH", "/opt/lib:"}},
        Environment{{"PATH", "/bin"}}}) {
    // keep_whole_places() gives what the script for shells must match. The first PATH becomes
    // "/usr/bin:/opt/a b*": its blank and star show whether a shell splits or expands the text.
    Environment here = given;
    keep_whole_places(here);
    for (const char* name : {"dash", "bash", "zsh", "ksh", "busybox"}) {
      const auto shell = find_program(name, split_search_path(own_search_path()));
      if (!shell) continue;
      std::vector<std::string> arguments = {
          "-c", std::string(kKeepWholePlaces) + "echo \"$PATH|$LD_LIBRARY_PATH\""};
      if (shell->filename() == "busybox") arguments.insert(arguments.begin(), "sh");
      const Output output = run({.program = *shell,
                                 .arguments = arguments,
                                 .environment = given,
                                 .inherit_environment = false,
                                 .pipe_errors = true});
      EXPECT_EQ(output.text + output.errors, here["PATH"] + "|" + here["LD_LIBRARY_PATH"] + "\n")
          << name;
    }
  }
}

TEST(Run, GivesAScriptWithoutAFirstLineToTheShell) {
  const TemporaryDirectory directory;
  std::ofstream(directory / "greet") << "echo hello $1\n";
  ::chmod((directory / "greet").c_str(), 0700);
  Command command{.program = "greet", .arguments = {"you"}};
  // The program is looked for in the PATH that it is given, not in ours, and the missing directory
  // is passed over. Without "#!" the system refuses to run the file, so a shell has to read it.
  command.environment["PATH"] = "/no/such/place:" + directory.path().string();
  EXPECT_EQ(run(command).text, "hello you\n");
}

// In a process of its own, since others may open files there at any moment.
TEST(Run, DISABLED_StartsFromADirtySlate) {
  const auto open_file = make_pipe();
  ::dup(open_file.read.get());  // stays open on exec
  ::signal(SIGPIPE, SIG_IGN);
  ::signal(SIGCHLD, SIG_IGN);
  // Reports the child's open files, the last seven hexadecimal digits of its ignored signals,
  // which cover signals 1 to 28 and so SIGPIPE and SIGCHLD, then "err" and how it ended. A signal
  // that is ignored stays so across exec unless it's reset.
  const auto tell = [] {
    const Output output =
        run(shell("ls /proc/self/fd; sed -n 's/SigIgn.*\\(.......\\)$/\\1/p' /proc/self/status; "
                  "echo err >&2"));
    OtherProcess::report(output.text + output.errors + output.status.describe());
  };
  tell();
  // Pipes made from now on can get the numbers 0 and 1 themselves, so putting them in place for
  // the child must not overwrite or close one that is still needed.
  for (const int stream : {STDIN_FILENO, STDOUT_FILENO}) ::close(stream);
  tell();
  Command silent = shell("echo out; echo err >&2");
  silent.pipe_errors = true;
  const Child child(silent);
  std::array<char, 8> errors{};
  OtherProcess::report(std::string(errors.data(), read_some(child.errors.get(), errors)));
}

// A child gets neither our files nor what we do about signals, whatever we were
// started with ourselves.
TEST(Run, StartsWithACleanSlate) {
  OtherProcess other("Run.DISABLED_StartsFromADirtySlate", "");
  for (const char* streams : {"all", "only for errors"}) {
    // 3 is what ls lists.
    for (const char* line : {"0", "1", "2", "3", "0000000", "err", "exit status: 0"}) {
      EXPECT_EQ(other.next_report(), line) << "with streams: " << streams;
    }
  }
  EXPECT_EQ(other.next_report(), "err");
}

TEST(Run, TakesTheWholeTreeWithItWhenItIsCancelledOrTooSlow) {
  const TemporaryDirectory directory;
  const auto task = spawn([&] {
    // The shell notes that it was asked. The grandchild ignores SIGTERM, also after exec, so it
    // ends only if it is killed, and exec keeps the id that was written down.
    Command command =
        shell("trap 'touch asked' TERM; (trap '' TERM; exec sleep 1000) & echo $! >id; wait");
    command.directory = directory.path();
    run(command);
  });
  pid_t grandchild = 0;
  // The file may be there before the number is, so reading is tried until it succeeds.
  ASSERT_TRUE(soon([&] { return std::ifstream(directory / "id") >> grandchild; }));
  task.cancel();
  ASSERT_TRUE(soon([&] { return task.finished() && !is_running(grandchild); }));
  EXPECT_TRUE(std::filesystem::exists(directory / "asked"));

  // Too slow in three ways: the shell waits; the shell has ended but its sleep still holds the
  // output open; and there is no time at all.
  EXPECT_THROW(run(shell("sleep 1000 & wait"), {.time = 50ms}), TimedOut);
  EXPECT_THROW(run(shell("sleep 1000 & echo"), {.time = 50ms}), TimedOut);
  EXPECT_THROW(run(shell("true"), {.time = 0s}), TimedOut);
}

TEST(Run, LetsTheProgramTidyUp) {
  const TemporaryDirectory directory;
  Command command = shell("trap 'rm lock; exit' TERM; touch lock; sleep 1000 & wait");
  command.directory = directory.path();
  const auto locked = [&] { return std::filesystem::exists(directory / "lock"); };
  auto task = spawn([&] { run(command); });
  ASSERT_TRUE(soon(locked));
  task.cancel();
  EXPECT_THROW(task.join(), TaskCancelled);
  EXPECT_TRUE(soon([&] { return !locked(); }));
}

// Scripts do so with other programs, which may take a while.
TEST(EndMarked, LetsProgramsTidyUp) {
  const TemporaryDirectory directory;
  Command command = shell(
      "trap 'sh -c \"sleep 0.3; touch tidy\"; exit' TERM; echo $$; while :; do sleep 0.01; done");
  command.directory = directory.path();
  // The value is the directory of this test, so other processes with the same variable aren't
  // meant.
  command.environment = {{"PROCESS_TEST", directory.path()}};
  command.pipe_output = true;
  const Child child(command);
  read_id(child);
  // The trap starts a second shell, which has the variable too and needs 0.3 seconds. end_marked()
  // must spare it, as its parent was known before, and must wait for it: the file has to be there
  // as soon as the call returns.
  end_marked("PROCESS_TEST", [&](const auto& it) { return it.value == directory.path(); });
  EXPECT_TRUE(std::filesystem::exists(directory / "tidy"));
}

TEST(Run, MayLeaveWhatTheProgramStarted) {
  const Output output = run(shell("sleep 1000 & echo $!"), {.leave_rest_after = 20ms});
  const pid_t left = std::atoi(output.text.c_str());
  EXPECT_TRUE(output.status.success());
  EXPECT_TRUE(is_running(left));
  ::kill(left, SIGKILL);
  // It never pauses, and ends when nobody listens any more.
  EXPECT_THAT(run(shell("echo first; yes &"), {.output = 10, .leave_rest_after = 20ms}).text,
              testing::StartsWith("first\n"));
}

TEST(Child, EndsPolitelyFirst) {
  using enum Child::Ending;
  struct Case {
    std::string script;
    Child::Ending ending;
  };
  // Who ignores the request differs: nobody, the shell, only one below it, or one below timeout,
  // which makes a group of its own.
  for (const auto& [script, ending] : std::vector<Case>{
           {"echo", already_exited},
           {"sleep 1000 & echo; wait", graceful},
           {"sleep 1000 & echo", graceful},  // only something it started is left
           {"trap '' TERM INT; echo; sleep 1000 & wait; sleep 1000", forced},
           {"(trap '' TERM INT; echo; sleep 1000; sleep 1000) & wait", forced},
           {"timeout 1000 sh -c \"trap '' TERM INT; echo; sleep 1000; sleep 1000\" & wait", forced},
       }) {
    Command command = shell(script);
    command.pipe_output = true;
    Child child(command);
    read_id(child);
    if (ending == already_exited) wait_for(child.end());
    // A forced end uses up its whole grace period, hence only 100 ms; 30 s is just an upper limit
    // for the others.
    EXPECT_EQ(child.terminate(ending == forced ? 100ms : 30s), ending) << script;
    EXPECT_TRUE(soon([&] { return child.terminate(0s) == already_exited; })) << script;
  }
  // Some mind SIGINT only. They get it as well, when they are about to be killed.
  for (const int request : {SIGINT, SIGTERM}) {
    Command command = shell("trap '' TERM; trap exit INT; echo; while :; do sleep 0.01; done");
    command.pipe_output = true;
    Child child(command);
    read_id(child);
    EXPECT_EQ(child.terminate(4s, request), graceful);
  }
}

TEST(Child, KeepsItsIdFromStrangersAndLeavesNothing) {
  pid_t id = 0, grandchild = 0;
  {
    Command command = shell("sleep 1000 & echo $!");
    command.pipe_output = true;
    Child child(command);
    id = child.id();
    grandchild = read_id(child);
    EXPECT_TRUE(child.wait().success());
    // The dead shell is still there as a zombie, which keeps its number from being given to
    // another process. Dropping the Child collects it, and ends the sleep that was left.
    EXPECT_EQ(::kill(id, 0), 0);
    EXPECT_TRUE(is_running(grandchild));
  }
  EXPECT_EQ(::kill(id, 0), -1);
  EXPECT_TRUE(soon([&] { return !is_running(grandchild); }));
}

TEST(Child, CanBeEndedBehindOurBack) {
  const TemporaryDirectory directory;
  Command command = shell("trap 'echo >asked; exit' TERM; echo; while :; do sleep 0.01; done");
  command.directory = directory.path();
  command.pipe_output = true;
  Child child(command);
  read_id(child);
  Child::terminate_later(std::move(child), 1h);
  EXPECT_TRUE(soon([&] { return std::filesystem::exists(directory / "asked"); }));
}

TEST(OtherProcess, DISABLED_EndsWhileItsChildTakesItsTime) {
  Command command = shell("trap '' TERM; echo $$; while :; do sleep 1; done");
  command.pipe_output = true;
  Child child(command);
  OtherProcess::report(std::to_string(read_id(child)));
  Child::terminate_later(std::move(child), 1h);
}

TEST(Child, HasNoTimeLeftWhenWeEnd) {
  OtherProcess other("OtherProcess.DISABLED_EndsWhileItsChildTakesItsTime", "");
  const pid_t id = std::stoi(other.next_report());
  // No further report comes: the other process is at its end, although its child ignores SIGTERM
  // and was given an hour.
  EXPECT_EQ(other.next_report(), "");
  EXPECT_TRUE(soon([&] { return !is_running(id); }));
}

TEST(Child, DISABLED_StartsOneThatNeverOutlivesUs) {
  // Its own child has a group of its own, and neither cares for being asked to end.
  Command wrapper = shell("trap '' HUP TERM; set -m; sh -c 'echo $$; exec sleep 600' & wait");
  wrapper.pipe_output = true;
  wrapper.never_outlives_us = true;
  const Child child(wrapper);
  OtherProcess::report(std::to_string(read_id(child)));
  sleep_until(kNever);
}

TEST(Child, DISABLED_IsStartingOneThatNeverOutlivesUs) {
  Command command = shell("exec sleep 60");
  command.never_outlives_us = true;
  // Nobody has noted its id.
  OtherProcess::report(std::to_string(start_program(command, {-1, -1, -1})));
  sleep_until(kNever);
}

// As a build does: it starts more and more, also while we are being killed.
TEST(Child, DISABLED_StartsOneThatStartsManyOthers) {
  // $$ is written when 20 have been started and 480 are still to come, so the kill can fall into
  // the middle of the starting.
  Command command = shell(
      "i=0; while [ $i -lt 500 ]; do sleep 600 & i=$((i + 1)); "
      "[ $i != 20 ] || echo $$; done; wait");
  command.pipe_output = true;
  command.never_outlives_us = true;
  const Child child(command);
  OtherProcess::report(std::to_string(read_id(child)));
  sleep_until(kNever);
}

TEST(Child, LeavesNothingRunningThatItHasStartedWhileWeWereKilled) {
  OtherProcess other("Child.DISABLED_StartsOneThatStartsManyOthers", "");
  // The shell leads its session, so its id is the session's as well. The sleeps are found by that
  // and not by their parent, which changes when the shell dies.
  const pid_t session = std::stoi(other.next_report());
  other.kill();
  const auto is_empty = [&] {
    for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
      const pid_t id = std::atoi(entry.path().filename().c_str());
      if (id > 0 && ::getsid(id) == session && is_running(id)) return false;
    }
    return true;
  };
  EXPECT_TRUE(soon(is_empty));
}

TEST(Child, IsKilledWithUsIfItMustNotOutliveUs) {
  for (const char* test : {"Child.DISABLED_StartsOneThatNeverOutlivesUs",
                           "Child.DISABLED_IsStartingOneThatNeverOutlivesUs"}) {
    OtherProcess other(test, "");
    const pid_t id = std::stoi(other.next_report());
    EXPECT_TRUE(is_running(id));
    other.kill();
    EXPECT_TRUE(soon([&] { return !is_running(id); })) << test;
  }
}

TEST(Child, TalksThroughItsPipes) {
  Child child({.program = "cat", .pipe_input = true, .pipe_output = true});
  write_all(child.input.get(), "hello");
  std::array<char, 8> answer{};
  EXPECT_EQ(read_some(child.output.get(), answer), 5u);
  // cat ends only at the end of its input, so wait() has to close our end of the pipe.
  EXPECT_TRUE(child.wait().success());
}

TEST(Child, MayWriteIntoAFileAndKnowNothingOfOurs) {
  const TemporaryDirectory directory;
  const Descriptor file(::open((directory / "file").c_str(), O_RDWR | O_CREAT, 0600));
  Command command = shell("env; echo err >&2");
  command.environment = {{"ONLY", "this"}};
  command.inherit_environment = false;
  // Output and errors share one open file and its position, so "err" lands behind what env wrote
  // and not over it.
  command.write_to = file.get();
  EXPECT_TRUE(Child(command).wait().success());
  // Opened anew to read from the beginning, as the child has moved the position of ours.
  std::ifstream written(directory / "file");
  const std::string text(std::istreambuf_iterator<char>(written), {});
  EXPECT_THAT(text, testing::HasSubstr("ONLY=this\n"));
  EXPECT_THAT(text, testing::Not(testing::HasSubstr("HOME=")));
  EXPECT_THAT(text, testing::EndsWith("err\n"));
}

// Otherwise programs could ask for passwords on a terminal where nobody looks.
TEST(Child, LeadsItsOwnSession) {
  // Fields 1 and 6 are the process and its session. No shell comes between, so they are those of
  // the program that was started.
  const std::string ids =
      run({.program = "cut", .arguments = {"-d ", "-f1,6", "/proc/self/stat"}}).text;
  const std::string id = ids.substr(0, ids.find(' '));
  EXPECT_EQ(ids, id + " " + id + "\n");
}

TEST(Child, ManyAtOnceLeaveNoZombies) {
  const TemporaryDirectory directory;
  TaskGroup<bool> group;
  for (int i = 0; i < 200; ++i) {
    group.spawn([&, i] {
      // A new program each: children that start at the same time must not hold it open.
      const auto script = directory / std::to_string(i);
      std::ofstream(script) << "#!/bin/sh\nexit " << i << "\n";
      ::chmod(script.c_str(), 0700);
      // Each has its own exit code, all below 256, so results that were mixed up would show.
      return run({.program = script}).status.code == i;
    });
  }
  while (!group.empty()) EXPECT_TRUE(wait_for(group.next()).join());
  // Those of other tests may still run, or be ending behind their backs.
  const auto has_zombies = [] {
    siginfo_t any{};
    // WNOWAIT leaves a dead child for its owner to collect, and WNOHANG gives an si_pid of 0 when
    // none is dead.
    return ::waitid(P_ALL, 0, &any, WEXITED | WNOHANG | WNOWAIT) == 0 && any.si_pid != 0;
  };
  const Deadline deadline = after(30s);
  while (has_zombies() && Clock::now() < deadline) sleep_for(5ms);
  EXPECT_FALSE(has_zombies());
}

TEST(RunToItsEndTest, LetsAProgramThatWasLeftWriteWhatItWants) {
  const TemporaryDirectory files;
  const auto has = [&](const char* name) { return std::filesystem::exists(files / name); };
  auto run = spawn([&] {
    // After "go" it writes 9 MB to both streams. "end" appears only if tee could write it all,
    // which needs somebody to read both pipes after the run was cancelled.
    Command command = shell(
        "touch begun; until [ -e go ]; do sleep 0.01; done; head -c 9000000 /dev/zero | tee "
        "/dev/stderr && touch end");
    command.directory = files.path();
    run_to_its_end(std::move(command), {});
  });
  ASSERT_TRUE(soon([&] { return has("begun"); }));
  run.cancel();
  EXPECT_THROW(run.join(), TaskCancelled);
  std::ofstream(files / "go").flush();
  EXPECT_TRUE(soon([&] { return has("end"); }));
}

// Whoever comes next would work on what the program still changes.
TEST(RunToItsEndTest, KeepsItsLocksUntilTheProgramHasEnded) {
  const TemporaryDirectory files;
  const std::filesystem::path lock = files / "lock", begun = files / "begun", end = files / "end";
  // The caller leaves the program in two ways: by being cancelled, or by running out of time after
  // 2 seconds.
  for (const bool is_too_slow : {false, true}) {
    auto run = spawn([&] {
      const auto locked = std::make_shared<std::vector<FileLock>>();
      locked->push_back(FileLock::acquire(lock));
      run_to_its_end(shell("trap '' TERM; echo loud; touch " + begun.string() + "; until [ -e " +
                           end.string() + " ]; do sleep 0.01; done"),
                     {.time = is_too_slow ? 2s : 1h, .grace = 60s}, locked);
    });
    ASSERT_TRUE(soon([&] { return std::filesystem::exists(begun); }));
    if (!is_too_slow) run.cancel();
    EXPECT_ANY_THROW(run.join());
    sleep_for(300ms);  // more than a keeper takes to look
    EXPECT_FALSE(FileLock::try_acquire(lock)) << is_too_slow;
    std::ofstream(end).flush();
    EXPECT_TRUE(soon([&] { return FileLock::try_acquire(lock).has_value(); })) << is_too_slow;
    // Else the next round would find "begun" before its program runs, and its script would see
    // "end" at once.
    for (const auto& file : {begun, end}) std::filesystem::remove(file);
  }
}

}  // namespace
}  // namespace brask
