/*
 * Drives a RemoteWorkspacePort through a real SSH server that runs on this very machine, so what
 * the port does over connection "c1" can be checked directly in the local files and processes. The
 * fixture connects first and then builds the port, whose root has a quote and a space in its name,
 * so that wrong quoting in a script shows up. One test puts a fake docker program in place of SSH.
 * The last tests hand command lines to the permission code and expect the same verdicts, and
 * mostly the same output, there as from a LocalWorkspacePort.
 */
#include "chat/remote/remote_workspace.h"

#include <gmock/gmock.h>

#include <array>
#include <csignal>
#include <fstream>

#include "agent/permission/judge.h"
#include "agent/permission/surroundings.h"
#include "agent/tools/builtin_tools.h"
#include "agent/workspace/posix_search.h"
#include "base/async/task.h"
#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/process/process_group.h"
#include "chat/remote/agent_commands.h"
#include "models/engine_settings.h"
#include "ssh/test_machine.h"

namespace brask {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::MatchesRegex;

class RemoteWorkspaceTest : public testing::Test, public TestMachine {
 protected:
  // The connection has to stand before the port is made, since its constructor throws when the
  // machine can't be reached. The root is given with a slash at its end, yet the paths that come
  // back have to join with a single one.
  void SetUp() override {
    std::filesystem::create_directories(files / "it's here/src/deep");
    connect(connections);
    workspace.emplace(connections, "c1", (files / "it's here/").string());
  }

  // The output goes to a file beside the root, not in it, so it can't turn up in listings or
  // searches of the project.
  ExecResult exec(const std::string& command, std::uint64_t seconds = 60) {
    return workspace->exec_command(
        {.command = command, .output_path = files / "said", .timeout_secs = seconds});
  }

  // Declared before the port, which keeps a reference to it, and so destroyed after it.
  SshConnections connections{StorageRoots::from_user_root(files.path())};
  std::optional<RemoteWorkspacePort> workspace;
};

TEST_F(RemoteWorkspaceTest, ReadsAndWritesThere) {
  // A backslash counts as a separator: the file has to turn up as "src/a.txt".
  workspace->write_file("src\\a.txt", "one\ntwo\nthree: 3\n");
  EXPECT_EQ(read_file(files / "it's here/src/a.txt"), "one\ntwo\nthree: 3\n");
  // "one" is only the beginning of what the file holds. The whole content has to match, or nothing
  // is written.
  EXPECT_FALSE(workspace->write_file_if_unchanged("./src/a.txt", "one", "x"));
  // A missing file is not the same as an empty one, so expecting "" doesn't create it.
  EXPECT_FALSE(workspace->write_file_if_unchanged("src/none", "", "x"));
  EXPECT_TRUE(workspace->write_file_if_unchanged("src/a.txt", "one\ntwo\nthree: 3\n", "é1\n2\n3"));

  // Folds a read into one text: the content, "|", the number of lines or "?" when it isn't known,
  // and " cut" when the budget ended it.
  const auto lines = [&](LineWindow window, std::size_t budget = 100) {
    const auto read = workspace->read_lines("src/a.txt", window, budget);
    return read.content + "|" + (read.total_lines ? std::to_string(*read.total_lines) : "?") +
           (read.truncated ? " cut" : "");
  };
  EXPECT_EQ(lines({.first = 1, .last = UINT64_MAX}), "é1\n2\n3|3");
  // The window closes before the end of the file, so the total stays unknown. A window that
  // reaches the last line, or lies behind it as 9 to 9 does, tells that there are 3.
  EXPECT_EQ(lines({.first = 2, .last = 2}), "2\n|?");
  EXPECT_EQ(lines({.first = 2, .last = 3}), "2\n3|3");
  EXPECT_EQ(lines({.first = 9, .last = 9}), "|3");
  // "é" takes two bytes but comes back whole with a budget of 1: no character is split. The lines
  // are still counted to the end.
  EXPECT_EQ(lines({.first = 1, .last = 9}, 1), "é|3 cut");

  EXPECT_TRUE(workspace->stat("src").is_dir);
  // Two bytes for "é", three digits and two newlines make 7; no newline is added at the end.
  EXPECT_EQ(workspace->stat("src/a.txt").size_bytes, 7U);
  EXPECT_FALSE(workspace->stat("src/none").exists);
  workspace->write_file("src/B", "");
  // The entries come sorted with capitals before small letters: "B", "a.txt", "deep".
  const auto entries = workspace->read_dir("src");
  ASSERT_EQ(entries.size(), 3U);
  EXPECT_EQ(entries[0].path, files / "it's here/src/B");
  EXPECT_EQ(entries[2].name, "deep");
  workspace->remove_file("src/B");
  EXPECT_FALSE(workspace->stat("src/B").exists);
  // Only files can be removed this way; a directory is refused even when it is empty.
  EXPECT_THROW(workspace->remove_file("src/deep"), WorkspaceError);
}

TEST_F(RemoteWorkspaceTest, TellsWhereLinksLead) {
  const auto root = files / "it's here";
  const auto link = [&](const char* to, const char* name) {
    std::filesystem::create_symlink(to, root / name);
  };
  // A relative target counts from the directory of the link, so this leads to "new/$HOME" under
  // the root. Nothing exists there, and "$HOME" is a plain name that no shell may expand.
  link("../new/$HOME", "src/gone");
  link("src/gone", "twice");
  link("/etc/../usr", "out");
  // Leads to itself. Resolving has to stop and leave the path as it is, "round/x", instead of
  // going on forever.
  link("round", "round");
  // The newline belongs to the target. A shell's $(...) would drop it, and "line" would then lead
  // to "src/gone" and on to "new/$HOME" instead of "/etc".
  link("src/gone\n", "line");
  link("/etc", "src/gone\n");
  const std::string top = files.path();
  // Links are followed before ".." is applied, and parts that don't exist are kept. "twice/x/../y"
  // goes over "src/gone" to "new/$HOME/x/../y" and so to "new/$HOME/y". "~" is the home there,
  // which is the top directory of the test machine.
  EXPECT_THAT(
      workspace->real_paths({"twice/x/../y", "out//lib", "line", "src/./deep/../none/", "/", "~",
                             "~/a b", "round/x"}),
      ElementsAre(root.string() + "/new/$HOME/y", "/usr/lib", "/etc", root.string() + "/src/none",
                  "/", top, top + "/a b", root.string() + "/round/x"));
  // The length is given because a literal alone would end at the NUL. Such a path has to be
  // refused, as no argument of a command can carry that byte.
  EXPECT_THAT(failure_of([&] { workspace->read_file(std::string("src/a\0", 6)); }),
              HasSubstr("NUL"));
}

TEST_F(RemoteWorkspaceTest, SearchesThere) {
  workspace->write_file("src/deep/a.rs", "let x = a::b;\n");
  workspace->write_file("node_modules/a.rs", "let x;\n");
  workspace->write_file("top.rs", "fn x() {}\n");
  std::filesystem::create_directory_symlink("/etc", files / "it's here/out");
  const auto glob = [&](const std::string& pattern, std::optional<std::string> path = {},
                        std::size_t limit = 10) {
    // Sorted here, so that the expectations don't hang on the order in which files are found.
    auto found = workspace->glob(pattern, path, limit, BashPermissionPolicy::smart).paths;
    std::ranges::sort(found);
    return found;
  };
  EXPECT_THAT(glob("**/*.rs"), ElementsAre("src/deep/a.rs", "top.rs"));
  EXPECT_EQ(glob("**/*.rs", {}, 1).size(), 1U);
  // However the path is spelled, the results are relative to the root and not to the folder that
  // was searched.
  EXPECT_THAT(glob("**/*.rs", "./src//deep"), ElementsAre("src/deep/a.rs"));
  EXPECT_THAT(glob("*.rs", "src/deep/a.rs"), ElementsAre("src/deep/a.rs"));
  // A link that leads out, an absolute path, a climb by ".." and a path that doesn't exist all get
  // the same refusal.
  for (const char* path : {"out", "/etc", "src/../..", "src/none"}) {
    EXPECT_THAT(failure_of([&] { glob("*", path); }), HasSubstr("must stay within")) << path;
  }

  const auto found = workspace->grep("let .* = a::b", std::nullopt, 10).matches;
  ASSERT_EQ(found.size(), 1U);
  EXPECT_EQ(found[0].path, "src/deep/a.rs");
  EXPECT_EQ(found[0].line_number, 1U);
  EXPECT_EQ(found[0].line_text, "let x = a::b;");
  // Nine MiB of empty lines before the match make the file too large to search. It has to be named
  // as passed over, even when it is the very path asked for, so that the model doesn't take
  // silence for "no match".
  workspace->write_file("src/big.log", std::string(9 << 20, '\n') + "let y;\n");
  for (const char* path : {".", "src/big.log"}) {
    EXPECT_THAT(workspace->grep("let y", path, 10).passed_over, ElementsAre("src/big.log")) << path;
  }
  // Also beside a folder that can't be read.
  EXPECT_THAT(exec("rg() { echo './pgdata: Permission denied' >&2; return 2; }; " +
                   posix_search::grep(".", "let y", 10))
                  .output,
              HasSubstr("src/big.log:larger:"));
  EXPECT_THAT(failure_of([&] { workspace->grep("(", std::nullopt, 10); }),
              HasSubstr("remote workspace error: SSH grep at "));
  // What can't be read there has no matches, as on this machine.
  const auto checked = [](const char* errors) {
    // A run that printed one path and these errors and ended with status 1.
    return posix_search::checked_output("glob", "there", {"./a\n", errors, 1});
  };
  // Both wordings count, that of find and that with "(os error 13)". The paths that were found are
  // kept although the status is a failure.
  EXPECT_EQ(checked("find: './pgdata': Permission denied\n"), "./a\n");
  EXPECT_EQ(checked("./pgdata: Permission denied (os error 13)\n"), "./a\n");
  // One line of another kind is enough to make the whole run fail, and so is a failure that
  // explains nothing.
  EXPECT_THROW(checked("find: './pgdata': Permission denied\nsh: no such command\n"),
               WorkspaceError);
  EXPECT_THROW(checked(""), WorkspaceError);
}

TEST_F(RemoteWorkspaceTest, RunsCommandsThereAndLeavesNothingOfThem) {
  EXPECT_THAT(exec("pwd; exit 3").output,
              MatchesRegex(".*it's here\n\\[exit 3, [0-9]+\\.[0-9][0-9]s\\]"));
  // The ssh program uses 255 for its own failures, so a command that ends with it must not be
  // taken for a lost connection.
  EXPECT_EQ(exec("exit 255").exit_code, 255);

  const auto process = [&] { return static_cast<pid_t>(std::stol(*read_file(files / "id"))); };
  // timeout moves into a process group of its own, so a signal to the group of the shell alone
  // wouldn't reach the sleep. The exec keeps the process id, so the number in "id" is that of the
  // sleep itself.
  const std::string lasting = "timeout 300 sh -c 'echo $$ > ../id; exec sleep 300' | cat";
  // Waits up to 30 seconds, 1500 times 20 ms, for the process to go.
  const auto ends = [&] {
    for (int tries = 0; tries < 1500 && is_alive(process()); ++tries) {
      sleep_for(std::chrono::milliseconds(20));
    }
    return !is_alive(process());
  };
  // The shell creates the file before echo fills it, so that it exists is not enough: process()
  // would throw on an empty text.
  const auto has_begun = [&] { return !read_file(files / "id").value_or("").empty(); };
  ExecResult late;
  // A busy machine needs more time to begin.
  for (std::uint64_t limit = 1; !has_begun() && limit < 100; limit *= 4) {
    late = exec("echo before; " + lasting, limit);
    EXPECT_TRUE(late.timed_out);
    EXPECT_THAT(late.output, HasSubstr("[killed after " + std::to_string(limit) + "s"));
  }
  EXPECT_THAT(late.output, testing::StartsWith("before\n["));
  EXPECT_TRUE(ends());

  // The id of the first run would otherwise look like the beginning of the second.
  std::filesystem::remove(files / "id");
  auto cancelled = spawn([&] { return exec(lasting); });
  while (!has_begun()) sleep_for(std::chrono::milliseconds(5));
  cancelled.cancel();
  EXPECT_TRUE(cancelled.join().cancelled);
  EXPECT_TRUE(ends());
}

// The user may have "./node_modules/.bin" in PATH there, for the commands that he has allowed.
TEST_F(RemoteWorkspaceTest, StartsNoProgramOfTheProjectUnasked) {
  // Bash reads one file or the other depending on whether it is a login shell. The empty entry at
  // the front of LD_LIBRARY_PATH stands for the current directory, and so for the project, just as
  // "./theirs" does.
  for (const char* file : {".bashrc", ".bash_profile"}) {
    std::ofstream(files / file) << "export PATH=./theirs:~/mine:$PATH LD_LIBRARY_PATH=:/opt/lib\n";
  }
  const auto add = [&](const std::filesystem::path& program, const std::string& script) {
    std::filesystem::create_directories(program.parent_path());
    replace_file(program, "#!/bin/sh\n" + script + "\n", {.mode = 0700});
  };
  const auto project = files / "it's here";
  // Each of these notes its call in "ran" in the home directory. While that file doesn't exist,
  // none of them was started.
  for (const char* name :
       {"bash",     "cat", "env", "find", "git",    "grep", "head",  "ls",   "mkfifo", "pkill",
        "readlink", "rg",  "rm",  "sed",  "setsid", "sh",   "sleep", "stat", "tail",   "tr"}) {
    add(project / "theirs" / name, "echo \"$0\" >>~/ran");
  }
  add(files / "mine/tell", "echo \"${LD_LIBRARY_PATH-none}\"");
  workspace->write_file("a", "one\n");
  workspace->read_dir(".");
  workspace->read_lines("a", {.first = 1, .last = 1}, 100);
  workspace->glob("*", {}, 10, BashPermissionPolicy::smart);
  workspace->grep("one", {}, 10);
  const auto around = surroundings_of(*workspace);
  around->look_at(project / "a", project);
  around->walk(project, {}, [](const auto&, const auto*) { return true; });
  const auto said = [&](const char* line, bool is_allowed) {
    const ExecResult result = workspace->exec_command(
        {.command = line, .output_path = files / "said", .login = is_allowed, .timeout_secs = 60});
    return result.output.substr(0, result.output.find("["));
  };
  // Without a login, the entries that depend on the current directory are gone from both
  // variables, but the user's others stay: "tell" is still found in "~/mine", and ":/opt/lib" has
  // become "/opt/lib".
  EXPECT_EQ(said("cat a; tell; pwd", false), "one\n/opt/lib\n" + project.string() + "\n");
  EXPECT_EQ(read_file(files / "ran"), std::nullopt);
  // A line that was allowed gets the user's environment unchanged, so here the project's own "ls"
  // does run.
  EXPECT_THAT(said("tell; ls", true), testing::StartsWith(":/opt/lib"));
  EXPECT_EQ(read_file(files / "ran"), "./theirs/ls\n");
}

TEST_F(RemoteWorkspaceTest, KnowsWhoseServerRunsThere) {
  // The server's output goes nowhere, so the command can end while the server goes on. The mark in
  // its environment is what ties it to the session and turn later.
  workspace->exec_command({.command = "sleep 1000 >/dev/null 2>&1 & echo $! >id",
                           .output_path = files / "said",
                           .env = {{kCommandMark, command_mark(files.path(), "turn", "call")}},
                           .timeout_secs = 60});
  const pid_t server = std::stoi(read_file(files / "it's here/id").value());
  // Others work on this machine as well.
  auto all = agent_commands_on(connections.target("c1"));
  std::erase_if(all, [&](const auto& it) { return it.command.session_id != files.path(); });
  ASSERT_EQ(all.size(), 1U);
  EXPECT_EQ(all[0].command.turn_id, "turn");
  EXPECT_EQ(all[0].command.line, "sleep 1000");
  EXPECT_EQ(all[0].command.directory, files / "it's here");
  all[0].end(false);
  for (const Deadline end = after(std::chrono::seconds(20)); is_alive(server);) {
    ASSERT_LT(Clock::now(), end);
    sleep_for(std::chrono::milliseconds(10));
  }
}

TEST_F(RemoteWorkspaceTest, EndsWhatTurnsHaveLeftRunningThere) {
  // Starts a line under the mark of a turn and returns the id it wrote. With is_ours false, a "9"
  // put in after the first space makes the mark that of another daemon for the same session.
  const auto serve = [&](const char* turn, const std::string& line, bool is_ours = true) {
    std::string mark = command_mark(files.path(), turn, "call");
    if (!is_ours) mark.insert(mark.find(' ') + 1, "9");
    workspace->exec_command({.command = line,
                             .output_path = files / "said",
                             .env = {{kCommandMark, mark}},
                             .timeout_secs = 60});
    return std::stoi(read_file(files / "it's here/id").value());
  };
  const std::string server = "sleep 1000 >/dev/null 2>&1 & echo $! >id";
  // An ignored signal stays ignored in the programs a shell starts, so this sleep doesn't react to
  // TERM and takes a stronger signal to end.
  const pid_t deaf = serve("one", "trap '' TERM; " + server);
  const pid_t other = serve("two", server);
  // Another daemon may have a copy of the data, and so the same chats.
  const pid_t theirs = serve("one", server, false);
  // It was made to outlive who has started it, as terminal multiplexers are.
  const pid_t apart = serve("one",
                            "rm id; setsid sh -c 'echo $$ >id; sleep 1000; :' >/dev/null "
                            "2>&1 & until [ -s id ]; do sleep 0.01; done");
  const CommandTarget there = connections.target("c1");
  // Only the turns named are ended; "three" has left nothing and does no harm. The checks follow
  // without waiting, so the processes have to be gone when the call returns.
  end_left_running_on(there, files.path(), {"one", "three"});
  EXPECT_FALSE(is_alive(deaf));
  EXPECT_TRUE(is_alive(other));
  // Without a list of turns it covers the whole session, but still neither what moved to a session
  // of its own by setsid nor what bears another daemon's mark.
  end_left_running_on(there, files.path());
  EXPECT_FALSE(is_alive(other));
  EXPECT_TRUE(is_alive(apart));
  EXPECT_TRUE(is_alive(theirs));
  ::kill(-apart, SIGKILL);
  ::kill(theirs, SIGKILL);
}

TEST_F(RemoteWorkspaceTest, ConnectsAgainWhenTheOtherSideIsBack) {
  // All of a connection hangs on one process there.
  const auto carrier =
      static_cast<pid_t>(std::stol(exec("p=$$; while [ \"$(cat /proc/$p/comm)\" != sshd ]; do "
                                        "p=$(sed -n 's/^PPid:.//p' /proc/$p/status); done; echo $p")
                                       .output));
  auto cut = spawn([&] { return exec("echo begun; touch begun; sleep 300"); });
  while (!std::filesystem::exists(files / "it's here/begun")) {
    sleep_for(std::chrono::milliseconds(5));
  }
  // The server has to stop listening before the connection is killed, or the port could connect
  // again at once and the refusal below wouldn't come.
  server.reset();
  ::kill(carrier, SIGKILL);
  EXPECT_THAT(failure_of([&] { cut.join(); }), HasSubstr("was lost while the command ran"));
  EXPECT_THAT(failure_of([&] { workspace->stat("begun"); }),
              MatchesRegex("remote workspace error: SSH connection 'c1' is no longer connected: "
                           ".*Connection refused"));
  start_server();
  // An empty text means that nothing was thrown. The same port recovers by itself once the server
  // listens again.
  while (!failure_of([&] { workspace->stat("begun"); }).empty()) {
    sleep_for(std::chrono::milliseconds(50));
  }
  EXPECT_TRUE(workspace->stat("begun").exists);

  // A connection ended on purpose is not made again, though the server is up; the message then has
  // no cause at its end.
  connections.disconnect("c1");
  EXPECT_EQ(failure_of([&] { workspace->read_file("begun"); }),
            "remote workspace error: SSH connection 'c1' is no longer connected");
}

// The fake docker accepts exactly the call in the comment below, drops its first five words and
// runs "sh -c SCRIPT" here. Any other call ends with status 9.
TEST(RemoteWorkspace, MayBeAContainer) {
  const TemporaryDirectory files;
  // "exec -i -u me box sh -c SCRIPT"
  replace_file(files / "docker",
               "#!/bin/sh\ncase \"$*\" in 'exec -i -u me box sh -c '*) shift 5 ;; "
               "*) exit 9 ;; esac\nexec \"$@\"\n",
               {.mode = 0700});
  SshConnections connections(StorageRoots::from_user_root(files / "data"));
  const auto made =
      connections.connect({.id = "c2",
                           .host = "local",
                           .container = ContainerWorkspaceConfig{.name = "box",
                                                                 .access = "auto",
                                                                 .local = true,
                                                                 .docker_path = files / "docker",
                                                                 .shell = "sh",
                                                                 .user = "me"}});
  ASSERT_EQ(made.error.value_or(""), "");
  RemoteWorkspacePort workspace(connections, "c2", (files / "project").string());
  // Neither the root nor "a" exists yet, so writing has to create the folders.
  workspace.write_file("a/b.txt", "one\n");
  EXPECT_EQ(workspace.read_file("a/b.txt"), "one\n");
  EXPECT_EQ(workspace.grep("on.", std::nullopt, 5).matches.size(), 1U);
  EXPECT_THAT(workspace.exec_command({.command = "cat a/b.txt; exit 4", .timeout_secs = 60}).output,
              testing::StartsWith("one\n[exit 4, "));

  // Whether it still answers is seen without a new shell.
  const auto shell = [&] { return connections.target("c2").read("", "echo $$"); };
  const std::string waiting = shell();
  connections.doubt("c2");
  // The same process id means that the shell that was open before the doubt still serves.
  EXPECT_EQ(shell(), waiting);
}

// What people and their agents do all day.
struct EverydayLine {
  const char* text;
  // False for lines that change something; the expected verdicts hang on it.
  bool only_reads = true;
};
// Both ports run these in turn in one directory, so a line has to put out the same when it is run
// twice. That is why those that write stand last and can be repeated without a difference.
constexpr std::array kLines = {EverydayLine{"ls -a src"},
                               EverydayLine{"pwd"},
                               EverydayLine{"cat src/a.txt"},
                               EverydayLine{"grep -rn two src | head -5"},
                               EverydayLine{"cd src && ls"},
                               EverydayLine{"git status"},
                               EverydayLine{"git diff"},
                               EverydayLine{"git log"},
                               EverydayLine{"git branch"},
                               EverydayLine{"git remote -v"},
                               EverydayLine{"git show"},
                               EverydayLine{"git blame -s src/a.txt"},
                               EverydayLine{"git rev-parse HEAD"},
                               EverydayLine{"git add -A && git status --short", false},
                               EverydayLine{"mkdir -p made && touch made/b && ls made", false}};

struct EverydayLines : RemoteWorkspaceTest {
  std::string root;
  std::shared_ptr<WorkspacePort> here, there;

  void SetUp() override {
    // Has to come first, as the commands and the remote port below need its connection.
    RemoteWorkspaceTest::SetUp();
    root = files / "it's here";
    // The second line of "a.txt" stays uncommitted, so that status, diff and blame have something
    // to show.
    exec(
        "git init -qb main . && git config user.name Ada && git config user.email ada@example.org "
        "&& git remote add origin https://example.org/a.git && echo one > src/a.txt && git add . "
        "&& git commit -qm First && echo two >> src/a.txt");
    here = std::make_shared<LocalWorkspacePort>(root);
    there = std::make_shared<RemoteWorkspacePort>(connections, "c1", root);
  }

  // In all modes.
  void expect_answers(bool is_other_program) const {
    using enum DaemonPermissionMode;
    const PermissionRuleLists none(1);
    for (const auto& [line, only_reads] : kLines) {
      for (const auto mode : {ask, auto_approve, full_access, read_only}) {
        // Full access allows all. Lines that only read are allowed in the other modes too, except
        // in ask. What remains is denied in read_only and asked about otherwise: "mkdir -p made"
        // gives ask under auto_approve and deny under read_only.
        const auto expected = mode == full_access || (only_reads && mode != ask)
                                  ? PermissionEffect::allow
                              : mode == read_only ? PermissionEffect::deny
                                                  : PermissionEffect::ask;
        for (const auto& place : {here, there}) {
          RealPaths paths(place);
          const Standing standing{
              .mode = mode, .rules = none, .is_other_program = is_other_program};
          EXPECT_EQ(judge(standing, "ExecCommand", {ExecShellIntent{line, root}}, {}, paths).effect,
                    expected)
              << line << ", " << to_word(mode) << (place == there ? ", there" : "");
        }
      }
    }
  }

  std::string output(WorkspacePort& place, const char* line) const {
    EngineSettings config = EngineSettings::fresh();
    config.workdir = place.root();
    const ToolCtx context{
        .session_directory = files / "session", .config = config, .workspace = place};
    const Json call{{"command", line}, {"description", line}};
    const std::string text = exec_command_tool()->execute(call, context).text;
    // When the line fails there is no "[exit 0, ", rfind gives npos, and the text is compared
    // whole.
    return text.substr(0, text.rfind("[exit 0, "));  // how long it took is another matter
  }
};

TEST_F(EverydayLines, AreTheSameThereAndHere) {
  expect_answers(false);
  for (const auto& [line, only_reads] : kLines) {
    EXPECT_EQ(output(*there, line), output(*here, line)) << line;
  }
}

TEST_F(EverydayLines, AreTheSameForAgentsOfOtherPrograms) { expect_answers(true); }

// As on this machine.
TEST_F(RemoteWorkspaceTest, RunsUnaskedOnlyWhatReads) {
  const std::string root = files / "it's here";
  exec("git init -q .");
  // "up" leads to the parent of whatever directory the reading process is in. From the root that
  // is the home, so "up/.ssh/id" is the key file by another way.
  exec(
      "mkdir -p src sub private; echo x | tee src/a.txt sub/b.txt private/c.txt; "
      "ln -s /proc/self/cwd/.. up; mkdir ../.ssh; touch ../.ssh/id");
  const auto is_harmless = [&](const std::string& line, const PermissionPort::FileTest& kept = {}) {
    return only_looks({line, ""}, *workspace, kept);
  };
  for (const std::string line :
       {"ls -la src", "cat src/a.txt | head -3", "git diff main..next", "git status",
        "grep -rn 'a/b' src --include=x/y", "rg x", "cat /etc/hostname", "cat ../x", "echo $KEY",
        "env | sort", "cd .. && cat x", "cat $HOME/x", "ps -e"}) {
    EXPECT_TRUE(is_harmless(line)) << line;
  }
  EXPECT_TRUE(is_harmless("cat \"" + root + "/src/a.txt\""));
  // Files that need asking have to be noticed however they are reached: by "~", by a variable,
  // glued to an option, by "<" or over a link. With "$FILE" it can't be known which file is meant.
  for (const std::string line :
       {"cat /etc/shadow", "cat ~/.ssh/id", "cat $HOME/.ssh/id", "cd -- && rg x", "cd - && cat x",
        "grep -f/etc/shadow x", "cat < /proc/1/environ", "cat up/.ssh/id", "cat $FILE", "npm test",
        "ps aux"}) {
    EXPECT_FALSE(is_harmless(line)) << line;
  }
  // What the user keeps from being read may be told of.
  const auto keeps = [](const std::filesystem::path& file) {
    // Matches what lies in the folder but not the folder itself, which is why "ls private" passes
    // below.
    return file.native().find("/private/") != std::string::npos;
  };
  // All is committed and then only "src/a.txt" changed, so "git diff" shows nothing kept, while
  // "git log -p" would show "private/c.txt".
  exec("git add . && git -c user.name=a -c user.email=a@b commit -qm x; echo y >> src/a.txt");
  for (const std::string line :
       {"git status", "git diff --stat", "git log -n 3", "ls private", "cat src/a.txt",
        "cat src/*.txt", "grep -r x sub", "git diff", "cd sub && cat b.txt", "git blame src/a.txt",
        "git show HEAD:src/a.txt", "grep -rn x . --include='a*'", "rg x -g '!private'"}) {
    EXPECT_TRUE(is_harmless(line, keeps)) << line;
  }
  // Patterns and braces count by what they expand to, and "grep -r" without a path searches the
  // current directory even when its input is redirected.
  for (const std::string line :
       {"git log -p", "cat private/c.txt", "cat p*/c.txt", "cat {private,src}/c.txt", "grep -r x .",
        "grep -r x < src/a.txt", "cd private && cat c.txt", "git show HEAD:private/c.txt"}) {
    EXPECT_FALSE(is_harmless(line, keeps)) << line;
  }
  // So a smart chat there asks as one here does, and what is denied stays so whatever is allowed.
  const PermissionRuleLists rules = {{{"Read", "private", PermissionEffect::deny},
                                      {"Write", "src/a.txt", PermissionEffect::deny},
                                      {"Delete", "src/a.txt", PermissionEffect::deny}}};
  // The first letter is the verdict under auto_approve, the second that under full_access. "rm -r
  // src" is "nn" because it would take the denied "src/a.txt" with it; "rm -r sub" touches nothing
  // denied, so it is only asked about.
  for (const auto& [line, expected] :
       std::vector<std::pair<const char*, std::string>>{{"pwd", "yy"},
                                                        {"git log -n 3", "yy"},
                                                        {"cat sub/b.txt", "yy"},
                                                        {"npm test", "?y"},
                                                        {"cat private/c.txt", "nn"},
                                                        {"grep -r x .", "nn"},
                                                        {"echo x > src/a.txt", "nn"},
                                                        {"rm -r src", "nn"},
                                                        {"rm -r sub", "?y"}}) {
    std::string judged;
    for (const auto mode :
         {DaemonPermissionMode::auto_approve, DaemonPermissionMode::full_access}) {
      // Shares no ownership: the pointer refers to the fixture's port and must not delete it.
      RealPaths paths(std::shared_ptr<WorkspacePort>(std::shared_ptr<void>(), &*workspace));
      const auto effect = judge({.mode = mode, .rules = rules}, "ExecCommand",
                                {ExecShellIntent{line, ""}}, {}, paths)
                              .effect;
      judged += effect == PermissionEffect::allow ? 'y'
                : effect == PermissionEffect::ask ? '?'
                                                  : 'n';
    }
    EXPECT_EQ(judged, expected) << line;
  }
  // To find out what "git diff" shows starts nothing either.
  exec(
      "git config filter.x.clean 'touch pwned'; echo '* filter=x' > .gitattributes; "
      "touch -d 2020-01-01 sub/b.txt");
  // The changed time of "sub/b.txt" makes git compare its content again, and for that it would run
  // the filter. "git log" doesn't look at the working files and stays harmless.
  EXPECT_FALSE(is_harmless("git status"));
  EXPECT_FALSE(is_harmless("git diff", keeps));
  EXPECT_TRUE(is_harmless("git log"));
  // The filter would have created this file, so judging the lines didn't start it.
  EXPECT_FALSE(std::filesystem::exists(files / "it's here/pwned"));
}

}  // namespace
}  // namespace brask
