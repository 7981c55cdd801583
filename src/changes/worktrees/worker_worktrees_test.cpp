/*
 * Takes workers' trees through their life in real Git repositories: made, worked in, reviewed,
 * merged, and released, set aside or discarded. Most of the merge tests begin with MergedProject,
 * whose work_on() gives a tree with one commit of a worker. A review is often taken some steps
 * before merge() gets it, so that what happens in between shows whether the approval still counts.
 * Results are read back from files, from outcome kinds and with plain git commands, since what
 * stays untouched matters as much as what arrives.
 */
#include "changes/worktrees/worker_worktrees.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>
#include <set>

#include "base/async/parallel.h"
#include "base/async/task.h"
#include "base/async/wait.h"
#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/git/apart_tree.h"
#include "base/git/test_repository.h"
#include "base/process/cage.h"
#include "changes/git/trust.h"
#include "changes/worktrees/project_git.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;

// Checks the names against a table, then the two cases that a table can't hold: a random name, and
// an id that has its prefix already.
TEST(WorkerWorktrees, HaveNamesThatPeopleKnowAgain) {
  const struct {
    std::string text, id, branch;
  } cases[] = {{"Fix login bug!", "x", "fix-login-bug"},
               {"refs/heads/brask/Feature X", "x", "feature-x"},
               {" ", "Worker 7", "worker-7"},
               {"a-$-b", "x", "a-b"},
               {"Über Änderung", "x", "über-änderung"},
               {"修复登录 bug", "x", "修复登录-bug"},
               {"إصلاح الدخول", "x", "إصلاح-الدخول"},
               {std::string(43, 'a') + " b", "x", std::string(43, 'a')}};
  // The last text has 45 characters: 43 letters, a blank and a "b". A cut at the limit of 44 would
  // leave a dash at the end, so the name expected is the 43 letters alone. The blank text before
  // it makes the id speak instead.
  for (const auto& it : cases) {
    EXPECT_EQ(worker_branch_name(it.text, it.id), "brask/" + it.branch);
  }
  // Neither text nor id has a character that a name can keep, so eight random hex digits take
  // their place.
  EXPECT_THAT(worker_branch_name("***", "***"), testing::MatchesRegex("brask/worker-[0-9a-f]{8}"));
  EXPECT_EQ(worker_worktree_id("My Worker"), "wt-my-worker");
  // The prefix is recognized in capitals too, and isn't put there twice.
  EXPECT_EQ(worker_worktree_id("WT-abc"), "wt-abc");
}

TEST(WorkerWorktrees, KeepOutOfTheWayOfTheUserAndOfEachOther) {
  const TestRepository work;
  WorkerWorktrees worktrees;
  // Nothing is committed yet, so HEAD names no commit from which a tree could begin.
  EXPECT_THAT(
      failure_of([&] { worktrees.create({.place = work.path(), .worker_id = "w"}); }),
      HasSubstr("Cannot resolve base ref 'HEAD': git rev-parse failed (exit status: 128): "));
  work.write("inside/a", "1\n");
  work.write("same", "1\n");
  work.commit();
  std::set<std::string> paths, branches;
  Guarded<std::vector<WorkerWorktree>> made;
  // Ten at once with the same id and text. The names have to be told apart by numbers, the first
  // having none, so that the tenth is "wt-w-10" on "brask/same-task-10".
  in_parallel(10, [&] {
    auto worktree =
        worktrees.create({.place = work / "inside", .worker_id = "w", .branch = "Same task"});
    made.lock()->push_back(std::move(worktree));
  });
  for (const auto all = made.lock(); const WorkerWorktree& it : *all) {
    paths.insert(it.path);
    branches.insert(it.branch);
    // The base commit has the folder for which the tree was made, so its file is in each tree.
    EXPECT_EQ(read_file(it.path + "/inside/a"), "1\n");
  }
  EXPECT_EQ(paths.size(), 10u);
  EXPECT_TRUE(paths.contains(work / ".brask-worktrees/wt-w-10"));
  EXPECT_TRUE(branches.contains("brask/same-task-10"));
  // The trees lie inside the checkout, and yet its status is empty, because create() has put their
  // folder on the exclude list.
  EXPECT_EQ(work.git({"status", "--porcelain"}), "");

  // What an agent has done there, committed or not.
  const WorkerWorktree mine = made.lock()->front();
  // Five kinds of change: one is committed, one is a new file, one has the name of a half-written
  // file that Git was told to ignore, and one rewrites a file with the text it had. Only the first
  // two may appear in the differences.
  std::ofstream(mine.path + "/inside/a") << "1\n2\n";
  work.git({"-C", mine.path, "commit", "-qam", "More"});
  std::ofstream(mine.path + "/new") << "x\ny\n";
  std::ofstream(mine.path + "/inside/.brask-write-1.tmp") << "half of it";
  std::ofstream(mine.path + "/same") << "1\n";  // only touched
  // The project's branch hasn't moved since, so the commit that was noted and the one found
  // without a base are the same, and both rounds expect one result.
  for (const auto& base : {std::optional(mine.base_commit), std::optional<std::string>()}) {
    const auto differences = worktree_differences(mine.path, base);
    EXPECT_THAT(differences.files, ElementsAre("inside/a", "new"));
    // Git counts the one line added to "inside/a". It doesn't count untracked files, so the line
    // for "new" with its two lines is appended to Git's text.
    EXPECT_THAT(differences.statistics, HasSubstr("1 insertion(+)\n new | +2 (new file)"));
  }
  // Seen from a folder of the tree, names are relative to it, and "new" beside it is left out.
  EXPECT_THAT(worktree_differences(mine.path + "/inside", mine.base_commit).files,
              ElementsAre("a"));

  // Somebody wants to keep it.
  work.git({"worktree", "lock", mine.path});
  EXPECT_THAT(failure_of([&] { worktrees.discard(mine); }), HasSubstr("locked working tree"));
  EXPECT_EQ(read_file(mine.path + "/new"), "x\ny\n");
  work.git({"worktree", "unlock", mine.path});

  // One that is gone has left its name to others.
  WorkerWorktree gone = mine;
  gone.path = work / ".brask-worktrees/gone";
  worktrees.discard(gone);
  EXPECT_EQ(work.git({"-C", mine.path, "symbolic-ref", "--short", "HEAD"}), mine.branch);

  in_parallel(10, [&] {
    // Takes one tree off the list and lets go of the lock before discarding, so the ten discards
    // really run side by side.
    const auto next = [&] {
      const auto all = made.lock();
      WorkerWorktree last = std::move(all->back());
      all->pop_back();
      return last;
    }();
    worktrees.discard(next);
    // The second time there is nothing left to remove, which must not be an error.
    worktrees.discard(next);
  });
  // The folder of the trees goes with the last of them.
  EXPECT_FALSE(fs::exists(work / ".brask-worktrees"));
  EXPECT_EQ(work.git({"branch", "--format=%(refname:short)"}), "main");
}

// A project whose branch "main" has "a" with three lines and "b" with one. Workers who change the
// same line of "a" get in each other's way, while one who changes "b" doesn't. The shortcuts below
// use the one repository and the one WorkerWorktrees that the test has.
struct MergedProject {
  TestRepository work;
  WorkerWorktrees worktrees;

  MergedProject() {
    work.write("a", "1\n2\n3\n");
    work.write("b", "1\n");
    work.commit();
  }

  // A worker has written that into the file.
  WorkerWorktree work_on(const std::string& file, const std::string& text) {
    // The file's name is the worker's id and the text becomes the branch name. Two calls for one
    // file work as well, since taken names get numbers.
    const auto tree = worktrees.create({.place = work.path(), .worker_id = file, .branch = text});
    std::ofstream(tree.path + "/" + file) << text;
    // The text has to differ from what the project has in that file, or there would be nothing to
    // commit here. The blank message is meant: commit_all() has to find words of its own. The
    // second call shows that nothing was left over.
    EXPECT_TRUE(worktrees.commit_all(tree.path, " "));
    EXPECT_FALSE(worktrees.commit_all(tree.path, "M"));
    return tree;
  }
  std::string status() const { return work.git({"status", "--porcelain"}); }
  MergeOutcome merge(const WorkerWorktree& noted, const std::optional<WorktreeReview>& reviewed,
                     const std::optional<std::string>& note = {}) {
    return worktrees.merge(noted, reviewed, {"Shout", note});
  }
  // Reviews and merges in one go, for tests in which nothing comes between the two.
  MergeOutcome merge(const WorkerWorktree& noted) { return merge(noted, worktrees.review(noted)); }
  // Runs the lines in the project and fails the test at the first command that fails, because of
  // "-e". The names are given so that commits work where the machine has no Git identity.
  void shell(const std::string& lines) const {
    const Output output = run({.program = "sh",
                               .arguments = {"-ec", lines},
                               .directory = work.path(),
                               .environment = {{"GIT_AUTHOR_NAME", "A"},
                                               {"GIT_AUTHOR_EMAIL", "a@b"},
                                               {"GIT_COMMITTER_NAME", "A"},
                                               {"GIT_COMMITTER_EMAIL", "a@b"}}});
    EXPECT_TRUE(output.status.success()) << output.errors;
  }
  // Git passes over a hook that may not be executed, hence the permissions.
  void add_hook(const std::string& name, const std::string& lines) const {
    const fs::path file = work / ".git/hooks" / name;
    work.write(file, "#!/bin/sh\n" + lines);
    fs::permissions(file, fs::perms::owner_all);
  }
};

// Wherever a crash has come while the working tree was being made.
TEST(WorkerWorktrees, AreForgottenWhenNobodyHasWorkedThere) {
  MergedProject it;
  const fs::path place = it.work / ".brask-worktrees/wt-w";
  const std::string add = "git worktree add -q .brask-worktrees/wt-w ";
  const std::string remove = "git worktree remove .brask-worktrees/wt-w";
  // A detached tree whose git directory has a file with the name of the branch to come. The cases
  // with it stop once the branch is made too, or once the folder is lost before there is a branch.
  const std::string half = "--detach; printf brask/task >.git/worktrees/wt-w/brask-branch; ";
  const std::string left = "git -C .brask-worktrees/wt-w commit -qm Half --allow-empty";
  for (const auto& [lines, branches] : std::vector<std::pair<std::string, const char*>>{
           {add + "--detach", "main"},
           {add + "-b brask/task", "main"},
           {add + half + "git branch brask/task", "main"},
           {add + half + "rm -r .brask-worktrees/wt-w", "main"},
           // Another worker was to go on with what was left there.
           {add + "-b brask/left; " + left, "brask/left\nmain"},
       }) {
    it.shell(lines);
    it.worktrees.forget_unused(it.work.path(), "w");
    EXPECT_FALSE(fs::exists(place)) << lines;
    EXPECT_EQ(it.work.git({"branch", "--format=%(refname:short)"}), branches) << lines;
    // One line in the list is the project's own checkout. A second would be a tree that Git still
    // has on its books.
    EXPECT_EQ(it.work.git({"worktree", "list"}).find('\n'), std::string::npos) << lines;
  }
  // A tree that was moved isn't at its place, but somebody may need it. The status in "moved"
  // works only if Git's records of the tree were kept, and the shell stops if it fails.
  it.shell(add + "-b brask/moved; mv .brask-worktrees/wt-w moved");
  it.worktrees.forget_unused(it.work.path(), "w");
  it.shell("git -C moved status; mv moved .brask-worktrees/wt-w; " + remove);

  // The changed file shows that somebody has worked here, so the tree has to stay.
  it.shell(add + "-b brask/task");
  std::ofstream(place / "b") << "work\n";
  it.worktrees.forget_unused(it.work.path(), "w");
  EXPECT_TRUE(fs::exists(place / "b"));
}

TEST(WorkerMerges, TakeWhatWasReviewedAndNothingElse) {
  using Kind = MergeOutcome::Kind;
  MergedProject it;
  // Both begin at the same commit and change the first line of "a", so whichever is merged second
  // must conflict.
  const auto first = it.work_on("a", "mine\n2\n3\n"), second = it.work_on("a", "yours\n2\n3\n");
  const auto other = it.work_on("b", "2\n");
  const auto seen = it.worktrees.review(first), seen_second = it.worktrees.review(second),
             seen_other = it.worktrees.review(other);
  // Without a review nothing was approved, and so nothing is merged.
  EXPECT_EQ(it.merge(first, std::nullopt).kind, Kind::changed);

  // An open change of the user in a file that the merge would write blocks it. Once "a" is as
  // committed again, the same review is good enough, and the untracked "new" is in nobody's way.
  it.work.write("a", "at work\n");
  EXPECT_EQ(it.merge(first, seen).kind, Kind::blocked);
  it.work.git({"checkout", "a"});
  it.work.write("new", "");
  const MergeOutcome merged = it.merge(first, seen);
  EXPECT_EQ(merged.kind, Kind::merged) << merged.message;
  EXPECT_EQ(merged.commit, it.work.git({"rev-parse", "main"}));
  EXPECT_TRUE(it.worktrees.has_merged(first, seen));
  // Even an empty file that was never committed counts as something that came later. When it is
  // gone, the earlier answer holds again.
  std::ofstream(first.path + "/later") << "";
  EXPECT_FALSE(it.worktrees.has_merged(first, seen));
  fs::remove(first.path + "/later");
  it.worktrees.release(first, seen.target_ref);
  // Releasing what is released already has to be harmless.
  it.worktrees.release(first, seen.target_ref);
  EXPECT_FALSE(fs::exists(first.path));

  // The other one has changed the same line.
  const MergeOutcome conflict = it.merge(second, seen_second);
  EXPECT_EQ(conflict.kind, Kind::conflict) << conflict.message;
  EXPECT_THAT(conflict.conflicting_files, ElementsAre("a"));
  // The conflict has left the checkout as it was: the only entry is the file that the user had
  // there before.
  EXPECT_EQ(it.status(), "?? new");
  EXPECT_THAT(failure_of([&] { it.worktrees.release(second, seen.target_ref); }),
              HasSubstr("aren't merged"));

  // A hook that says no leaves nothing behind, either.
  it.add_hook("pre-merge-commit", "exit 1\n");
  EXPECT_EQ(it.merge(other, seen_other).kind, Kind::blocked);
  EXPECT_EQ(it.status(), "?? new");
  fs::remove(it.work / ".git/hooks/pre-merge-commit");

  // What came later wasn't reviewed.
  std::ofstream(other.path + "/b") << "3\n";
  // A review refuses open changes. After the commit the old review no longer fits the branch,
  // which gives `changed`, and only a new one lets the work in.
  EXPECT_THAT(failure_of([&] { it.worktrees.review(other); }), HasSubstr("aren't committed"));
  it.worktrees.commit_all(other.path, "Later");
  EXPECT_EQ(it.merge(other, seen_other).kind, Kind::changed);
  EXPECT_EQ(it.merge(other, it.worktrees.review(other)).kind, Kind::merged);
  it.worktrees.discard(second);
  it.worktrees.discard(other);
  EXPECT_EQ(it.work.git({"branch", "--format=%(refname:short)"}), "main");
}

TEST(WorkerMerges, TakeBranchesThatAgentsHaveMadeForThemselves) {
  MergedProject it;
  // A bare repository beside the project plays the remote, so pushing needs no network.
  it.shell("git init -q --bare ../remote; git remote add r \"$PWD/../remote\"");
  const auto one = it.work_on("a", "1\n"), two = it.work_on("b", "2\n"),
             three = it.work_on("c", "");
  it.work.git({"-C", one.path, "push", "-q", "r", "HEAD:seen"});
  // The push has left a branch "r/seen" in Git's records, which holds the commit of the first
  // worker but not that of the second.
  EXPECT_THAT(it.worktrees.published(one), ElementsAre("r/seen"));
  EXPECT_THAT(it.worktrees.published(two), ElementsAre());
  // This branch has a commit that main lacks, but its name only begins with "gone/". It must not
  // be taken for a branch "gone".
  it.work.git({"branch", "gone/other", one.branch});
  EXPECT_FALSE(has_unmerged(it.work.path(), "gone", "main"));
  // One worker goes on from his commit on a new branch, the other renames his. Both have left the
  // noted name, and their later commits have to be found all the same.
  it.work.git({"-C", one.path, "switch", "-qc", "feature"});
  it.work.git({"-C", two.path, "branch", "-qm", "renamed"});
  for (const auto& noted : {one, two}) {
    std::ofstream(noted.path + "/more of " + noted.id) << "more\n";
    it.worktrees.commit_all(noted.path, "More");
    const auto seen = it.worktrees.review(noted);
    EXPECT_EQ(it.merge(noted, seen).kind, MergeOutcome::Kind::merged);
    EXPECT_TRUE(fs::exists(it.work / ("more of " + noted.id)));
  }

  // This one leaves out what was done before.
  it.work.git({"-C", three.path, "switch", "-qc", "other", "main"});
  EXPECT_THAT(failure_of([&] { it.worktrees.review(three); }), HasSubstr("no valid branch"));
  it.worktrees.discard(three);
  EXPECT_FALSE(fs::exists(three.path));
}

// Fills a tree with things that a commit of the project can't take along, and checks that
// release() names them and keeps the tree, while what can be made again doesn't count.
TEST(WorkerMerges, LoseNothingThatGitDoesNotKeep) {
  MergedProject it;
  const TestRepository library;
  library.write("l", "1\n");
  library.commit();
  it.work.add_submodule(library, "library");
  it.work.write(".gitignore", ".env\nnode_modules/\n");
  it.work.write("settings", "all\n");
  it.work.commit();
  const auto noted = it.work_on("a", "mine\n");
  const fs::path tree = noted.path;
  const auto in = [&](const fs::path& folder, std::vector<std::string> arguments) {
    // Git by default refuses to fetch submodules from local paths, and the library here is one.
    arguments.insert(arguments.begin(), {"-C", folder, "-c", "protocol.file.allow=always"});
    return it.work.git(std::move(arguments));
  };
  in(tree, {"submodule", "--quiet", "update", "--init"});
  std::ofstream(tree / "library/l") << "mended\n";
  // A commit that only the tree's copy of the submodule has. It would be gone with the tree if
  // release() didn't bring it to the project.
  in(tree / "library", {"commit", "-qam", "Mend"});
  const std::string mended = in(tree / "library", {"rev-parse", "HEAD"});
  // Two repositories that are no submodules: "app" gets a commit, "empty" gets none. Adding "app"
  // makes Git record just its commit id, without its files.
  for (const char* const inner : {"app", "empty"}) in(tree, {"init", "-q", inner});
  for (const char* name : {"app/main", "app/other"}) std::ofstream(tree / name) << "";
  in(tree / "app", {"add", "-A"});
  in(tree / "app", {"commit", "-qm", "App"});
  in(tree, {"add", "app"});
  in(tree, {"commit", "-qm", "As agents do"});
  std::ofstream(tree / "app/main") << "later\n";
  std::ofstream(tree / ".env") << "KEY=1\n";
  // The flag makes Git look past changes to the file, so neither status nor a commit would show
  // the worker's text in "settings".
  in(tree, {"update-index", "--skip-worktree", "settings"});
  std::ofstream(tree / "settings") << "mine\n";
  // Ignored like ".env", but it isn't among the names that release() gives below.
  fs::create_directory(tree / "node_modules");
  std::ofstream(tree / "node_modules/x") << "";

  EXPECT_TRUE(it.worktrees.commit_all(tree, "Rest"));
  EXPECT_THAT(worker_differences(noted).statistics, HasSubstr("stays in " + tree.string()));
  const auto seen = it.worktrees.review(noted);
  const auto merged = it.merge(noted, seen);
  EXPECT_EQ(merged.kind, MergeOutcome::Kind::merged) << merged.message;
  // The worker had committed "app" as a bare commit id, which is of no use in the project, so the
  // merge has left it out.
  EXPECT_FALSE(fs::exists(it.work / "app"));
  EXPECT_THAT(it.worktrees.release(noted, seen.target_ref),
              testing::EndsWith(": settings, app, empty, .env"));
  // The tree is still there, but the commit of the submodule can be read in the project's own copy
  // already.
  EXPECT_EQ(in(it.work / "library", {"show", mended + ":l"}), "mended");

  // The next one isn't kept waiting by the submodule, and has committed all there is himself.
  const auto next = it.work_on("b", "2\n");
  const fs::path second = next.path;
  in(second, {"switch", "-qc", "own"});
  in(second, {"init", "-q", "tool"});
  std::ofstream(second / "tool/main") << "";
  in(second / "tool", {"add", "main"});
  in(second / "tool", {"commit", "-q", "-m", "Tool"});
  in(second, {"add", "tool"});
  in(second, {"commit", "-qm", "All"});
  // Here the worker has committed the inner repository himself on a branch of his own, and has
  // left no open changes. The note about what no merge takes along has to come nevertheless.
  EXPECT_THAT(worker_differences(next).statistics, testing::EndsWith(": tool"));
  EXPECT_TRUE(it.worktrees.commit_all(second, "Rest"));
  EXPECT_EQ(it.merge(next, it.worktrees.review(next)).kind, MergeOutcome::Kind::merged);
  EXPECT_FALSE(fs::exists(it.work / "tool"));
  // Without the four things named before, nothing holds the tree. What is left in "node_modules"
  // doesn't keep it.
  for (const char* const name : {"app", "empty", ".env", "settings"}) fs::remove_all(tree / name);
  EXPECT_EQ(it.worktrees.release(noted, seen.target_ref), "");
  EXPECT_FALSE(fs::exists(tree));
}

// What a build leaves can be made again, unless it's all that the worker has to give.
TEST(WorkerMerges, KeepNoTreeForWhatWasBuiltFromItsFiles) {
  // In the first round the worker also has a source file to commit, so the built file counts as
  // made from it and may go. In the second the built file is all there is. Nothing of it gets into
  // a commit, so the tree must stay. The three expectations at the end turn round with
  // `has_files`.
  for (const bool has_files : {true, false}) {
    MergedProject it;
    it.work.write(".gitignore", "target/\n");
    it.work.commit();
    const auto tree =
        it.worktrees.create({.place = it.work.path(), .worker_id = "w", .branch = "shop"});
    if (has_files) std::ofstream(tree.path + "/Shop.java") << "class Shop {}";
    it.worktrees.commit_all(tree.path, "Shop");
    const fs::path built = fs::path(tree.path) / "target/shop.jar";
    fs::create_directory(built.parent_path());
    std::ofstream(built) << "classes";
    EXPECT_EQ(worker_differences(tree).statistics.find("stays in") == std::string::npos, has_files);
    EXPECT_EQ(it.merge(tree).kind, MergeOutcome::Kind::merged);
    EXPECT_EQ(it.worktrees.release(tree, "HEAD") == "", has_files);
    EXPECT_EQ(fs::exists(built), !has_files);
  }
}

// Who approves is there to be asked. When a worker begins nobody may be, so his report says it.
TEST(WorkerMerges, AskTheUserBeforeTheyGoPastHisHooks) {
  MergedProject it;
  // Left open here and committed only after the worker has begun, so main moves on and the merge
  // needs a commit of its own. That is what "pre-merge-commit" is run for.
  it.work.write("b", "2\n");
  it.add_hook("post-checkout", "exit 1\n");
  it.add_hook("pre-merge-commit", "touch ran\n");
  it.shell("cp -a .git ../copy; rm -r .git; mv ../copy .git");  // to which nobody has said yes
  const auto noted = it.work_on("a", "mine\n");
  EXPECT_THAT(noted.missed, HasSubstr("\"post-checkout\" hasn't run"));
  it.shell("git commit -qam Mine");
  const auto seen = it.worktrees.review(noted);
  // Both commit ids are taken down, since a merge that waits for the user's answer may move
  // neither branch.
  const std::string before = it.work.git({"rev-parse", "main", noted.branch});
  const auto asked = it.merge(noted, seen, "A note");
  EXPECT_EQ(asked.kind, MergeOutcome::Kind::blocked);
  EXPECT_EQ(asked.message, "git_repository_untrusted: " + it.work.path().native());
  EXPECT_EQ(it.work.git({"rev-parse", "main", noted.branch}), before);
  EXPECT_EQ(trust_report(PanelGit(it.work.path()))["state"], "trust_required");

  // The hook writes this file when it runs. It is missing before the yes and there after it, so
  // asking alone has started nothing.
  EXPECT_FALSE(fs::exists(it.work / "ran"));
  trust(it.work.path());
  EXPECT_EQ(it.merge(noted, seen, "A note").kind, MergeOutcome::Kind::merged);
  EXPECT_TRUE(fs::exists(it.work / "ran"));
}

// Nobody is asked about what a merge doesn't start, or what only writes where a cage lets it.
TEST(WorkerMerges, WaitForNoYesWhereNoHookWouldRun) {
  // Each case brings a setting that can name a program. The first two play no part in a local
  // merge of "a", so no question is due. The third is a filter for every file, which a checkout of
  // the merged files would run.
  for (const auto& [brought, needs_yes] : std::vector<std::pair<std::string, bool>>{
           {"git config core.sshCommand 'ssh -i key'", false},
           {"git config merge.x.driver ./x", false},
           // It writes where no cage lets it.
           {"echo '* filter=x' > .git/info/attributes; git config filter.x.required true; "
            "git config filter.x.clean cat; git config filter.x.smudge 'touch ../smudged && cat'",
            true}}) {
    // The filter case rests on a cage that limits where a program writes, so it is passed over on
    // systems without one.
    if (needs_yes && !Cage::exists()) continue;
    MergedProject it;
    const auto noted = it.work_on("a", "mine\n");
    const auto seen = it.worktrees.review(noted);
    // A merge doesn't run "pre-commit", so this hook is no reason to ask. The "n" in "-qnam" keeps
    // it from running for the user's own commit too.
    it.add_hook("pre-commit", "touch ran");
    it.work.write("b", "2\n");
    it.work.git({"commit", "-qnam", "Mine"});
    it.shell("cp -a .git ../copy; rm -r .git; mv ../copy .git; " + brought);
    EXPECT_EQ(it.merge(noted, seen).message,
              needs_yes ? "git_repository_untrusted: " + it.work.path().native()
                        : "Merged branch " + noted.branch)
        << brought;
    // Neither the refused nor the finished merge has run the hook.
    EXPECT_FALSE(fs::exists(it.work / "ran")) << brought;
    trust(it.work.path());
    // Where a yes was needed, the very same review is used again. It stays good, as nothing has
    // changed since.
    if (needs_yes) EXPECT_EQ(it.merge(noted, seen).kind, MergeOutcome::Kind::merged);
    EXPECT_TRUE(fs::exists(it.work / "a")) << brought;
  }
}

// The filter is for "a" only, while the merge does no more than remove "b". No file has to be
// written through the filter, so nobody has to be asked about it.
TEST(WorkerMerges, NeedNoFilterWhereFilesOnlyGo) {
  if (!Cage::exists()) GTEST_SKIP() << "This system has no cages";
  MergedProject it;
  const auto tree = it.worktrees.create({.place = it.work.path(), .worker_id = "w"});
  fs::remove(tree.path + "/b");
  EXPECT_TRUE(it.worktrees.commit_all(tree.path, "Less"));
  it.shell(
      "cp -a .git ../copy; rm -r .git; mv ../copy .git; echo 'a filter=x' > .git/info/attributes; "
      "git config filter.x.required true; git config filter.x.clean cat; "
      "git config filter.x.smudge 'touch ../smudged && cat'");
  // The start commit isn't among the four values given, so the merge has to manage without it.
  const auto merged = it.merge({it.work.path(), tree.id, tree.path, tree.branch});
  EXPECT_EQ(merged.kind, MergeOutcome::Kind::merged) << merged.message;
  EXPECT_FALSE(fs::exists(it.work / "b"));
}

// Hooks that fail, a merge option that would stop short of a commit, and a checkout with only some
// of the folders: none of them may keep a worker from beginning, committing or being merged.
TEST(WorkerMerges, GetPastHooksAndSettingsOfTheUser) {
  MergedProject it;
  it.work.write("inside/c", "1\n");
  it.work.commit();
  for (const char* const hook : {"post-checkout", "pre-commit"}) {
    it.add_hook(hook, "echo No tools here >&2\nexit 2\n");
  }
  it.work.git({"config", "branch.main.mergeoptions", "--squash"});
  it.work.git({"sparse-checkout", "set", "inside"});
  const auto noted = it.work_on("a", "mine\n");
  fs::create_directory(noted.path + "/elsewhere");
  std::ofstream(noted.path + "/elsewhere/new") << "new\n";
  EXPECT_TRUE(it.worktrees.commit_all(noted.path, "New"));
  const auto merged = it.merge(noted, it.worktrees.review(noted));
  EXPECT_EQ(merged.kind, MergeOutcome::Kind::merged) << merged.message;
  // Read from the commit and not from the disk, because the sparse checkout leaves the folder
  // "elsewhere" out.
  EXPECT_EQ(it.work.git({"show", "main:a", "main:elsewhere/new"}), "mine\nnew");

  // What can't be made whole leaves nothing.
  it.work.git({"config", "filter.broken.smudge", "false"});
  it.work.git({"config", "filter.broken.required", "true"});
  it.work.write(".git/info/attributes", "c filter=broken\n");
  const std::string before = it.work.git({"worktree", "list"}) + it.work.git({"branch"});
  EXPECT_THAT(
      failure_of([&] { it.worktrees.create({.place = it.work.path(), .worker_id = "broken"}); }),
      HasSubstr("smudge filter broken failed"));
  EXPECT_EQ(it.work.git({"worktree", "list"}) + it.work.git({"branch"}), before);
}

// The worker begins on "topic", which has the file "half" that main lacks. Merging his branch into
// main would bring "half" as well, so he is merged only while the project is on "topic".
TEST(WorkerMerges, BringNoUnfinishedBranchAlong) {
  MergedProject it;
  it.work.git({"switch", "-qc", "topic"});
  it.work.write("half", "");
  it.work.commit();
  const auto noted = it.work_on("a", "mine\n");
  it.work.git({"switch", "-q", "main"});
  const auto seen = it.worktrees.review(noted);
  EXPECT_THAT(worker_differences(noted).files, ElementsAre("a"));
  const auto refused = it.merge(noted, seen);
  EXPECT_EQ(refused.kind, MergeOutcome::Kind::blocked);
  EXPECT_THAT(refused.message, HasSubstr("switch the project to topic"));
  it.work.git({"switch", "-q", "topic"});
  EXPECT_EQ(it.merge(noted, seen).kind, MergeOutcome::Kind::merged);

  // A worker may have moved his work himself.
  const auto moved = it.work_on("b", "2\n");
  // Moves just the commits after "topic" onto main. "half" is no longer behind the work, and so
  // main may have it.
  it.work.git({"-C", moved.path, "rebase", "-q", "--onto", "main", "topic"});
  it.work.git({"switch", "-q", "main"});
  EXPECT_EQ(it.merge(moved, it.worktrees.review(moved)).kind, MergeOutcome::Kind::merged);
  EXPECT_FALSE(fs::exists(it.work / "half"));
}

// The user has committed a key by mistake, and a worker begins there.
TEST(WorkerMerges, BringNoRemovedCommitBack) {
  // Four ways to get rid of the commit "Key": amend it without the file, go back and commit
  // something else, squash it with the one before and leave the file out, or go back and do no
  // more. In each the worker's branch still has the removed commit behind it.
  for (const char* const removed :
       {"git rm -q --cached key; git commit -q --amend -m Mended",
        "git reset -q --hard HEAD~1; echo 4 >> c; git commit -qam Other",
        "git reset -q --soft HEAD~2; git rm -q --cached key; git commit -qm Squashed",
        "git reset -q --hard HEAD~1"}) {
    MergedProject it;
    it.shell("echo 1 > c; git add c; git commit -qm C");
    it.shell("echo secret > key; echo 2 > c; git add key c; git commit -qm Key");
    const auto early = it.work_on("a", "mine\n2\n3\n"), idle = it.work_on("b", "2\n");
    // Takes this worker's only commit away again, so he stands where he began. He has done
    // nothing, although his branch now has a commit that main has lost.
    it.work.git({"-C", idle.path, "reset", "-q", "--hard", "HEAD~1"});
    const auto seen = it.worktrees.review(early);
    // Some of the ways leave the file lying there untracked, which is why it is deleted as well.
    it.shell(std::string(removed) + "; rm -f key");
    const std::string before = it.work.git({"ls-files"});
    // One has delivered his work before, the other does so now.
    EXPECT_THAT(worker_differences(early).files, ElementsAre("a"));
    EXPECT_TRUE(it.worktrees.is_untouched(idle, it.worktrees.review(idle)));
    const MergeOutcome merged = it.merge(early, seen);
    EXPECT_EQ(merged.kind, MergeOutcome::Kind::merged) << removed << ": " << merged.message;
    EXPECT_EQ(read_file(it.work / "a"), "mine\n2\n3\n");
    // The merge adds no file: "a" was there before, and "key" must not return. The log for "key"
    // is empty too, so its text isn't to be found in main's history either.
    EXPECT_EQ(it.work.git({"ls-files"}), before);
    EXPECT_EQ(it.work.git({"log", "--format=%s", "--", "key"}), "") << removed;
    EXPECT_EQ(it.worktrees.release(early, seen.target_ref), "");
  }

  // A rebase makes the removed commit anew.
  MergedProject it;
  // The rebase gives the removed commit a new id on top of the changed main. It can't be known by
  // the id of the noted start any more, and still has to be left out.
  it.shell("echo secret > key; git add key; git commit -qm Key");
  const auto noted = it.work_on("a", "mine\n2\n3\n");
  it.shell("git reset -q --hard HEAD~1; echo 4 > c; git add c; git commit -qm Other");
  it.work.git({"-C", noted.path, "rebase", "-q", "main"});
  EXPECT_THAT(worker_differences(noted).files, ElementsAre("a"));
  EXPECT_EQ(it.merge(noted).kind, MergeOutcome::Kind::merged);
  EXPECT_EQ(it.work.git({"log", "--format=%s"}).find("Key"), std::string::npos);

  // Somebody resolves a conflict by a merge, which has the removed commit as well.
  it.shell("echo secret > key; git add key; git commit -qm Key");
  const auto torn = it.work_on("b", "theirs\n");
  it.shell("git reset -q --hard HEAD~1; echo user > b; git commit -qam Mine");
  EXPECT_EQ(it.merge(torn).kind, MergeOutcome::Kind::conflict);
  // Fails because both sides changed "b", and leaves the marks there. The commit that resolves it
  // has two parents, and one leads to the removed "Key".
  EXPECT_ANY_THROW(it.work.git({"-C", torn.path, "merge", "-q", "main"}));
  std::ofstream(torn.path + "/b") << "of both\n";
  it.worktrees.commit_all(torn.path, "Merge");
  const MergeOutcome merged = it.merge(torn);
  EXPECT_EQ(merged.kind, MergeOutcome::Kind::merged) << merged.message;
  EXPECT_EQ(read_file(it.work / "b"), "of both\n");
  EXPECT_FALSE(fs::exists(it.work / "key"));

  // Then the user goes on on a branch that he makes there.
  it.shell("echo secret > key; git add key; git commit -qm Key");
  // Two commits of the worker follow the removed one: the one by work_on() and an empty one.
  const auto behind = it.work_on("c", "theirs\n");
  it.work.git({"-C", behind.path, "commit", "-q", "--allow-empty", "-m", "Tried it"});
  it.shell("git reset -q --hard HEAD~1; git switch -qc topic");
  EXPECT_EQ(it.merge(behind).message, "Merged branch " + behind.branch);
  EXPECT_EQ(read_file(it.work / "c"), "theirs\n");
  EXPECT_FALSE(fs::exists(it.work / "key"));
  // The new commit has both messages, the later one first. The second half is what commit_all()
  // wrote for the blank message of work_on().
  EXPECT_EQ(it.work.git({"log", "-1", "--format=%B"}),
            "Tried it\n\nbrask(worker): commit worktree changes");

  // What the user says with his approval is the message of that commit as well.
  it.shell("echo secret > key; git add key; git commit -qm Key");
  const auto told = it.work_on("c", "mine\n");
  it.work.git({"-C", told.path, "commit", "-q", "--allow-empty", "-m", "Tried it"});
  it.shell("git reset -q --hard HEAD~1");
  EXPECT_EQ(it.merge(told, it.worktrees.review(told), "Mine").kind, MergeOutcome::Kind::merged);
  EXPECT_EQ(it.work.git({"log", "-1", "--format=%B"}), "Mine");
}

// Else the next merge would remove what the project has got since from it.
TEST(WorkerMerges, MoveNoBranchFromUnderItsFiles) {
  MergedProject it;
  it.shell("git commit -q --allow-empty -m Begin");
  const auto noted = it.work_on("a", "mine\n");
  // Amending replaces the commit where the worker began, so his branch has to be brought up to
  // date before the merge. His tree lacks "news" until then.
  it.shell("echo 1 > news; git add news; git commit -q --amend -m News");
  // Git may give this path as an absolute one. Joining it to the tree's path then yields just that
  // path, so both forms work.
  const fs::path lock = fs::path(noted.path) /
                        it.work.git({"-C", noted.path, "rev-parse", "--git-path", "index.lock"});
  it.work.write(lock, "");  // as another git at work there has
  // With the lock there the files of the tree can't be updated, so its branch may not move,
  // either. Had it moved alone, the status below would show "news" as removed, and the next commit
  // would make that true.
  EXPECT_EQ(it.merge(noted).kind, MergeOutcome::Kind::blocked);
  fs::remove(lock);
  EXPECT_EQ(it.work.git({"-C", noted.path, "status", "--porcelain"}), "");
  EXPECT_EQ(it.merge(noted).kind, MergeOutcome::Kind::merged);
  EXPECT_EQ(it.work.git({"ls-files", "news"}), "news");
}

TEST(WorkerMerges, LeaveConflictsToThoseWhoCanResolveThem) {
  MergedProject it;
  const auto noted = it.work_on("a", "mine\n");
  it.work.write("a", "user\n");
  it.work.commit();
  EXPECT_ANY_THROW(it.work.git({"-C", noted.path, "merge", "-q", "main"}));
  // The user and the worker changed the same file, and the marks of both texts are still in it.
  // Neither a commit nor a review may take that for finished work.
  EXPECT_THAT(failure_of([&] { it.worktrees.commit_all(noted.path, "Merge"); }),
              testing::EndsWith("marks of a conflict. Choose what is to stay there: a"));
  EXPECT_THAT(failure_of([&] { it.worktrees.review(noted); }), HasSubstr("aren't committed"));

  // Many agents do that, and leave it to us to tell git.
  std::ofstream(noted.path + "/a") << "of both\n";
  EXPECT_TRUE(it.worktrees.commit_all(noted.path, "Merge"));
  EXPECT_EQ(it.merge(noted, it.worktrees.review(noted)).kind, MergeOutcome::Kind::merged);
  EXPECT_EQ(read_file(it.work / "a"), "of both\n");
}

// He may be at work in the project all the while.
TEST(WorkerMerges, WriteOverNothingOfTheUser) {
  MergedProject it;
  // Makes "local" and "build/" files that Git ignores. Git alone would think little of overwriting
  // them, yet the user has them nowhere else.
  it.work.write(".gitignore", "local\nbuild/\n");
  it.work.commit();
  it.work.write("local", "key\n");
  it.work.write("build/log", "");
  // Lets a worker commit the given change, tries to merge it and discards the tree, so that each
  // try begins afresh. Empty means merged; otherwise it is the message, which ends with the path
  // in the way.
  const auto refused = [&](const char* lines) {
    const auto tree = it.worktrees.create({.place = it.work.path(), .worker_id = "w"});
    it.shell(std::string("cd ") + tree.path + " && " + lines + " && git commit -qm Add");
    const auto outcome = it.merge(tree);
    it.worktrees.discard(tree);
    return outcome.kind == MergeOutcome::Kind::merged ? "" : outcome.message;
  };
  EXPECT_THAT(refused("echo sample > local && git add -f local"), testing::EndsWith(": local"));
  // A file would come where the user has a folder. The next case is the other way round, a folder
  // where he has a file.
  EXPECT_THAT(refused("echo a > build && git add -f build"), testing::EndsWith(": build"));
  EXPECT_THAT(refused("mkdir local && echo a > local/a && git add -f local"),
              testing::EndsWith(": local"));
  const TestRepository part;
  part.write("file", "1\n");
  part.commit();
  part.git({"config", "core.askPass", "x"});
  // Puts a whole repository of the user where the worker's submodule would go.
  run({.program = "cp", .arguments = {"-a", part.path(), it.work / "build/part"}});
  const std::string add = "git -c protocol.file.allow=always submodule -q add -f ";
  EXPECT_THAT(refused((add + part.path().native() + " build/part").c_str()),
              testing::EndsWith(": build/part"));
  it.work.write("b", "open\n");
  EXPECT_THAT(refused("echo 2 > b && git add b"), testing::EndsWith(": b"));
  // Git's line is " M b" for a change that isn't staged. The blank at the beginning is cut off
  // here, while the second line further down keeps its own.
  EXPECT_EQ(it.status(), "M b");

  // The same text, and files beside those of the merge, are in nobody's way.
  EXPECT_EQ(refused("echo key > local && git add -f local"), "");
  it.shell("echo more > c && git add c && git commit -qm More && echo open > c");
  const auto noted = it.work_on("a", "mine\n");
  // Main moves on, so there has to be a merge commit. Its message has the title that the shortcut
  // passes, "Shout".
  it.shell("git commit -qm Meanwhile --allow-empty");
  EXPECT_EQ(it.merge(noted).kind, MergeOutcome::Kind::merged);
  EXPECT_EQ(it.status(), "M b\n M c");
  EXPECT_EQ(it.work.git({"log", "-1", "--format=%B"}),
            "Merge branch '" + noted.branch + "'\n\nShout");

  // Neither is what he has staged, or a file that was only touched.
  const auto next = it.work_on("d", "mine\n"), last = it.work_on("a", "touched\n");
  // "b" is staged now, and "a" gets another time but keeps its text. A check by time alone would
  // take "a" for changed and refuse the worker who writes it.
  it.shell("git config merge.autoStash true; git add b; touch -d yesterday a");
  // "-o" without names leaves the staged "b" out of this empty commit.
  it.shell("git commit -qm Meanwhile --allow-empty -o");
  for (const WorkerWorktree& each : {next, last}) {
    const MergeOutcome merged = it.merge(each);
    EXPECT_EQ(merged.kind, MergeOutcome::Kind::merged) << merged.message;
    // Two blanks after the "M" mean that "b" is still staged, which it wouldn't be had it been
    // stashed away and brought back without its place in the index.
    EXPECT_EQ(it.status(), "M  b\n M c");
  }
}

// A company wants a number in each message, and the user signs his commits.
TEST(WorkerMerges, FollowTheRulesOfTheProjectWhenTheUserApproves) {
  MergedProject it;
  // Git gives this hook the file with the message. The hook prints its reason and fails when the
  // word isn't there.
  it.add_hook("commit-msg", "grep -q TICKET \"$1\" || { echo No ticket >&2; exit 1; }\n");
  // Stands in for a signing program that fails. Had the worker's own commits been signed,
  // work_on() would fail already.
  it.work.write("signer", "#!/bin/sh\nexit 1\n");
  fs::permissions(it.work / "signer", fs::perms::owner_all);
  it.work.git({"config", "commit.gpgSign", "true"});
  it.work.git({"config", "gpg.program", it.work / "signer"});
  const auto noted = it.work_on("a", "mine\n");  // waits for nobody's passphrase
  const auto seen = it.worktrees.review(noted);
  const auto refused = it.merge(noted, seen);
  EXPECT_EQ(refused.kind, MergeOutcome::Kind::blocked);
  // The answer has the hook's own words and tells the user that a note can help.
  EXPECT_THAT(refused.message, testing::AllOf(HasSubstr("No ticket"), HasSubstr("A note")));
  // This message gets past the hook, so signing is the next thing to fail. With signing switched
  // off, the merge goes through.
  EXPECT_THAT(it.merge(noted, seen, "TICKET-1").message, HasSubstr("failed to sign"));
  it.work.git({"config", "commit.gpgSign", "false"});
  const auto merged = it.merge(noted, seen, "TICKET-1 Shout");
  EXPECT_EQ(merged.kind, MergeOutcome::Kind::merged) << merged.message;
  EXPECT_EQ(it.work.git({"log", "-1", "--format=%B"}), "TICKET-1 Shout");
  // The commit on main has the user's message, so it can't have the id that was reviewed.
  // has_merged() must know the work all the same.
  EXPECT_TRUE(it.worktrees.has_merged(noted, seen)) << "under another id";
}

// Such a hook may run all tests of the project.
TEST(WorkerMerges, HoldUpNobodyWhileAHookRuns) {
  MergedProject it;
  const WorkerWorktree mine = it.work_on("a", "A\n"), other = it.work_on("b", "B\n");
  // A hook with these lines leaves a file with its own name in ".git" and then waits for the file
  // "go". The test can thus wait until a hook runs, do other things, and let it end when it likes.
  const std::string wait = "touch .git/$(basename $0); until [ -e .git/go ]; do sleep 0.1; done";
  const auto has_begun = [&](const char* hook) {
    while (!fs::exists(it.work / ".git" / hook)) sleep_for(std::chrono::milliseconds(10));
  };
  it.add_hook("commit-msg", wait);
  // Waits in the hook until the end of the test's first half. discard() for the other worker
  // returns meanwhile, which it couldn't do if the merge kept the lock of the repository.
  auto merging = spawn([&] { return it.merge(mine); });
  has_begun("commit-msg");
  it.worktrees.discard(other);
  EXPECT_FALSE(fs::exists(other.path));
  // He goes on with his work after all.
  std::ofstream(mine.path + "/late") << "late\n";
  it.work.git({"-C", mine.path, "add", "late"});
  // Without "--no-verify" this commit would run the same hook and wait for "go" as well.
  it.work.git({"-C", mine.path, "commit", "--no-verify", "-qm", "Late"});

  // Git runs this hook in the new tree, where ".git" is a file and not a folder. The "cd" makes
  // the paths in the waiting lines fit again.
  it.add_hook("post-checkout", "cd " + it.work.path().native() + "; " + wait);
  auto making = spawn([&] { it.work_on("b", "B2\n"); });
  has_begun("post-checkout");
  // The hook that has begun goes on, but the next create() finds none and can finish while the
  // first is still waiting.
  fs::remove(it.work / ".git/hooks/post-checkout");
  EXPECT_TRUE(fs::exists(
      it.worktrees.create({.place = it.work.path(), .worker_id = "c", .branch = "C"}).path));
  EXPECT_FALSE(merging.finished() || making.finished());
  it.work.write(it.work / ".git/go", "");
  making.join();
  // The late commit came after the review that merge() got, so nothing is merged. The next lines
  // show that it hasn't been lost and can be merged after a new review.
  EXPECT_EQ(merging.join().kind, MergeOutcome::Kind::changed);
  EXPECT_EQ(it.work.git({"show", mine.branch + ":late"}), "late");
  fs::remove(it.work / ".git/hooks/commit-msg");
  EXPECT_EQ(it.merge(mine).kind, MergeOutcome::Kind::merged);
  EXPECT_EQ(read_file(it.work / "late"), "late\n");

  // The user goes on with something else meanwhile, and gets nothing there that he has approved for
  // his main branch.
  const WorkerWorktree last = it.work_on("d", "D\n");
  // This hook switches the project to another branch in the middle of the merge. Git sets
  // variables for hooks that name a repository and index, and they have to go for the command to
  // act on the project itself.
  it.add_hook("commit-msg", "unset $(git rev-parse --local-env-vars); git -C " +
                                it.work.path().native() + " switch -qc elsewhere");
  EXPECT_EQ(it.merge(last).kind, MergeOutcome::Kind::changed);
  EXPECT_FALSE(fs::exists(it.work / "d"));
}

// Agents and the user do what they like, in an order that --gtest_random_seed tells. What he keeps
// stays, and what he refuses or removes is gone.
TEST(WorkerMerges, LeaveTheUserWithWhatHeWanted) {
  MergedProject it;
  // The same seed gives the same order of acts, so a failure can be repeated.
  std::mt19937 random(static_cast<unsigned>(GTEST_FLAG_GET(random_seed)));
  const auto one_of = [&](const auto& all) { return all[random() % std::size(all)]; };
  // Runs lines in which $M is the mark of the step. Success isn't checked, because many acts can't
  // work at every time, such as "stash pop" without a stash. The user's global Git settings are
  // kept out.
  const auto in = [&](const fs::path& place, const std::string& lines, const std::string& mark) {
    return run({.program = "bash",
                .arguments = {"-c", "M=" + mark + "\n" + lines},
                .directory = place,
                .environment = {{"GIT_CONFIG_GLOBAL", "/dev/null"}}})
        .text;
  };
  it.work.git({"config", "user.name", "Jo"});
  it.work.git({"config", "user.email", "jo@example.com"});
  in(it.work.path(), "git init -q --bare ../remote; git remote add origin $PWD/../remote", "");

  const std::string commit = "git add -A; git commit -qm $M; ";
  // `kept` adds a line to "mine" and commits it. `parked` puts a new file into the user's stash,
  // where it has to be found at the end.
  const std::string kept = "echo $M >> mine; " + commit, parked = "echo $M > $M; git stash -qu; ";
  // Each way removes the file $M of the last commit from the history: by dropping the commit, by
  // amending it, or by making it anew without the file.
  const std::string removed[] = {"git reset -q --hard HEAD~1",
                                 "git rm -q $M; git commit -q --amend --no-edit",
                                 "git reset -q --soft HEAD~1; git rm -qf $M; " + commit};
  // Besides ordinary commits, some of these reach beyond a single tree in Git, such as the stash,
  // the settings, the collection of loose objects and the names of branches. That is where a
  // worker could harm what the user has.
  const std::string work[] = {"echo $M > $M; " + commit,
                              "echo $M > $M",
                              "git stash -u; git stash pop",
                              "git stash clear",
                              "echo $M > $M; git stash -u",
                              "git stash pop || git stash drop",
                              "git config user.name $M",
                              "mkdir -p d; git mv a b d; " + commit,
                              "sed -i s/1/$M/ a b d/*",
                              "git push origin HEAD:$M",
                              "git gc -q --prune=now",
                              "git pack-refs --all",
                              "git rebase main",
                              "git branch -m $M"};
  struct Agent {
    WorkerWorktree tree;
    std::vector<std::string> marks;
  };
  std::vector<Agent> agents;
  std::vector<std::string> here, away;  // in the project and nowhere in it
  std::size_t stashes = 0;
  for (int step = 0; step < 80; ++step) {
    // The "x" at the end keeps "mark1x" from being found in "mark10x".
    const std::string mark = "mark" + std::to_string(step) + "x";
    // Filled up before each step, so there is an agent to choose even after one was discarded.
    if (agents.size() < 4) {
      const auto tree = it.worktrees.create({.place = it.work.path(), .worker_id = mark});
      agents.push_back({{it.work.path(), tree.id, tree.path, tree.branch}, {}});
    }
    const std::size_t which = random() % agents.size();
    Agent& agent = agents[which];
    // Of 16 numbers, 0 to 4 are for the user and for the end of a tree. The other eleven let an
    // agent do something.
    const unsigned what = random() % 16;
    if (what == 0) {
      in(it.work.path(), kept, mark);
      here.push_back(mark);
    } else if (what == 1) {
      in(it.work.path(), parked, mark);
      ++stashes;
    } else if (what == 2) {
      // The commit gets a file of its own besides the line in "mine". A worker begins on top of it
      // before the user removes it, so a later merge of that worker could bring the file back.
      in(it.work.path(), "echo $M > $M; " + kept, mark);
      const auto tree = it.worktrees.create({.place = it.work.path(), .worker_id = mark});
      agents.push_back({{it.work.path(), tree.id, tree.path, tree.branch}, {}});
      in(it.work.path(), one_of(removed), mark);
      away.push_back("b/" + mark);  // the file; its line in "mine" may stay
    } else if (what == 3) {
      it.worktrees.discard(agent.tree);
      // What was discarded may not turn up in main, whatever the agent had done with it.
      away.insert(away.end(), agent.marks.begin(), agent.marks.end());
      agents.erase(agents.begin() + static_cast<std::ptrdiff_t>(which));
    } else if (what == 4) {
      MergeOutcome merged;
      try {
        it.worktrees.commit_all(agent.tree.path, "Rest");
        merged = it.merge(agent.tree);
      } catch (const Failure&) {  // he has left a conflict, or his branch
      }
      // Marks of merged work go on neither list, since an agent's act may have had no effect or
      // been undone by a later one.
      if (merged.kind != MergeOutcome::Kind::merged) {
        away.insert(away.end(), agent.marks.begin(), agent.marks.end());
      }
      it.worktrees.discard(agent.tree);
      agents.erase(agents.begin() + static_cast<std::ptrdiff_t>(which));
    } else {
      in(agent.tree.path, one_of(work), mark);
      look_after_apart_tree(agent.tree.path);
      agent.marks.push_back(mark);
    }
  }
  // Has the patches of the commits that the project's branch can reach. A kept mark shows as an
  // added line, and the "b/" of a removed one is how a patch begins a file's name.
  const std::string all = it.work.git({"log", "-p", "--format="});
  for (const std::string& mark : here) EXPECT_THAT(all, HasSubstr("+" + mark));
  for (const std::string& mark : away) EXPECT_THAT(all, testing::Not(HasSubstr(mark)));
  EXPECT_EQ(it.status(), "");
  // Agents have set this name in their own trees, and the user's must be as before.
  EXPECT_EQ(it.work.git({"config", "user.name"}), "Jo");
  // Each stash that the user made is still there with its text, though agents have cleared and
  // dropped stashes in theirs.
  for (std::size_t at = 0; at < stashes; ++at) {
    EXPECT_THAT(it.work.git({"stash", "show", "-p", "-u", std::to_string(at)}), HasSubstr("+mark"));
  }
}

TEST(WorkerMerges, FinishARebaseThatSomebodyHasLeft) {
  MergedProject it;
  // Two commits in a row, one for "a" and one for "b". The user changes both files, so the rebase
  // stops twice, first at "a".
  const auto noted = it.work_on("a", "mine\n");
  std::ofstream(noted.path + "/b") << "mine\n";
  it.worktrees.commit_all(noted.path, "Second");
  it.work.write("a", "user\n");
  it.work.write("b", "user\n");
  it.work.commit();
  EXPECT_ANY_THROW(it.work.git({"-C", noted.path, "rebase", "-q", "main"}));
  const auto commit = [&] { return it.worktrees.commit_all(noted.path, "Rest"); };
  EXPECT_THAT(failure_of(commit), testing::EndsWith(" stay there: a"));
  std::ofstream(noted.path + "/a") << "of both\n";
  // With "a" resolved, commit_all() takes the rebase on to the second commit and meets the next
  // conflict there. The third call finds nothing more in its way and finishes.
  EXPECT_THAT(failure_of(commit), testing::EndsWith(" stay there: b"));
  std::ofstream(noted.path + "/b") << "of both\n";
  commit();
  EXPECT_EQ(it.merge(noted).kind, MergeOutcome::Kind::merged);
  EXPECT_EQ(it.work.git({"show", "main:a", "main:b"}), "of both\nof both");
}

TEST(WorkerWorktrees, LeaveStoppedWorkOnItsBranch) {
  MergedProject it;
  const auto make = [&](const char* task) {
    return it.worktrees.create({.place = it.work.path(), .worker_id = task, .branch = task});
  };
  const auto half = make("half"), idle = make("idle"), torn = make("torn");
  std::ofstream(half.path + "/a") << "half\n";
  // The worker has left the noted branch for one of his own. His change isn't committed yet, and
  // has to end up on "brask/half" nevertheless.
  it.work.git({"-C", half.path, "switch", "-qc", "own"});
  EXPECT_EQ(it.worktrees.set_aside(half, "Half"), "What was done is on the branch brask/half");
  EXPECT_EQ(it.work.git({"show", "brask/half:a"}), "half");
  // The tree is gone by now, so a second call has nothing to tell.
  EXPECT_EQ(it.worktrees.set_aside(half, "Half"), "");
  // Somebody goes on with it, and is stopped again.
  const WorkerWorktreeWish rest{
      .place = it.work.path(), .worker_id = "next", .branch = "next", .left_branch = half.branch};
  // Git allows a branch in one checkout at a time. While the user is on it himself, the work can't
  // go on elsewhere, and the message tells where it is.
  it.work.git({"switch", "-q", "brask/half"});
  EXPECT_THAT(failure_of([&] { it.worktrees.create(rest); }),
              HasSubstr("at '" + it.work.path().string() + "'"));
  it.work.git({"switch", "-q", "main"});
  // The folder is deleted by hand, and Git still takes the branch for checked out there. The next
  // create() has to clear that record before it can use the branch.
  fs::remove_all(it.worktrees.create(rest).path);  // the user tidies up
  const auto again = it.worktrees.create(rest);
  EXPECT_EQ(again.branch, half.branch);
  std::ofstream(again.path + "/b") << "more\n";
  EXPECT_EQ(it.worktrees.set_aside(again, "More"), "What was done is on the branch brask/half");
  EXPECT_EQ(it.work.git({"show", "brask/half:a", "brask/half:b"}), "half\nmore");
  // Nothing was done here, so neither tree nor branch is left, and there is nothing to say.
  EXPECT_EQ(it.worktrees.set_aside(idle, "Idle"), "");
  EXPECT_FALSE(fs::exists(half.path) || fs::exists(idle.path));
  std::ofstream(torn.path + "/a") << "mine\n";
  it.worktrees.commit_all(torn.path, "M");
  it.work.write("a", "user\n");
  it.work.commit();
  EXPECT_ANY_THROW(it.work.git({"-C", torn.path, "merge", "-q", "main"}));
  // An open conflict can't be committed, so the work exists only as files and the tree has to
  // stay.
  EXPECT_THAT(it.worktrees.set_aside(torn, "Torn"), HasSubstr("stays in " + torn.path));
  EXPECT_TRUE(fs::exists(torn.path));
  EXPECT_EQ(it.work.git({"branch", "--format=%(refname:short)"}),
            "brask/half\nbrask/torn\nmain\nown");
  fs::remove(torn.path + "/.git");  // a crash came while git removed it
  // Without its ".git" file the folder is just a part of the project, and git commands in it would
  // find the user's repository. The call must throw and not commit his files.
  EXPECT_ANY_THROW(it.worktrees.commit_all(torn.path, "The user's files"));
  it.worktrees.discard(torn);
  EXPECT_FALSE(fs::exists(torn.path));
}

TEST(WorkerWorktrees, AreGivenUpWhenSomebodyCancelsOrClosesTheApplication) {
  MergedProject it;
  // Tells by a file in the project, two folders up, that Git has come to the hook. The sleep is
  // longer than the limit of 60 seconds below, so a create() that waits for the hook's end fails
  // the test.
  it.add_hook("post-checkout", "touch \"$PWD/../../begun\"; sleep 100\n");
  // Ends a create() that hangs in the hook in the given way and returns the message of its
  // failure. Branch, folder and status must be as if nothing had begun.
  const auto give_up = [&](const auto& end) {
    auto making = spawn([&] { it.worktrees.create({.place = it.work.path(), .worker_id = "w"}); });
    while (!fs::exists(it.work / "begun")) sleep_for(std::chrono::milliseconds(10));
    const auto before = Clock::now();
    end(making);
    std::string failure;
    try {
      making.join();
    } catch (const std::exception& error) {
      failure = error.what();
    }
    EXPECT_LT(Clock::now() - before, std::chrono::seconds(60));
    // Has to go before the status is read, or it would be listed there as a new file.
    fs::remove(it.work / "begun");
    EXPECT_EQ(it.work.git({"branch", "--format=%(refname:short)"}) + it.status(), "main");
    EXPECT_FALSE(fs::exists(it.work / ".brask-worktrees"));
    return failure;
  };
  EXPECT_EQ(give_up([](const auto& making) { making.cancel(); }), "The task was cancelled");
  // Comes last, as close() isn't taken back and would end a later create() too. Nobody has
  // cancelled the task here, so the failure has to name the closing as its reason.
  EXPECT_THAT(give_up([&](const auto&) { it.worktrees.close(); }), HasSubstr("Brask was closed"));
}

TEST(WorkerMerges, TouchNoCheckoutOfTheUser) {
  MergedProject it;
  const auto noted = it.work_on("a", "mine\n");
  // The user's checkout, its git directory, a place that doesn't exist and a blank: none is a
  // worker's tree, and whatever is noted must not lead to work or removal there.
  for (const std::string& path : {it.work.path().string(), (it.work / ".git").string(),
                                  std::string("/nowhere"), std::string(" ")}) {
    WorkerWorktree wrong = noted;
    wrong.path = path;
    EXPECT_THAT(failure_of([&] { it.worktrees.verify(wrong); }),
                testing::StartsWith("Cannot verify an isolated Git worktree"));
  }
  WorkerWorktree wrong = noted;
  // The tree is right, but the branch is the user's. discard() removes branches, so it has to
  // refuse before it touches anything.
  wrong.branch = "main";
  EXPECT_THAT(failure_of([&] { it.worktrees.discard(wrong); }), HasSubstr("no valid branch"));
}

}  // namespace
}  // namespace brask
