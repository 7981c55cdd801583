/*
 * Runs real shell commands in a temporary directory and checks the text, exit code and flags that
 * come back, and which processes and files stay behind. Most tests take the fixture's default
 * request, change a field or two and pass it to run(), which blocks until the result is there.
 * Where a test has to act during a command, it runs it in a spawned task, waits until a process id
 * stands in the file "id", and then cancels or looks around. A process that has to die is polled
 * for up to a minute; one that may live on is ended by the test itself.
 */
#include "agent/workspace/exec_command.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdlib>
#include <fstream>

#include "agent/workspace/running_commands.h"
#include "base/async/task.h"
#include "base/files/other_process.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/process/environment.h"
#include "base/process/process_group.h"

namespace brask {
namespace {

using namespace std::chrono_literals;
using testing::EndsWith;
using testing::MatchesRegex;
using testing::StartsWith;

class ExecCommandTest : public testing::Test {
 protected:
  // The environment holds just these three entries, so nothing from the test process slips in by
  // accident. HOME is the temporary directory, which makes the shells read the start files that a
  // test puts there.
  ExecRequest request(std::string command) {
    return {
        .command = std::move(command),
        .output_path = root / "logs/output.txt",
        .env = {{"PATH", own_environment().at("PATH")}, {"HOME", root.path()}, {"ONLY", "this"}},
        .timeout_secs = 60};
  }
  ExecResult run(const ExecRequest& request) { return run_exec_command(root.path(), request); }

  // The process that a command wrote down, once it has.
  pid_t written_id() {
    // Extraction fails while the file is missing and also while it exists but is still empty, so
    // both just mean another round. There is no time limit here: the command has to write the
    // file.
    pid_t id = 0;
    while (!(std::ifstream(root / "id") >> id)) sleep_for(1ms);
    return id;
  }
  // Long before it would end by itself. Whoever kills it may have to look at every process first.
  static bool ends(pid_t id) {
    // The processes in question sleep for 900 seconds or more, so an end within these 60 can only
    // come from a kill.
    for (const Deadline deadline = after(60s); is_alive(id); sleep_for(1ms)) {
      if (Clock::now() > deadline) return false;
    }
    return true;
  }

  const TemporaryDirectory root;
};

TEST_F(ExecCommandTest, RunsWhereItIsToldWhateverTheShellReadsFirst) {
  // The apostrophe would close a single-quoted string, so this fails if the directory gets into a
  // shell line without being quoted.
  std::filesystem::create_directory(root / "it's");
  // Bash reads its file when it takes itself for one that was started through SSH.
  for (const char* file : {".bashrc", ".zshenv"}) std::ofstream(root / file) << "cd /\n";
  // If the "cd /" of a start file had the last word, pwd would print "/" instead of the directory
  // asked for.
  for (const char* shell : {"bash", "zsh"}) {
    for (const bool login : {true, false}) {
      ExecRequest it = request("pwd");
      it.env["SSH_CLIENT"] = "127.0.0.1 1 22";
      it.shell = shell;
      it.login = login;
      it.workdir = "it's";
      EXPECT_THAT(run(it).output, StartsWith((root / "it's").string() + "\n")) << shell;
    }
  }
}

TEST_F(ExecCommandTest, ShowsWhatTheCommandWroteAndHowItEnded) {
  // `output` is a regular expression for the whole text, so a pattern that begins with the status
  // line says that nothing may stand before it.
  struct Case {
    std::string command, output;
    int code;
  };
  ::setenv("OURS", "not for commands", 1);
  // "echo; exit 3" writes one empty line and still shows only the status, as line breaks at the
  // end fall away. `cat` has to find its input at an end at once, or it would run into the 60
  // seconds. $OURS exists in the test process only and must come out empty. The byte \377 can't
  // occur in UTF-8 and becomes U+FFFD.
  for (const auto& [command, output, code] : std::vector<Case>{
           {"true", "\\[exit 0, [0-9]+\\..s\\]", 0},
           {"echo; exit 3", "\\[exit 3, [0-9]+\\..s\\]", 3},
           {"echo 1; echo 2 >&2; /bin/echo 3; echo; echo", "1\n2\n3\n\\[exit 0, .*", 0},
           {"echo 1; echo 2 >>/dev/stderr; echo 3", "1\n2\n3\n\\[exit 0, .*", 0},
           {"rm logs/output.txt; echo 1", "1\n\\[exit 0, .*", 0},
           {"kill -9 $$", "\\[signal: 9 \\(SIGKILL\\)\\]\n\\[exit -1, .*", -1},
           {"no-such-program", ".*not found\n\\[exit 127, .*", 127},
           {"echo $ONLY$OURS; cat", "this\n\\[exit 0, .*", 0},
           {"printf 'a\\377'", "a\uFFFD\n\\[exit 0, .*", 0},
       }) {
    const ExecResult result = run(request(command));
    EXPECT_THAT(result.output, MatchesRegex(output)) << command;
    EXPECT_EQ(result.exit_code, code) << command;
    EXPECT_FALSE(result.timed_out || result.cancelled) << command;
  }
}

TEST_F(ExecCommandTest, ReadsMessagesInTheEncodingOfTheUser) {
  // These four bytes are the greeting in GB18030 and no valid UTF-8, so they become readable only
  // when the LANG of the request decides how they are read. The "@pinyin" after the encoding must
  // not get in the way.
  ExecRequest greeting = request("printf '\\304\\372\\272\\303'");
  for (const char* locale : {"zh_CN.GB18030", "zh_CN.GB18030@pinyin"}) {
    greeting.env["LANG"] = locale;
    EXPECT_THAT(run(greeting).output, StartsWith("您好")) << locale;
  }
}

TEST_F(ExecCommandTest, KeepsTheOutputForItsOwnerAndCutsWhatTheModelSees) {
  ExecRequest wanted = request("head -c 5000000 /dev/zero | tr '\\0' x");
  const ExecResult large = run(wanted);
  const std::string path = *wanted.output_path;
  const std::string first_line = "$ " + wanted.command + "\n";
  EXPECT_EQ(read_file(path), first_line + std::string(5'000'000, 'x'));
  // The file holds 5,000,000 characters and the command line. As 1,000,000 and that line are
  // reported as omitted, 4,000,000 are shown, and the bound below leaves 1,000 for the note and
  // the status.
  EXPECT_THAT(large.output,
              testing::HasSubstr("x\n…[" + std::to_string(1'000'000 + first_line.size()) +
                                 " bytes omitted here; full output: " + path + "]…\nx"));
  EXPECT_LT(large.output.size(), 4'001'000u);
  struct stat status {};
  ASSERT_EQ(::stat(path.c_str(), &status), 0);
  // Only the owner may read and write the file, whatever the output contains.
  EXPECT_EQ(status.st_mode & 0777, 0600u);

  // Four characters are split into two from the start and two from the end. The note counts from
  // the whole output without the command line: 5,000,000 - 4 = 4,999,996.
  wanted.max_output_chars = 4;
  EXPECT_THAT(run(wanted).output,
              StartsWith("xx\n…[4999996 chars truncated; full output: " + path + "]…\nxx\n["));

  wanted.command = "printf 1234567890";
  const ExecResult cut = run(wanted);
  EXPECT_THAT(cut.output,
              StartsWith("12\n…[6 chars truncated; full output: " + path + "]…\n90\n["));
  // The count is that of the output before the cut: 10 characters, of which 4 are shown and 6
  // truncated.
  EXPECT_EQ(cut.output_chars, 10u);
}

TEST_F(ExecCommandTest, LeavesNoTemporaryFileThatNobodyKnowsOf) {
  const auto temporary = root / "temporary";
  std::filesystem::create_directory(temporary);
  const char* const usual = std::getenv("TMPDIR");
  // Copied into a string, since setenv may invalidate what getenv pointed to.
  const std::string before = usual ? usual : "/tmp";
  ::setenv("TMPDIR", temporary.c_str(), 1);
  ExecRequest wanted = request("printf 1234567890");
  wanted.output_path.reset();
  // Output that is shown in full needs no file, so nothing may be left in the directory.
  EXPECT_THAT(run(wanted).output, StartsWith("1234567890\n"));
  EXPECT_TRUE(std::filesystem::is_empty(temporary));

  wanted.max_output_chars = 4;
  // The text is kept so that TMPDIR can be set back before the assertions, one of which may leave
  // the test early.
  const std::string cut = run(wanted).output;
  ::setenv("TMPDIR", before.c_str(), 1);
  // This has to stop the test, because the iterator of an empty directory must not be dereferenced
  // below.
  ASSERT_FALSE(std::filesystem::is_empty(temporary));
  const auto left = std::filesystem::directory_iterator(temporary)->path();
  EXPECT_THAT(cut, testing::HasSubstr("full output: " + left.string()));
  EXPECT_EQ(read_file(left), "$ printf 1234567890\n1234567890");
}

TEST_F(ExecCommandTest, RunsWhereItIsToldTo) {
  // The expected paths are the resolved ones, in case a link leads to the temporary directory.
  const std::string top = std::filesystem::canonical(root.path());
  // An empty workdir means the root, a relative one is created below it when it is missing, and an
  // absolute one is taken as it is.
  for (const auto& [workdir, directory] : std::vector<std::pair<std::string, std::string>>{
           {"", top}, {"new/one", top + "/new/one"}, {"/", "/"}}) {
    ExecRequest wanted = request("pwd");
    wanted.workdir = workdir;
    EXPECT_THAT(run(wanted).output, StartsWith(directory + "\n"));
  }
  std::ofstream(root / "file") << "no directory";
  ExecRequest wanted = request("pwd");
  wanted.workdir = "file";
  EXPECT_THROW(run(wanted), WorkspaceError);
  wanted = request("pwd");
  wanted.shell = "/no/such/shell";
  // The message matters here, not just the type, and a run that throws nothing has to count as a
  // failure.
  try {
    run(wanted);
    ADD_FAILURE();
  } catch (const WorkspaceError& error) {
    EXPECT_STREQ(error.what(), "I/O error: No such file or directory");
  }
}

// What people have in their login profiles is for their own terminals.
TEST_F(ExecCommandTest, MindsNothingOfTheProfileButItsEnvironment) {
  const std::string top = std::filesystem::canonical(root.path());
  // The first profile changes directory, prints something and sets an exit trap, yet only its
  // variable may arrive, line break included. The other two never get to their end, as one
  // replaces the shell and one exits where there is no prompt. The command has to run all the
  // same, then without ADDED.
  for (const auto& [profile, added] : std::vector<std::pair<std::string, std::string>>{
           {"export ADDED='a\nb'; cd /; echo hello; trap 'echo bye' EXIT", "a\nb"},
           {"export ADDED=1; exec sh", ""},
           {"export ADDED=1; [ -z \"$PS1\" ] && exit", ""}}) {
    std::ofstream(root / ".bash_profile") << profile;
    EXPECT_THAT(run(request("pwd; echo \"<$ADDED>\"; cat; exit 3")).output,
                StartsWith(top + "\n<" + added + ">\n[exit 3"))
        << profile;
  }
}

// They ignore polite requests, hold the output open, and "timeout" makes a group of its own.
constexpr const char* kStubborn =
    "trap '' TERM HUP; echo first; timeout 900 sh -c 'echo $$ >id; exec sleep 1000' & wait";

TEST_F(ExecCommandTest, KillsEverythingAtItsTimeLimit) {
  ExecRequest wanted = request(kStubborn);
  // With no time at all the inner shell may not get to write its id, and the test would prove
  // nothing. So the limit grows from 0 to 1, 3, 7 and so on until the file is there.
  wanted.timeout_secs = 0;
  ExecResult result = run(wanted);
  pid_t id = 0;
  while (!(std::ifstream(root / "id") >> id)) {  // too short for this machine to begin
    wanted.timeout_secs = 2 * wanted.timeout_secs + 1;
    result = run(wanted);
  }
  EXPECT_EQ(result.output,
            "first\n[killed after " + std::to_string(wanted.timeout_secs) + "s timeout]");
  // A command killed at its limit reports the negative number of the signal, here SIGKILL.
  EXPECT_EQ(result.exit_code, -9);
  EXPECT_TRUE(result.timed_out);
  EXPECT_GE(result.elapsed_secs, 1);
  EXPECT_LT(result.elapsed_secs, 60);
  EXPECT_TRUE(ends(id));
}

TEST_F(ExecCommandTest, SaysThatItWasCancelledAndLeavesNothing) {
  std::optional<ExecResult> result, next;
  Task<void> task = spawn([&] {
    result = run(request(kStubborn));
    // This starts in a task that is already cancelled, so it must come back without running
    // anything.
    next = run({.command = "echo", .workdir = "not/made"});
  });
  const pid_t id = written_id();
  task.cancel();
  // Index 0 stands for the end of the task and index 1 for the deadline, so a cancellation that
  // hangs fails here instead of blocking the test.
  EXPECT_EQ(wait_any(task.end(), at(after(60s))).index(), 0u);
  EXPECT_TRUE(ends(id));
  ASSERT_TRUE(result && next);
  EXPECT_EQ(result->output, "first\n[interrupted by the user before this finished]");
  EXPECT_EQ(result->exit_code, -1);
  EXPECT_TRUE(result->cancelled);
  EXPECT_EQ(next->output, "[cancelled before execution]");
  EXPECT_TRUE(next->cancelled);
  // A command that runs gets its missing workdir created, see RunsWhereItIsToldTo. A cancelled one
  // must not leave even that.
  EXPECT_FALSE(std::filesystem::exists(root / "not"));
}

// Nobody is kept waiting for that, but who looks at the files may wait.
TEST_F(ExecCommandTest, LetsAStoppedCommandTidyUp) {
  ExecRequest slow =
      request("trap 'sleep 1; touch saved; exit' TERM; echo $$ >id; sleep 1000 & wait");
  // The same path goes into the mark and to await_end_of_command below, which finds the command by
  // it.
  slow.env[kCommandMark] = root.path();
  Task<void> task = spawn([&] { run(slow); });
  written_id();
  task.cancel();
  wait_for(task.end());
  // The trap sleeps for a second before it creates the file. That it isn't there yet shows that
  // the task ended without waiting for the trap.
  EXPECT_FALSE(std::filesystem::exists(root / "saved"));
  await_end_of_command(root.path());
  EXPECT_TRUE(std::filesystem::exists(root / "saved"));
}

TEST_F(ExecCommandTest, IsListedByTheLineThatTheAgentWrote) {
  ExecRequest slow = request("echo $$ >id; sleep 1000; echo 'done'");
  slow.env[kCommandMark] = command_mark(root.path(), "turn", "call");
  const Task<void> task = spawn([&] { run(slow); });
  written_id();
  // The id is made from the same root, turn and call as the mark above; with other parts the
  // command wouldn't be found.
  const auto running = find_running_command(command_id(root.path().native(), "turn", "call"));
  ASSERT_TRUE(running);
  EXPECT_EQ(running->line, slow.command);
}

// But for what was made to stay.
TEST_F(ExecCommandTest, LeavesServersThatEndWithTheirTurn) {
  // The first sleep stays in the session of the command, while setsid gives the second one its
  // own. The loop waits for "away" because that shell starts in the background and might otherwise
  // write its id after the command has ended.
  ExecRequest serving = request(
      "sleep 1000 >/dev/null & echo $! >id; setsid sh -c 'echo $$ >away; exec sleep 1000' "
      ">/dev/null & until [ -s away ]; do sleep 0.01; done");
  serving.env[kCommandMark] = command_mark(root.path(), "turn", "call");
  run(serving);
  const auto id = [&](const char* name) {
    return static_cast<pid_t>(std::stoi(read_file(root / name).value()));
  };
  // A turn that didn't start the command ends nothing and says so. The right one ends the first
  // sleep but spares the one with its own session.
  EXPECT_FALSE(end_left_running(root.path(), {"other"}));
  EXPECT_TRUE(is_alive(id("id")));
  EXPECT_TRUE(end_left_running(root.path(), {"turn"}));
  EXPECT_FALSE(is_alive(id("id")));
  EXPECT_TRUE(is_alive(id("away")));
  ::kill(id("away"), SIGKILL);
}

// Who tries something out with a copy of his data has the same chats there.
TEST_F(ExecCommandTest, LeavesCommandsOfDaemonsWithOtherData) {
  ExecRequest serving = request("sleep 1000 >/dev/null & echo $! >id");
  serving.env[kCommandMark] = command_mark(root.path(), "turn", "call");
  run(serving);
  const std::uint32_t command = command_id(root.path().native(), "turn", "call");
  const char* const before = std::getenv("BRASK_DATA_DIR");
  const std::string ours = before ? before : "";  // an empty one is as good as none
  EXPECT_TRUE(find_running_command(command));
  ::setenv("BRASK_DATA_DIR", root.path().c_str(), 1);
  // The command was started under the former data directory, so with this one it counts as
  // somebody else's, though its mark fits.
  EXPECT_FALSE(find_running_command(command));
  EXPECT_FALSE(end_left_running(root.path()));
  EXPECT_TRUE(is_alive(written_id()));
  ::setenv("BRASK_DATA_DIR", ours.c_str(), 1);
  EXPECT_TRUE(end_left_running(root.path()));
}

TEST_F(ExecCommandTest, KillsWhatLeftItsSession) {
  std::optional<ExecResult> result;
  Task<void> task = spawn([&] {
    // The inner shell has a session of its own, and the subshell that started it ends at once. So
    // neither the process group nor the chain of parents leads from the command to it.
    result = run(request("(setsid sh -c 'echo $$ >id; exec sleep 1000' &); sleep 1000"));
  });
  const pid_t id = written_id();
  task.cancel();
  wait_for(task.end());
  EXPECT_TRUE(ends(id));
}

// GoogleTest skips this unless it is asked for by name, as the next test does in a second process.
TEST(ExecCommand, DISABLED_RunsForLong) {
  const std::filesystem::path root = OtherProcess::argument();
  run_exec_command(root, {.command = "echo $$ >id; exec sleep 1000",
                          .output_path = root / "output.txt",
                          .env = {{"PATH", own_environment().at("PATH")}},
                          .timeout_secs = 60});
}

TEST_F(ExecCommandTest, EndsWithADaemonThatIsKilled) {
  // The directory is handed over as the argument of the other process, so the id it writes appears
  // where written_id() looks.
  OtherProcess daemon("ExecCommand.DISABLED_RunsForLong", root.path());
  const pid_t id = written_id();
  EXPECT_TRUE(is_alive(id));
  daemon.kill();
  EXPECT_TRUE(ends(id));
}

TEST_F(ExecCommandTest, EndsACommandThatFillsTheDisk) {
  const ExecRequest wanted = request("cat /dev/zero");
  const ExecResult result = run(wanted);
  EXPECT_THAT(result.output, EndsWith("\n[killed after writing more than 256 MiB]"));
  EXPECT_EQ(result.exit_code, -9);
  // Both ends are left of it.
  const std::string left = read_file(*wanted.output_path).value();
  // More than 256 MiB were written, but the file is reduced to less than 3 MiB: the command line
  // with the beginning, a note on what was removed, and the latest bytes.
  EXPECT_LT(left.size(), 3u << 20);
  EXPECT_THAT(left, testing::AllOf(StartsWith("$ cat /dev/zero\n"),
                                   testing::HasSubstr(" bytes removed here]…\n"),
                                   EndsWith(std::string(1000, '\0'))));
}

TEST_F(ExecCommandTest, LeavesWhatACommandStartedOnPurpose) {
  const ExecResult result = run(request("sleep 1000 & echo $! >id"));
  EXPECT_EQ(result.exit_code, 0);
  // The sleep inherits the output of the command, so waiting until everybody has closed it would
  // last up to the time limit.
  EXPECT_LT(result.elapsed_secs, 60);
  const pid_t id = written_id();
  EXPECT_TRUE(is_alive(id));
  ::kill(id, SIGKILL);
}

TEST_F(ExecCommandTest, LetsNothingThatStaysFillTheDisk) {
  const ExecRequest wanted = request("yes & echo $! >id");
  run(wanted);
  const pid_t id = written_id();
  std::uintmax_t largest = 0;
  // `largest` keeps the peak, so a size below it means that the file was shortened in between:
  // after 100 and then 40 bytes, 40 < 100.
  const auto has_begun_anew = [&] {
    const auto size = std::filesystem::file_size(*wanted.output_path);
    largest = std::max(largest, size);
    return size < largest;
  };
  const Deadline deadline = after(30s);
  while (!has_begun_anew() && Clock::now() < deadline) sleep_for(10ms);
  EXPECT_TRUE(has_begun_anew());
  EXPECT_TRUE(is_alive(id));
  ::kill(id, SIGKILL);
}

}  // namespace
}  // namespace brask
