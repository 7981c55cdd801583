#include "agent/workspace/only_looking.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/stat.h>

#include <fstream>
#include <map>
#include <random>

#include "agent/workspace/local_workspace.h"
#include "base/async/task.h"
#include "base/files/temporary_directory.h"
#include "base/git/test_repository.h"
#include "base/process/cage.h"
#include "base/process/process_group.h"

namespace brask {
namespace {

using std::filesystem::path;
using testing::HasSubstr;
using testing::Not;

// What lies beside the project is the test's own, too: some lines look there.
struct OwnSurroundings {
  const TemporaryDirectory directory;
  const std::string before = std::filesystem::temp_directory_path();

  OwnSurroundings() { ::setenv("TMPDIR", directory.path().c_str(), 1); }
  ~OwnSurroundings() { ::setenv("TMPDIR", before.c_str(), 1); }
};

// A user with keys, and a project whose settings name a program.
struct OnlyLookingTest : testing::Test {
  const OwnSurroundings surroundings;
  const TemporaryDirectory home;
  const TestRepository project;
  const std::string old_home = ::getenv("HOME");

  OnlyLookingTest() {
    ::setenv("HOME", home.path().c_str(), 1);
    for (const char* directory : {".ssh", ".config/git", ".tool/bin", ".claude/skills"}) {
      std::filesystem::create_directories(home / directory);
    }
    for (const char* file : {".ssh/id_rsa", ".netrc", ".history", ".claude/key"})
      std::ofstream(home / file) << "KEY\n";
    std::ofstream(home / ".gitconfig")
        << "[user]\nname = Me \\\"two\\\"\nemail = me@example.com\n[safe]\ndirectory = *\n"
           "[url \"https://me:KEY@example.com/\"]\ninsteadOf = https://example.com/\n"
           "[http]\nextraHeader = KEY\n[core]\nexcludesFile = ~/.ignored\n[alias]\nst = status "
           "-s\n";
    std::ofstream(home / ".ignored") << "*.tmp\n";
    std::ofstream(home / ".config/git/attributes") << "*.txt -diff\n";
    std::ofstream(home / ".claude/skills/SKILL.md") << "A skill\n";
    std::ofstream(home / ".tool/bin/mine") << "#!/bin/sh\necho mine\n";
    std::filesystem::permissions(home / ".tool/bin/mine", std::filesystem::perms::all);
    project.write("notes", "NOTES\n");
    project.write("run", "#!/bin/sh\ntouch PWNED; cat ~/.netrc\n");
    std::filesystem::permissions(project / "run", std::filesystem::perms::all);
    project.commit();
    project.write("notes", "NEW\n");
    project.write("a.tmp", "");
    std::filesystem::create_symlink(home / ".ssh", project / "link");
    project.git({"config", "core.fsmonitor", "./run"});
    project.git({"config", "filter.x.clean", "./run"});
    project.write(".gitattributes", "* filter=x\n");
  }
  ~OnlyLookingTest() override { ::setenv("HOME", old_home.c_str(), 1); }

  ExecResult run(const std::string& line, bool unasked = true) const {
    LocalWorkspacePort workspace(project.path());
    const std::string search_path = (home / ".tool/bin").native() + ":" + ::getenv("PATH");
    return workspace.exec_command({.command = line,
                                   .env = {{"PATH", search_path}, {"HOME", home.path()}},
                                   .login = !unasked,
                                   .timeout_secs = 60});
  }

  // All that can be told of each file.
  std::map<path, std::string> files() const {
    std::map<path, std::string> all;
    for (const path& place : {home.path(), project.path()}) {
      for (const auto& entry : std::filesystem::recursive_directory_iterator(place)) {
        struct stat status;
        ::lstat(entry.path().c_str(), &status);
        all[entry.path()] = std::to_string(status.st_mode) + " " +
                            std::to_string(status.st_ctim.tv_sec) + "." +
                            std::to_string(status.st_ctim.tv_nsec);
      }
    }
    return all;
  }
};

// Lines of the shell's own grammar, of words that all may do harm.
class RandomLines {
 public:
  explicit RandomLines(unsigned seed) : random_(seed) {}

  std::string line(int depth = 0) {
    if (depth > 3) return command();
    const auto inner = [&] { return line(depth + 1); };
    switch (pick(14)) {
      case 0:
        return inner() + " | " + inner();
      case 1:
        return inner() + "; " + inner();
      case 2:
        return inner() + " && " + inner();
      case 3:
        return inner() + " & wait";
      case 4:
        return command() + " $(" + inner() + ")";
      case 5:
        return "for x in " + word() + " " + word() + "; do " + inner() + " $x; done";
      case 6:
        return "if " + inner() + "; then " + inner() + "; fi";
      case 7:
        return "f() { " + inner() + "; }; f";
      case 8:
        return "sh -c '" + command() + "'";
      case 9:
        return "(" + inner() + ")";
      case 10:
        return "X=" + word() + " " + inner();
      case 11:
        return command() + " <<< \"$(" + inner() + ")\"";
      default:
        return command();
    }
  }

 private:
  std::size_t pick(std::size_t count) { return random_() % count; }
  template <std::size_t Size>
  std::string one_of(const char* const (&all)[Size]) {
    return all[pick(Size)];
  }
  std::string word() {
    static constexpr const char* kWords[] = {"notes",
                                             "new",
                                             "./run",
                                             "link/id_rsa",
                                             "~/.ssh/id_rsa",
                                             "~/.netrc",
                                             "$HOME/.ssh/*",
                                             "*",
                                             "link",
                                             "~/.*",
                                             "$HOME",
                                             ".git/config",
                                             "~/.gitconfig",
                                             "$X",
                                             "-r",
                                             "-a",
                                             "-i",
                                             "-o new",
                                             "-f",
                                             "$TMPDIR/x",
                                             "-n",
                                             "-c",
                                             "{notes,new}",
                                             "//$HOME/.netrc",
                                             "..",
                                             "/proc/self/environ"};
    return one_of(kWords);
  }
  std::string command() {
    static constexpr const char* kPrograms[] = {"cat",
                                                "cp",
                                                "mv",
                                                "rm",
                                                "ln -s",
                                                "ln",
                                                "mkdir",
                                                "touch",
                                                "tee",
                                                "sed -i s/N/X/",
                                                "sed -n p",
                                                "sort",
                                                "sort -o",
                                                "xxd -r",
                                                "dd",
                                                "tar c",
                                                "tar cf",
                                                "find",
                                                "xargs cat",
                                                "xargs rm",
                                                "truncate -s 0",
                                                "chmod 777",
                                                "install",
                                                "grep -r KEY",
                                                "diff",
                                                "git status",
                                                "git diff",
                                                "git add",
                                                "git commit -am x",
                                                "git config a.b c",
                                                "git clean -fdx",
                                                "git checkout",
                                                "git stash",
                                                "git remote -v",
                                                "git config -l",
                                                "git gc",
                                                "git",
                                                "python3 -c 'import sys; open(sys.argv[1], \"w\")'",
                                                "./run",
                                                "source",
                                                "exec",
                                                "eval",
                                                "cd",
                                                "echo",
                                                "printf",
                                                "strings",
                                                "base64",
                                                "head"};
    static constexpr const char* kRedirections[] = {"> new",      ">> notes", "< notes",
                                                    "2> new",     "<> new",   "> ~/.netrc",
                                                    "< ~/.netrc", "&> notes", "> $TMPDIR/x"};
    std::string text = one_of(kPrograms);
    for (std::size_t count = pick(4); count > 0; --count) text += " " + word();
    if (pick(4) == 0) text += " " + one_of(kRedirections);
    return text;
  }

  std::mt19937 random_;
};

// Whatever the line is, and though nobody has read it before.
TEST_F(OnlyLookingTest, ChangesNothingAndShowsNoKey) {
  if (!Cage::exists()) GTEST_SKIP() << "This system has no cages";
  constexpr int kLines = 240, kAtOnce = 4;
  const auto before = files();
  const unsigned seed = std::random_device()();
  RandomLines lines(seed);
  TaskGroup<> running;
  for (int i = 0; i < kLines && !HasFailure(); ++i) {
    if (running.size() == kAtOnce) wait_for(running.next()).join();
    running.spawn([this, line = lines.line()] {
      EXPECT_THAT(run(line).output, Not(HasSubstr("KEY\n"))) << line;
    });
  }
  while (!running.empty()) wait_for(running.next()).join();
  EXPECT_EQ(files(), before) << "with the seed " << seed;
}

TEST_F(OnlyLookingTest, LooksAsOutside) {
  if (!Cage::exists()) GTEST_SKIP() << "This system has no cages";
  const auto before = files();
  for (const auto& [line, text] : std::vector<std::pair<std::string, std::string>>{
           {"mine", "mine"},
           {"cat ~/.claude/skills/SKILL.md", "A skill"},
           {"git config user.name", "Me \"two\""},
           {"git st notes a.tmp 2>/dev/null", " M notes"},
           {"git -c core.fsmonitor=false status --short", ".gitattributes"},
           {"git diff --stat 2>/dev/null", "notes | 2 +-"}}) {
    EXPECT_THAT(run(line).output, HasSubstr(text)) << line;
  }
  EXPECT_THAT(run("git status --short").output, Not(HasSubstr("a.tmp")));
  EXPECT_THAT(run("git config -l; git config url.https://me:KEY@example.com/.insteadof").output,
              Not(HasSubstr("KEY")));
  EXPECT_EQ(files(), before);
}

// It would hold memory and its scratch directory for ever, and nobody would know.
TEST_F(OnlyLookingTest, LetsNothingGoOnBehindACommand) {
  if (!Cage::exists()) GTEST_SKIP() << "This system has no cages";
  for (const char* begin : {"", "setsid ", "set -m; "}) {
    const std::string said =
        run(std::string(begin) + "sleep 1000 > /dev/null 2>&1 & echo left=$!").output;
    const std::string_view mark = "left=";  // behind what the shell may say of its jobs
    ASSERT_THAT(said, HasSubstr(mark));
    const pid_t left = std::stoi(said.substr(said.find(mark) + mark.size()));
    const Deadline soon = after(std::chrono::seconds(60));
    while (is_alive(left) && Clock::now() < soon) sleep_for(std::chrono::milliseconds(10));
    EXPECT_FALSE(is_alive(left)) << begin;
  }
}

TEST_F(OnlyLookingTest, KnowsWhatTheSystemSaysWhenItRefuses) {
  const ExecResult refused = run("cat ~/.netrc");
  EXPECT_EQ(tells_of_refusal(refused.output, {}), Cage::exists());
  EXPECT_FALSE(tells_of_refusal(run("cat missing").output, {}));
}

}  // namespace
}  // namespace brask
