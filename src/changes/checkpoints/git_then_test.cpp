/*
 * Runs hindrance_in_git() on real repositories, by a table of cases. For each, the shell builds
 * the same history anew and brings it into the state of `before`, which note_git() records in a
 * snapshot. Then `since` changes the repository, and the answer is compared with the part of a
 * text that the case expects. The cases share one directory, so each begins by removing what the
 * last one left.
 */
#include "changes/checkpoints/git_then.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/git/test_repository.h"
#include "base/text/trim.h"

namespace brask {
namespace {

// Half of a merge, or files of another branch, would be in the user's next commit.
TEST(HindranceInGit, IsWhateverGitHasBegunOrEndedSince) {
  const TestRepository work;
  const auto in_shell = [&](const std::string& line) {
    const Output output =
        run({.program = "bash", .arguments = {"-c", line}, .directory = work.path()});
    ASSERT_TRUE(output.status.success()) << line << output.errors;
  };
  struct Case {
    std::string before, since;
    // Empty where nothing is in the way: hindrance_in_git() must then say nothing at all.
    std::string told = {};  // a part of it
  };
  for (
      const auto& it : std::vector<Case>{
          {":", "echo 4 > f; git commit -qam 4; git merge -q --no-edit -X ours side"},
          {":", "git merge -q side || :", "commit that first. Or leave it by \"git merge --quit\""},
          {":", "git merge -q --no-commit --no-ff -X ours side", "\"git merge --quit\""},
          {":", "git cherry-pick side || :", "\"git cherry-pick --quit\""},
          {":", "git revert main~ || :", "\"git revert --quit\""},
          {":", "git rebase -q side || :",
           "\"git rebase --quit && git symbolic-ref HEAD refs/heads/main\""},
          {"git merge -q side || :", "echo 4 > f; git add f"},
          {"git merge -q side || :", "git commit -qam 4"},
          {"git merge -q side || :", "git merge --abort", "in the middle of \"git merge "},
          {"git merge -q side || :", "git merge --abort; git merge -q side || :"},
          {"git merge -q side || :", "git merge --abort; git merge -q side~ || :", "in the middle"},
          {"git rebase -q side || :", "echo 4 > f; git add f"},
          {"git rebase -q side || :", "git rebase --abort"},
          {"git rebase -q side || :", "echo 4 > f; git add f; git rebase --continue || :",
           "in the middle"},
          {":", "git switch -qc new; echo 4 > g"},
          {"git switch -q --detach", "git switch -qc new; git commit -q --allow-empty -m 4"},
          {"git switch -q --detach side", "git switch -qc new main", "on no branch then"},
          {":", "git branch -m renamed; git commit -qam 4 --allow-empty"},
          {":", "git switch -q side", "on the branch 'main' then, and is on the branch 'side'"},
          {":", "git switch -q side; git branch -D main", "first by \"git switch -c main "},
          {":",
           "echo 'touch f begun; while [ -e begun ]; do sleep 0.01; done; exit 1' > "
           ".git/hooks/pre-commit; chmod +x .git/hooks/pre-commit; "
           "setsid git commit -q --allow-empty -m 4 > /dev/null 2>&1 & "
           "until [ -e begun ]; do sleep 0.01; done",
           "A hook of Git is running"},
          {":", "rm -rf .git", "\"Reject\" brings back"},
          {":",
           "rm -rf .git; git init -q; git add f; git -c user.name=A -c user.email=a@b commit -qm 3",
           "\"Reject\" brings back"}}) {
    // Here main gets the commits 0, 1, 2 and 3, and side, which starts at 0, gets 5 and 6. All
    // write the single line of `f`, so a plain merge of the two stops in a conflict. Git then
    // exits with an error, and in_shell() would fail the test for it: hence the "|| :" in the
    // table.
    in_shell(
        "rm -rf .git *; git init -qb main; git config user.name A; git config user.email a@b; "
        "export GIT_EDITOR=true; for i in 0 1; do echo $i > f; git add f; git commit -qm $i; done; "
        "git switch -qc side HEAD~; for i in 5 6; do echo $i > f; git commit -qam $i; done; "
        "git switch -q main; for i in 2 3; do echo $i > f; git commit -qam $i; done; " +
        it.before);
    trust(work.path());
    CheckpointSnapshot then{.workspace_path = work.path()};
    note_git(then);
    then.head_tree = trim(work.git({"rev-parse", "HEAD^{tree}"}));
    // Each call starts a new shell, so the editor is set again. With `true` git takes its messages
    // as they are and waits for nobody.
    in_shell("export GIT_EDITOR=true; " + it.since);
    const std::string told = hindrance_in_git(then);
    EXPECT_THAT(told, testing::HasSubstr(it.told)) << it.before << "; " << it.since;
    // The empty text is a part of every other, so the check above lets any answer pass where none
    // is expected.
    EXPECT_EQ(told.empty(), it.told.empty()) << it.before << "; " << it.since << told;
  }
}

}  // namespace
}  // namespace brask
