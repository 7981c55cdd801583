/*
 * Checks the git helpers against the real git, in repositories that each test makes for itself.
 * Some tests change the environment, the settings or the files below ".git" first, and then
 * compare answers, errors or what is left on the disk. Those that depend on a cage skip themselves
 * where the system has none.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdlib>
#include <ranges>

#include "base/async/task.h"
#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/git/git_error.h"
#include "base/git/git_setting.h"
#include "base/git/history_log.h"
#include "base/git/ignore_line.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/git/test_repository.h"
#include "base/process/cage.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

using namespace std::chrono_literals;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

// Sets a variable for as long as it lives. The end unsets it and doesn't bring back an earlier
// value. It keeps just the pointer to the name, so that has to live as long, as a literal does.
class SetVariable {
 public:
  SetVariable(const char* name, const std::string& value) : name_(name) {
    ::setenv(name, value.c_str(), 1);
  }
  ~SetVariable() { ::unsetenv(name_); }

 private:
  const char* const name_;
};

template <class Condition>
bool soon(Condition condition) {
  // Looks every millisecond for up to 30 seconds, so a slow machine has time and a quick one
  // hardly waits.
  for (const Deadline deadline = after(30s); Clock::now() < deadline; sleep_for(1ms)) {
    if (condition()) return true;
  }
  return false;
}

TEST(RunGit, TakesPathsAsTheyAre) {
  const TestRepository repository;
  // Git could read these names as something else: "*" as a pattern for all, "-a" as an option,
  // ":(top)a" as a path with a prefix of its own.
  for (const char* name : {"*", "a", "-a", ":(top)a", "d/a", "\n"}) repository.write(name, "");
  repository.commit();
  const auto list = [&](std::vector<std::string> paths) {
    return git_text(repository.path(), {"ls-files", "-z"}, {.paths = std::move(paths)});
  };
  using namespace std::string_literals;
  EXPECT_EQ(list({"*"}), "*\0"s);
  // Git sorts by bytes, so the line end comes before "-" and that before ":", whatever the order
  // of the paths given. The suffix s keeps the zeros in the text.
  EXPECT_EQ(list({"-a", "\n", ":(top)a"}), "\n\0-a\0:(top)a\0"s);
  EXPECT_EQ(list({"d"}), "d/a\0"s);
  EXPECT_THAT(failure_of([&] { list({""}); }), HasSubstr("empty string"));
}

// An editor or a hook that git has started, and that starts us, gets these.
TEST(RunGit, WorksWhereItIsToldTo) {
  // The variables point to the other repository and to another language, yet the directory that is
  // passed has to decide.
  const TestRepository repository, other;
  const SetVariable git_directory("GIT_DIR", other / ".git");
  const SetVariable index("GIT_INDEX_FILE", other / ".git/index");
  const SetVariable language("LC_ALL", "de_DE.UTF-8");
  EXPECT_EQ(git_text(repository.path(), {"rev-parse", "--show-toplevel"}),
            repository.path().string() + "\n");
}

TEST(RunGit, AnswersTheSameWhateverTheUserPrefersToSee) {
  const TestRepository repository;
  repository.write("a", "1\n");
  repository.write("b", "1\n");
  repository.commit();
  repository.write("a", "2\n");
  repository.write("new", "");
  const auto answers = [&] {
    return git_text(repository.path(), {"diff"}) + git_text(repository.path(), {"status", "-sb"});
  };
  // Taken before the repository has any of the settings below. These add up, and one comparison at
  // the end covers them all: colours, the hidden file "new" and the prefixes of paths in a diff.
  const std::string plain = answers();
  for (const auto& [name, value] : {std::pair{"color.ui", "always"},
                                    {"color.diff", "always"},
                                    {"color.status", "always"},
                                    {"status.showUntrackedFiles", "no"},
                                    {"diff.noprefix", "true"},
                                    {"diff.mnemonicPrefix", "true"}}) {
    repository.git({"config", name, value});
  }
  EXPECT_EQ(answers(), plain);
}

// Git takes an empty object for whole ever after.
// Else git goes through all lines of a large table that has only a new date.
TEST(RunGit, TellsNothingOfWhatIsAsItWasAndLeavesTheIndex) {
  if (!Cage::exists()) GTEST_SKIP();
  const TestRepository repository;
  repository.write("table", "1\n");
  repository.commit();
  // The date no longer fits the one in the index while the text does, so git has to read the file
  // to see that nothing has changed.
  fs::last_write_time(repository / "table", fs::file_time_type::clock::now() - 1h);
  const auto index = read_file(repository / ".git/index");
  EXPECT_EQ(git_text(repository.path(), {"diff", "--name-only"}), "");
  // Left to itself, git diff may write the new date into the index. Here its bytes have to stay
  // the same.
  EXPECT_EQ(read_file(repository / ".git/index"), index);
}

// Some filters take notes, which a cage doesn't let them.
TEST(RunGit, LooksWhereAFilterCanNotWork) {
  if (!Cage::exists()) GTEST_SKIP() << "This system has no cages";
  const TestRepository repository;
  repository.write(".gitattributes", "a filter=x\n");
  repository.write("a", "1\n");
  repository.commit();
  repository.git({"config", "filter.x.clean", "tee .git/notes"});
  // Makes a failure of the filter an error for git, which would otherwise go on with the
  // unfiltered text.
  repository.git({"config", "filter.x.required", "true"});
  // As long as the old text, so the size alone doesn't give the change away.
  repository.write("a", "2\n");
  EXPECT_EQ(git_text(repository.path(), {"status", "--porcelain"}), " M a\n");
  const GitOptions ours{.changes = true, .fills_tree = true};
  EXPECT_EQ(git_text(repository.path(), {"add", "a"}, ours), "");
  // With these options the filter has run and could write: tee has left its input here.
  EXPECT_EQ(read_file(repository / ".git/notes"), "2\n");
}

TEST(RunGit, LeavesNothingEmptyForAPowerCutWhateverIsSet) {
  // Git counts its flushes by kind in its trace. Without fills_tree a hardware flush has to be
  // among them, with it at least a writeout, although the settings below ask for none.
  for (const auto& [fills_tree, told] :
       {std::pair{false, "fsync/hardware-flush"}, {true, "fsync/writeout-only"}}) {
    const TestRepository repository;
    repository.write("old", "");
    repository.commit();
    repository.git({"config", "core.fsync", "none"});
    repository.git({"config", "core.fsyncMethod", "writeout-only"});
    repository.write("file", "text");
    // Git takes a whole path here as the file to write its trace to. Below ".git" it doesn't count
    // as a file of the project.
    const std::filesystem::path record = repository / ".git/record";
    const SetVariable trace("GIT_TRACE2_EVENT", record);
    git_text(repository.path(), {"add", "file"}, {.changes = true, .fills_tree = fills_tree});
    EXPECT_THAT(read_file(record).value_or(""), HasSubstr(told));
  }
}

TEST(RunGit, WaitsForNoPipe) {
  if (!Cage::exists()) GTEST_SKIP() << "This system has no cages";
  // Each look lasts until its time is over, so they run side by side. Every task has a repository
  // of its own and a copy of the name, as the loop moves on.
  std::vector<Task<>> looks;
  for (const char* name : {".git/HEAD", ".git/info/exclude", ".gitignore", "inside/.gitignore"}) {
    looks.push_back(spawn([name] {
      const TestRepository repository;
      repository.write("inside/file", "");
      fs::remove(repository / name);
      // To open a pipe for reading blocks until somebody writes, and nobody does. The name has to
      // be free for mkfifo, hence the removal; that does no harm where there was no such file.
      ASSERT_EQ(::mkfifo((repository / name).c_str(), 0600), 0);
      EXPECT_THROW(run_git(repository.path(), {"status"}), TimedOut) << name;
    }));
  }
  for (Task<>& look : looks) look.join();
}

TEST(RunGit, EndsWithItsTimeOrItsTaskAndLeavesNoLock) {
  const TestRepository repository;
  repository.write("a", "1");
  repository.commit();
  repository.write("a", "2");
  EXPECT_THROW(
      run_git(repository.path(), {"-c", "alias.wait=!sleep 1000", "wait"}, {.time = 100ms}),
      TimedOut);

  // Git holds the lock of the index while the editor is open. The editor leaves a mark and then
  // sleeps; its last semicolon keeps the file name that git appends away from sleep.
  auto task = spawn([&] {
    run_git(repository.path(),
            {"-c", "user.name=A", "-c", "user.email=a@b", "-c",
             "core.editor=touch .git/editing; sleep 1000;", "commit", "-a"},
            {.changes = true});
  });
  ASSERT_TRUE(soon([&] { return std::filesystem::exists(repository / ".git/editing"); }));
  // Without this the last check would also pass if there had never been a lock.
  EXPECT_TRUE(std::filesystem::exists(repository / ".git/index.lock"));
  task.cancel();
  EXPECT_THROW(task.join(), TaskCancelled);
  // The lock may go a little later than the task ends, so this waits for it.
  EXPECT_TRUE(soon([&] { return !std::filesystem::exists(repository / ".git/index.lock"); }));
}

TEST(RunGit, SaysWhatWentWrong) {
  const TestRepository repository;
  const auto text = [&](const std::string& directory, std::vector<std::string> arguments) {
    return failure_of([&] { git_text(directory, arguments); });
  };
  EXPECT_THAT(text("/no/such/place", {"status"}),
              StartsWith("Git command failed: Failed to execute git command: "));
  EXPECT_THAT(text("/", {"status"}),
              AllOf(StartsWith("Git command failed: fatal: not a git repo"), EndsWith("\n")));
  // git_bytes drops the blanks and line ends around a complaint, while git_text keeps them, as the
  // check before shows.
  EXPECT_THAT(failure_of([&] { git_bytes("/", {"status"}); }),
              AllOf(HasSubstr("not a git repository"), Not(EndsWith("\n"))));
  // The alias fails and complains on its standard output instead of the error stream. The failure
  // has to carry that text all the same.
  const std::string complains = "alias.say=!echo ' no '; false";
  EXPECT_EQ(text(repository.path(), {"-c", complains, "say"}), "Git command failed:  no \n");
  EXPECT_EQ(failure_of([&] {
              git_bytes(repository.path(), {"-c", complains, "say"});
            }),
            "Git command failed: no");
  EXPECT_EQ(failure_of([&] { git_bytes("", {"version"}, {.output = 3}); }),
            "Git command failed: Failed to execute git command: git wrote more than 3 bytes");
}

TEST(RunGit, TellsWhoseRepositoryGitRefuses) {
  const TestRepository repository;
  // Git has this variable for its own tests: it then takes every repository for somebody else's.
  const SetVariable pretend("GIT_TEST_ASSUME_DIFFERENT_OWNER", "1");
  try {
    git_text(repository.path(), {"status"});
    FAIL();
  } catch (const GitError& error) {
    EXPECT_EQ(error.kind, GitError::repository_untrusted);
    EXPECT_EQ(error.what(), "Repository ownership is not trusted: " + repository.path().string());
  }
}

// An archive that is unpacked over a repository may bring links, and git would tidy up behind them.
TEST(RunGit, RemovesNothingBehindLinksInARepository) {
  if (!Cage::exists()) GTEST_SKIP() << "This system has no cages";
  for (const fs::path link : {"worktrees", "worktrees/x", "modules", "lfs", "lfs/tmp", "hooks"}) {
    SCOPED_TRACE(link);
    const TestRepository repository;
    const TemporaryDirectory documents;
    fs::create_directory(documents / "taxes");
    std::ofstream(documents / "taxes/2025") << "mine";
    const fs::path place = repository / ".git" / link;
    // Git may have made a folder such as "hooks" here already, and a link needs the name to be
    // free.
    fs::remove_all(place);
    fs::create_directories(place.parent_path());
    fs::create_directory_symlink(documents.path(), place);
    // Prune deletes folders in "worktrees" that don't lead to a tree. Behind the link "taxes"
    // would look like one. Its result isn't checked, while git_text on the next line has to
    // succeed.
    run_git(repository.path(), {"worktree", "prune", "--expire=now"}, {.changes = true});
    git_text(repository.path(), {"status"});
    EXPECT_TRUE(fs::exists(documents / "taxes/2025"));
  }
}

TEST(GitDirectories, KnowWhatWaitsForSomebody) {
  const TestRepository repository;
  const std::string patch = repository / "patch";
  for (const char* text : {"1\n", "2\n"}) {
    repository.write("a", text);
    repository.commit();
  }
  repository.write(".git/info/exclude", "patch");
  repository.write(patch, repository.git({"format-patch", "-1", "--stdout"}) + "\n");
  // Starts from the commit with "1" and makes it "3", while main makes it "2". So each command
  // below stops at a conflict in the same line.
  repository.git({"checkout", "-q", "-b", "other", "HEAD~"});
  repository.write("a", "3\n");
  repository.commit();
  using Commands = std::set<std::string_view>;
  // A rebase with "--apply" and "am" both keep their state in ".git/rebase-apply", so these two
  // rows show whether they are told apart.
  for (const auto& [begin, expected] : std::vector<std::pair<std::vector<std::string>, Commands>>{
           {{"merge", "main"}, {"merge"}},
           {{"cherry-pick", "main"}, {"cherry-pick"}},
           {{"revert", "main"}, {"revert"}},
           {{"rebase", "main"}, {"rebase"}},
           {{"rebase", "--apply", "main"}, {"rebase"}},
           {{"am", patch}, {"am"}}}) {
    EXPECT_ANY_THROW(repository.git(begin));
    const auto under_way = git_directories(repository.path())->under_way();
    const auto names = std::views::keys(under_way);
    EXPECT_EQ(Commands(names.begin(), names.end()), expected) << begin.front();
    // Brings back the state before, from which the next command has to start.
    repository.git({begin.front(), "--abort"});
    EXPECT_TRUE(git_directories(repository.path())->under_way().empty()) << begin.front();
  }
}

// Whoever has packed a project may have noted any folder as one.
TEST(HistoryLog, KnowsWhereATreeStoodAlsoWhereGitHasForgottenAStep) {
  const TestRepository work;
  EXPECT_TRUE(HistoryLog(work.path()).is_empty());
  const auto step = [](char from, char to, int second) {
    return std::string(40, from) + " " + std::string(40, to) + " A B <a@b> " +
           std::to_string(second) + " +0000\tcommit: x\n";
  };
  // The step from b to c is missing: the second line ends at b, and the third begins at c.
  work.write(".git/logs/HEAD", step('0', 'a', 100) + step('a', 'b', 200) + step('c', 'd', 300));
  const HistoryLog log(work.path());
  std::string stood;
  for (const int second : {100, 101, 200, 201, 300, 301}) {
    stood += log.commit_at(second).substr(0, 1);
    stood += ' ';
  }
  // A step counts from the second after its own: nothing at 100, a at 101 and 200. At 201 it is c,
  // not b, because the step after the gap says where it began.
  EXPECT_EQ(stood, " a a c c d ");
  EXPECT_EQ(log.last_commit(), std::string(40, 'd'));
}

TEST(LinkedTrees, AreThoseThatNameTheRepositoryThemselves) {
  const TestRepository work, other;
  for (const TestRepository* it : {&work, &other}) {
    it->write("private/a", "1");
    it->commit();
  }
  const std::filesystem::path tree = work.path().parent_path() / "linked";
  work.git({"worktree", "add", "-q", tree});
  std::filesystem::create_symlink(other.path(), work / "link");
  // Three false notes: a link to another repository, a plain folder, and the main tree itself. The
  // length of each serves as the name of its entry, 4, 7 and 1, so they don't collide.
  for (const char* noted : {"link", "private", "."}) {
    const std::string folder = ".git/worktrees/" + std::to_string(std::string(noted).size());
    work.write(folder + "/HEAD", "ref: refs/heads/main\n");
    work.write(folder + "/commondir", "../..\n");
    work.write(folder + "/gitdir", (work / noted / ".git").native() + "\n");
  }
  // Just the tree that git itself has linked remains.
  EXPECT_THAT(linked_trees(work / ".git"), testing::ElementsAre(tree));
}

TEST(IgnoreLine, IsAddedOnceAndOnALineOfItsOwn) {
  const TestRepository repository;
  const auto file = repository / ".git/info/exclude";
  const auto add = [&](const char* line) {
    add_ignore_line(repository / ".git", "info/exclude", line);
  };
  repository.write(".git/info/exclude", "");
  add("/.a/");
  // Replaces the file, and with it the line just added. The later call for "/.a/" has to see that
  // in the file and not rely on having added it once.
  repository.write(".git/info/exclude", "x\r\n .b ");
  add(".b/");
  // The line " .b " already covers ".b/", in spite of the blanks and the missing slash.
  EXPECT_EQ(read_file(file), "x\r\n .b ");
  add("/.a/");
  // The last line had no end, so it gets one before the new line follows, with "\r\n" as in the
  // rest of the file.
  EXPECT_EQ(read_file(file), "x\r\n .b \r\n/.a/\r\n");
  // Lies inside "/.a/", which is ignored already, so nothing is added. "/.abc/" merely begins
  // alike and gets its line.
  add("/.a/index/");
  add("/.abc/");
  EXPECT_EQ(read_file(file), "x\r\n .b \r\n/.a/\r\n/.abc/\r\n");

  // An unpacked repository may have a link there. What the user has written behind it holds.
  const TemporaryDirectory elsewhere;
  std::filesystem::rename(repository / ".git/info", elsewhere / "info");
  std::filesystem::create_directory_symlink(elsewhere / "info", repository / ".git/info");
  add("/.c/");
  // Nothing is written through the link: "/.c/" is missing there.
  EXPECT_EQ(read_file(elsewhere / "info/exclude"), "x\r\n .b \r\n/.a/\r\n/.abc/\r\n");
}

// Whoever packs a folder may give it a name that ends git's sentence and begins another.
TEST(GitError, IsAboutTheRepositoryThatGitRefuses) {
  const TestRepository mine;
  mine.write("a", "1\n");
  mine.commit();
  mine.git({"config", "core.askPass", "x"});
  const std::string top = mine.path();
  for (const std::string name : {"x", "x'\n'", "x\ndubious ownership of '", " \"\t"}) {
    // The path contains the whole path of the good repository, followed by a quote. Whoever cut
    // the name out of git's message could end up with a part of it or with the wrong repository.
    // As that path has slashes, the folders above have to be made first.
    const fs::path strange = mine.path().parent_path() / (name + top + "' ");
    fs::create_directories(strange.parent_path());
    run({.program = "cp", .arguments = {"-a", mine.path(), strange}});
    try {
      git_text(strange, {"add", "-A"}, {.changes = true, .runs = ItsPrograms::all});
      FAIL() << name;
    } catch (const GitError& error) {
      EXPECT_EQ(error.kind, GitError::repository_untrusted);
      EXPECT_EQ(error.about, strange);
    }
  }
  const std::string refusal = "fatal: detected dubious ownership in repository at '/srv/x'\nTo add";
  // The refusal may stand behind other lines, and the name ends before the quote.
  EXPECT_EQ(classify_command_failure(top, "Fetching\n" + refusal).about, "/srv/x");
  EXPECT_EQ(classify_command_failure(top, "remote: " + refusal).kind, GitError::command_failed);
}

TEST(GitError, OffersACommandThatAShellUnderstands) {
  // The rows go from no quotes through double to single ones. A no-break space counts as a blank
  // and gets double quotes; U+0085 is a control character and needs single ones, as "$" does.
  for (const auto& [path, quoted] : std::vector<std::pair<std::string, std::string>>{
           {"/srv/work/repo-1", "/srv/work/repo-1"},
           {"/é", "/é"},
           {"", "\"\""},
           {"/it's here", "\"/it's here\""},
           {"/no\u00A0break", "\"/no\u00A0break\""},
           {"/it's $HOME", "'/it'\\''s $HOME'"},
           {"/a\u0085", "'/a\u0085'"},
       }) {
    EXPECT_EQ(manual_trust_command(path), "git config --global --add safe.directory " + quoted);
  }
}

}  // namespace
}  // namespace brask
