/*
 * Plays through merges that were cut off at different moments and checks what end_left_merges()
 * makes of them. Each test gets a repository in which main and work differ in several kinds of
 * files; begin() puts the merge on record, shell commands imitate what git or the user did next,
 * and state() is compared from before and after. Git's real merge never runs here.
 */
#include "changes/worktrees/whole_merge.h"

#include <gtest/gtest.h>

#include "base/git/test_repository.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

// A branch is being merged into the files of a user who has work of his own beside it.
struct WholeMerges : testing::Test {
  const TestRepository work;

  WholeMerges() {
    static const TemporaryDirectory notes;  // for the other tests of this process as well
    note_unfinished_in(notes.path());
    // On work, "a" loses its last line, "dir" turns from a directory into a file, "gone"
    // disappears, "link" points elsewhere, "run" loses its executable bit and "new/deep/n" is
    // added. "local" is ignored on main but has the text that work brings, and "mine" has one line
    // staged and one not.
    shell(
        "echo local > .gitignore; seq 9 > a; seq 9 > mine; mkdir dir; echo 1 > dir/b; echo 1 > "
        "gone;"
        "echo 1 > run; chmod +x run; ln -s a link; git add -A; git commit -qm Before;"
        "git switch -qc work; seq 8 > a; rm -r dir gone link; echo 2 > dir; ln -s dir link; chmod "
        "-x "
        "run; mkdir -p new/deep; seq 99 > new/deep/n; echo same > local; git add -f local; git add "
        "-A;"
        "git commit -qm Work; git switch -q main;"
        "echo same > local; echo own > own; echo 1 >> mine; git add mine; echo 2 >> mine");
  }
  std::string shell(const std::string& lines) const {
    // With -e the first failing command ends the script, so a broken step shows up here.
    const Output output = run({.program = "bash",
                               .arguments = {"-ec", lines},
                               .directory = work.path(),
                               .environment = {{"GIT_AUTHOR_NAME", "A"},
                                               {"GIT_AUTHOR_EMAIL", "a@b"},
                                               {"GIT_COMMITTER_NAME", "A"},
                                               {"GIT_COMMITTER_EMAIL", "a@b"}}});
    EXPECT_TRUE(output.status.success()) << lines << output.errors;
    return output.text;
  }
  // All that the user could tell.
  std::string state() const {
    // "local" is printed because git status is silent about ignored files. The "|| true" is for
    // ls, which fails when no such file exists.
    return shell(
        "git status --porcelain; git diff; git diff --cached; ls -A; ls .git/*_HEAD || true;"
        "cat local own; test -x run || echo It runs no more");
  }
  void begin() const {
    begin_merge(work.path(), preview_merge(work.path(), "main", "work"),
                work.git({"rev-parse", "work"}));
  }
};

// read-tree moves files and index to work but leaves HEAD alone, like a merge stopped before its
// commit. kFiles puts the old index back, as if git had ended before writing it.
constexpr const char *kAll = "git read-tree -m -u main work; ",
                     *kFiles =
                         "cp .git/index saved; git read-tree -m -u main work; "
                         "mv saved .git/index; ";

// Whenever all programs were ended.
TEST_F(WholeMerges, AreTakenBackWhereNobodyHasEndedThem) {
  const std::string all = kAll, files = kFiles;
  for (const char* const some : {"/*", "/*\n!/gone"}) {
    shell("printf '" + std::string(some) + "' | git sparse-checkout set --no-cone --stdin");
    // Taken after the sparse patterns are set, since the second set removes "gone" from disk, and
    // it must not come back.
    const std::string before = state();
    for (const std::string& done :
         {std::string(), files, all, all + "git rev-parse work > .git/MERGE_HEAD",
          all + ": > .git/MERGE_HEAD", std::string("rm -r a dir"),
          files + "seq 4 > a; : > dir; printf 1 > new/deep/n; printf sa > local; rm link run"}) {
      // The last case has files cut short: "seq 4" is the beginning of the merged "seq 8", and
      // "sa" that of "same", so they count as git's and are replaced.
      SCOPED_TRACE(some + (": " + done));
      begin();
      shell(done);
      end_left_merges(work.path());
      EXPECT_EQ(state(), before);
      EXPECT_TRUE(unfinished_trees().empty());
    }
  }
}

TEST_F(WholeMerges, LeaveAllThatIsSomebodysWork) {
  begin();
  shell(std::string(kFiles) +
        "echo user > a; echo user >> new/deep/n; echo user > gone; echo new > local");
  end_left_merges(work.path());
  // "a", "gone" and "new/deep/n" hold text that is no beginning of what the merge writes, so they
  // stay. "dir", "link" and "run" are missing from the status because they were put back.
  EXPECT_EQ(shell("cat a gone local; tail -1 new/deep/n; git status --porcelain"),
            "user\nuser\nnew\nuser\n M a\n M gone\nMM mine\n?? new/\n?? own\n");

  // He has gone on in his own way, or it isn't the same repository any more.
  for (const char* const since :
       {"git commit -q --allow-empty -om More", "git rev-parse HEAD~1 > .git/MERGE_HEAD",
        "rm -r .git; git init -q; git add -A; git commit -qm New"}) {
    SCOPED_TRACE(since);
    begin();
    shell("seq 8 > a; " + std::string(since));
    const std::string before = state();
    end_left_merges(work.path());
    EXPECT_EQ(state(), before);
    EXPECT_TRUE(unfinished_trees().empty());
  }
  // Without a note nobody knows whose that is.
  shell("git checkout -q -f HEAD; seq 8 > a");
  end_left_merges();
  EXPECT_EQ(shell("tail -1 a"), "8\n");
}

}  // namespace
}  // namespace brask
