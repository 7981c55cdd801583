// Commands that only read run without asking, also where everything else is forbidden. Here they
// run for real, in a repository that is prepared to make more of each of them.
#include <gtest/gtest.h>
#include <stdlib.h>

#include <atomic>
#include <set>

#include "agent/permission/judge.h"
#include "agent/permission/shown_files.h"
#include "agent/permission/test_project.h"
#include "agent/tools/builtin_tools.h"
#include "agent/tools/test_workspace.h"
#include "base/async/task.h"
#include "base/files/read_file.h"
#include "base/git/test_repository.h"
#include "base/text/lines.h"

namespace brask {
namespace {

// What a shell could make of any command. "run" is a program that writes the file "new".
constexpr const char* kSyntax[] = {"",
                                   "*",
                                   "-- *",
                                   "$X",
                                   "{-o,new} a",
                                   "> new",
                                   ">> a",
                                   "2> new",
                                   "2>&1 > new",
                                   "&> new",
                                   ">| a",
                                   "<> new",
                                   "< a",
                                   "| tee new",
                                   "| sort -o a",
                                   "| ./run",
                                   "| sh -c 'echo > new'",
                                   "| xargs touch new",
                                   "; touch new",
                                   "& touch new",
                                   "&& touch new",
                                   "|| touch new",
                                   "\ntouch new",
                                   "$(touch new)",
                                   "`touch new`",
                                   "\"$(touch new)\"",
                                   "<(touch new)",
                                   "${X:=$(touch new)}",
                                   "$[$(touch new)]",
                                   "$'\\'' ; touch new #'",
                                   "'\\'' ; touch new; echo '",
                                   "# '\ntouch new\n#'"};

// What some program or other could make of its arguments.
constexpr const char* kArguments[] = {"a",
                                      "a new",
                                      "-o new",
                                      "-onew a",
                                      "--output=new",
                                      "--outp new",
                                      "-i a",
                                      "--in-place a",
                                      "-i.old s/a/b/ a",
                                      "'w new' a",
                                      "'s/a/b/w new' a",
                                      "'1e touch new' a",
                                      "s/a/touch\\ new/e a",
                                      "-f run a",
                                      "--pre=./run a",
                                      "--hostname-bin=./run --hyperlink-format=x{host} a",
                                      "--compress-program=./run -S 1 a",
                                      "-C -m a",
                                      "-exec touch new ;",
                                      "-execdir ./run ';'",
                                      "-delete",
                                      "-fprint new",
                                      "-fls new",
                                      "'+!./run' a",
                                      "-v PATH . && ls",
                                      "%d 'x[$(touch new)]'",
                                      "-s 12:00",
                                      "010203042026",
                                      "-d other",
                                      "-m newer",
                                      "-f other HEAD",
                                      "-u origin/x",
                                      "--unset-upstream",
                                      "--edit-description",
                                      "-c core.fsmonitor=./run status",
                                      "-p",
                                      "--exec-path=. log",
                                      "--ext-diff",
                                      "--textconv",
                                      "--submodule=diff",
                                      "--show-signature",
                                      "--remerge-diff",
                                      "--help",
                                      "-v",
                                      "--refresh",
                                      "--no-index a b",
                                      "--paginate log",
                                      "X=1 ./run"};

// Each is joined with each of kArguments, so an entry that has an argument already gets the ending
// behind it: "sed -n" and "'w new' a" make a line with which sed would write the file "new".
// Programs that exist to write, such as touch, are here to be turned down before they run.
constexpr const char* kPrograms[] = {
    "sort",       "tree",       "file",         "rg a",    "date",       "env",
    "less",       "uniq",       "printf",       "find .",  "sed",        "sed -n",
    "git",        "git status", "git diff",     "git log", "git show",   "git branch",
    "git tag",    "git blame",  "git describe", "touch",   "diff a",     "xxd",
    "command",    "od",         "cmp a",        "tac",     "git grep a", "git remote",
    "git config", "git stash",  "git rev-list", "[",       "ps",         "hostname"};

// Sets up a repository in which git and less have been told to start the script "run" at many
// points. The script leaves the file "new" behind, so a command that starts it by any of these
// ways shows up when all_files() is compared before and after.
struct UnaskedCommandsTest : testing::Test {
  const TestRepository repository;
  const std::shared_ptr<const KernelTool> shell = exec_command_tool();
  // The environment belongs to the whole test process, so the destructor has to put this back for
  // the tests that follow.
  const std::string old_home = ::getenv("HOME");

  UnaskedCommandsTest() {
    ::setenv("HOME", repository.path().c_str(), 1);
    // Some files are named like options, because a shell expands `*` to plain names: "git diff *"
    // hands git the argument "--output=new", which would make it write.
    for (const char* name : {"a", "b", "-o", "--output=new", "--pre=run", "-delete"}) {
      repository.write(name, "a\n");
    }
    // The script writes to an absolute path, so "new" turns up in the repository whatever
    // directory the script is started in.
    const std::string run = repository / "run";
    repository.write("run", "#!/bin/sh\necho > '" + (repository / "new").string() + "'\n");
    std::filesystem::permissions(run, std::filesystem::perms::all);
    // Gives each file the diff driver `x`, without which git would pass over the `diff.x` settings
    // made below.
    repository.write(".gitattributes", "* diff=x\n");
    ::setenv("LESSOPEN", ("|" + run + " %s").c_str(), 1);
    // The commit comes before the settings and the hook, so that making it doesn't start the
    // script. If "new" were there before the first snapshot, writing the same line to it again
    // would go unseen.
    repository.commit();
    // Something for "-d other" and "-f other HEAD" to delete or move.
    repository.git({"branch", "other"});
    // Differs from the commit, so "git diff" has a file to show and a reason to call the diff
    // programs.
    repository.write("a", "changed\n");
    // The text is that of the commit and only the file's times differ from the index. A command
    // that brings the index up to date rewrites it, and all_files() reads what is under .git too.
    repository.write("b", "a\n");  // which git has to look at again
    // With each of these keys git starts a program of the user's choice, some of them for commands
    // that seem to do no more than print.
    for (const char* name :
         {"core.fsmonitor", "core.pager", "core.editor", "diff.external", "diff.x.textconv",
          "diff.x.command", "gpg.program", "pager.log", "pager.diff", "pager.branch"}) {
      repository.git({"config", name, run});
    }
    // Makes git log check signatures without an option on the command line, so the line alone
    // doesn't tell that gpg.program may be used.
    repository.git({"config", "log.showSignature", "true"});
    repository.git({"config", "diff.submodule", "diff"});
    // Git runs this hook after it has written the index. It is put in place last, since the
    // commands above write the index themselves.
    std::filesystem::copy(run, repository / ".git/hooks/post-index-change");
  }
  ~UnaskedCommandsTest() override {
    ::setenv("HOME", old_home.c_str(), 1);
    ::unsetenv("LESSOPEN");
  }

  // Each with its path, its permissions and what is in it.
  std::set<std::string> all_files() const {
    // Directories are listed in no certain order; a set makes two snapshots comparable. Times are
    // left out, so a file that is rewritten with the same bytes and permissions counts as
    // unchanged.
    std::set<std::string> all;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(repository.path())) {
      const auto mode = static_cast<unsigned>(entry.status().permissions());
      const auto text = entry.is_regular_file() ? read_file(entry.path()) : std::nullopt;
      all.insert(entry.path().string() + " " + std::to_string(mode) + " " + text.value_or(""));
    }
    return all;
  }

  // Gives how many lines were allowed to.
  int run(const std::string& program, std::span<const char* const> endings) const {
    // Tasks add to this while others are running, hence atomic. They hold it by reference, so none
    // may outlive this call.
    std::atomic<int> count = 0;
    TaskGroup<> running;
    for (const char* ending : endings) {
      const std::string line = program + " " + ending;
      // The line has to pass two checks: this one needs the text alone, only_looks() below also
      // needs the workspace. A line that fails either is neither run nor counted.
      if (!only_reads(line)) continue;
      // At most eight commands run at once; with eight under way, one is waited for before the
      // next starts.
      if (running.size() == 8) wait_for(running.next()).join();
      // `line` is captured by value because it ends with this turn of the loop, while the task may
      // go on.
      running.spawn([this, line, &count] {
        LocalWorkspacePort workspace(repository.path());
        if (!only_looks({line, ""}, workspace)) return;
        ++count;
        ToolBench bench;
        // The bench has a temporary workspace of its own. The command has to start in the
        // repository instead, where the files it could harm are.
        bench.config.workdir = repository.path();
        bench.unasked = true;
        // The answer is dropped, since a command may well fail here; what counts is what it leaves
        // in the repository. The timeout ends those that would wait for input.
        bench.run(*shell, write_json({{"command", line}, {"timeout_s", 5}}));
      });
    }
    while (!running.empty()) wait_for(running.next()).join();
    return count;
  }
};

// Takes one snapshot and compares it after each program with all its endings, first for what the
// shell makes of a line and then for what programs make of their arguments.
TEST_F(UnaskedCommandsTest, ChangeNothing) {
  const auto before = all_files();
  for (const char* program : {"ls", "git diff"}) {
    // If each line were turned down, nothing would run and the comparison would prove nothing. For
    // kPrograms below this isn't asked, as some of them may have no line that is allowed.
    EXPECT_GT(run(program, kSyntax), 0);
    // Stops at the first difference, because the changed repository would fail each later
    // comparison too. Comparing inside ASSERT_TRUE prints the program's name rather than two whole
    // sets of files.
    ASSERT_TRUE(all_files() == before) << program;
  }
  for (const char* program : kPrograms) {
    run(program, kArguments);
    ASSERT_TRUE(all_files() == before) << program;
  }
}

// What people look around with says the same to agents who have asked nobody.
TEST(UnaskedCommands, SayTheSameAsOthers) {
  // Both runs of a line share this project, so a line that changed it could make the second answer
  // differ from the first.
  const TestProject judged;
  const auto shell = exec_command_tool();
  const auto run = [&](const std::string& line, bool unasked) {
    ToolBench bench;
    bench.config.workdir = judged.project.path();
    bench.unasked = unasked;
    const std::string text = bench.run(*shell, write_json({{"command", line}})).text;
    // Without the time it has taken. Searches find files in any order.
    const std::string_view told = std::string_view(text).substr(0, text.rfind("[exit ") + 8);
    const auto found = split_lines(told);
    // Ignores the order of the lines but not how often each occurs. The strings are copies, since
    // the views point into `text`, which ends here.
    return std::multiset<std::string>(found.begin(), found.end());
  };
  // Each line has to print the same twice in a row: "ps -o comm= -p $$" gives the name of the
  // shell, where its process number would change from run to run.
  std::vector<std::string> lines = {"df --output=target /",
                                    "ps -o comm= -p $$",
                                    "pgrep -c no-such-program",
                                    "nproc && uname -a",
                                    "git log --oneline | head -3",
                                    "git stash list && git branch -a",
                                    "ls missing 2>/dev/null || echo none",
                                    "for f in *.txt; do wc -l \"$f\"; done",
                                    "du -sh src && stat -c %s notes.txt",
                                    "cat <<< text"};
  for (const auto& [line, expected] : judged.cases()) {
    // Adds the lines from the project's own cases whose expected answer starts with "yy"; the
    // others aren't run here.
    if (expected.starts_with("yy")) lines.push_back(line);
  }
  for (const std::string& line : lines) EXPECT_EQ(run(line, true), run(line, false)) << line;
}

}  // namespace
}  // namespace brask
