#include "changes/worktrees/worker_worktrees.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>

#include "base/async/parallel.h"
#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/git/test_repository.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;

TEST(WorkerWorktrees, HaveNamesThatPeopleKnowAgain) {
  const struct {
    std::string text, id, branch;
  } cases[] = {{"Fix login bug!", "x", "fix-login-bug"},
               {"refs/heads/brask/Feature X", "x", "feature-x"},
               {" ", "Worker 7", "worker-7"},
               {"a-$-b", "x", "a-b"},
               {"Über Änderung", "x", "ber-nderung"},
               {std::string(43, 'a') + " b", "x", std::string(43, 'a')}};
  for (const auto& it : cases) {
    EXPECT_EQ(worker_branch_name(it.text, it.id), "brask/" + it.branch);
  }
  EXPECT_THAT(worker_branch_name("***", "***"), testing::MatchesRegex("brask/worker-[0-9a-f]{8}"));
  EXPECT_EQ(worker_worktree_id("My Worker"), "wt-my-worker");
  EXPECT_EQ(worker_worktree_id("WT-abc"), "wt-abc");
}

TEST(WorkerWorktrees, KeepOutOfTheWayOfTheUserAndOfEachOther) {
  const TestRepository work;
  WorkerWorktrees worktrees;
  EXPECT_THAT(
      failure_of([&] { worktrees.create({.place = work.path(), .worker_id = "w"}); }),
      HasSubstr("Cannot resolve base ref 'HEAD': git rev-parse failed (exit status: 128): "));
  work.write("inside/a", "1\n");
  work.commit();
  std::set<std::string> paths, branches;
  Guarded<std::vector<WorkerWorktree>> made;
  in_parallel(10, [&] {
    auto worktree =
        worktrees.create({.place = work / "inside", .worker_id = "w", .branch = "Same task"});
    made.lock()->push_back(std::move(worktree));
  });
  for (const auto all = made.lock(); const WorkerWorktree& it : *all) {
    paths.insert(it.path);
    branches.insert(it.branch);
    EXPECT_EQ(read_file(it.path + "/inside/a"), "1\n");
  }
  EXPECT_EQ(paths.size(), 10u);
  EXPECT_TRUE(paths.contains(work / ".brask-worktrees/wt-w-10"));
  EXPECT_TRUE(branches.contains("brask/same-task-10"));
  EXPECT_EQ(work.git({"status", "--porcelain"}), "");

  // What an agent has done there, committed or not.
  const WorkerWorktree mine = made.lock()->front();
  std::ofstream(mine.path + "/inside/a") << "1\n2\n";
  work.git({"-C", mine.path, "commit", "-qam", "More"});
  std::ofstream(mine.path + "/new") << "x\ny\n";
  std::ofstream(mine.path + "/inside/.brask-json-1-2-3.tmp") << "half of it";
  for (const auto& base : {std::optional(mine.base_commit), std::optional<std::string>()}) {
    const auto differences = worktree_differences(mine.path, base);
    EXPECT_THAT(differences.files, ElementsAre("inside/a", "new"));
    EXPECT_THAT(differences.statistics, HasSubstr("1 insertion(+)\n new | +2 (new file)"));
  }
  EXPECT_THAT(worktree_differences(mine.path + "/inside", mine.base_commit).files,
              ElementsAre("a"));

  // Somebody wants to keep it.
  work.git({"worktree", "lock", mine.path});
  EXPECT_THAT(failure_of([&] { worktrees.remove(mine); }), HasSubstr("locked working tree"));
  EXPECT_EQ(read_file(mine.path + "/new"), "x\ny\n");
  work.git({"worktree", "unlock", mine.path});

  // One that is gone has left its name to others.
  WorkerWorktree gone = mine;
  gone.path = work / ".brask-worktrees/gone";
  worktrees.remove(gone);
  EXPECT_EQ(work.git({"-C", mine.path, "symbolic-ref", "--short", "HEAD"}), mine.branch);

  in_parallel(10, [&] {
    const auto next = [&] {
      const auto all = made.lock();
      WorkerWorktree last = std::move(all->back());
      all->pop_back();
      return last;
    }();
    worktrees.remove(next);
    worktrees.remove(next);
  });
  EXPECT_FALSE(fs::exists(work / ".brask-worktrees"));
  EXPECT_EQ(work.git({"branch", "--format=%(refname:short)"}), "main");
}

struct MergedProject {
  TestRepository work;
  WorkerWorktrees worktrees;

  MergedProject() {
    work.write("a", "1\n2\n3\n");
    work.write("b", "1\n");
    work.commit();
  }

  // A worker has written that into the file.
  NotedWorktree work_on(const std::string& file, const std::string& text) {
    const auto tree = worktrees.create({.place = work.path(), .worker_id = file, .branch = text});
    std::ofstream(tree.path + "/" + file) << text;
    EXPECT_TRUE(worktrees.commit_all(tree.path, " "));
    EXPECT_FALSE(worktrees.commit_all(tree.path, "M"));
    return {work.path(), tree.id, tree.path, tree.branch};
  }
  std::string status() const { return work.git({"status", "--porcelain"}); }
};

// Wherever a crash has come while the working tree was being made.
TEST(WorkerWorktrees, AreForgottenWhenNobodyHasWorkedThere) {
  const TestRepository work;
  work.write("a", "1\n");
  work.commit();
  const fs::path place = work / ".brask-worktrees/wt-w";
  WorkerWorktrees worktrees;
  for (const char* const how : {"--detach", "-bbrask/task"}) {
    work.git({"worktree", "add", "-q", how, place});
    worktrees.forget_unused(work.path(), "w");
    EXPECT_FALSE(fs::exists(place)) << how;
    EXPECT_EQ(work.git({"branch", "--format=%(refname:short)"}), "main") << how;
  }
  work.git({"worktree", "add", "-q", "-bbrask/task", place});
  std::ofstream(place / "b") << "work\n";
  worktrees.forget_unused(work.path(), "w");
  EXPECT_TRUE(fs::exists(place / "b"));
}

TEST(WorkerMerges, TakeWhatWasReviewedAndNothingElse) {
  using Kind = MergeOutcome::Kind;
  MergedProject it;
  const auto first = it.work_on("a", "mine\n2\n3\n"), second = it.work_on("a", "yours\n2\n3\n");
  const auto other = it.work_on("b", "2\n");
  const auto seen = it.worktrees.review(first), seen_second = it.worktrees.review(second),
             seen_other = it.worktrees.review(other);
  EXPECT_EQ(it.worktrees.merge(first, std::nullopt).kind, Kind::needs_review);

  it.work.write("a", "at work\n");
  EXPECT_EQ(it.worktrees.merge(first, seen).kind, Kind::blocked);
  it.work.git({"checkout", "a"});
  it.work.write("new", "");
  const MergeOutcome merged = it.worktrees.merge(first, seen);
  EXPECT_EQ(merged.kind, Kind::merged) << merged.message;
  EXPECT_EQ(merged.commit, it.work.git({"rev-parse", "main"}));
  EXPECT_TRUE(it.worktrees.has_merged(first, seen));
  std::ofstream(*first.path + "/later") << "";
  EXPECT_FALSE(it.worktrees.has_merged(first, seen));
  fs::remove(*first.path + "/later");
  it.worktrees.release(first, seen.target_ref);
  it.worktrees.release(first, seen.target_ref);
  EXPECT_FALSE(fs::exists(*first.path));

  // The other one has changed the same line.
  const MergeOutcome conflict = it.worktrees.merge(second, seen_second);
  EXPECT_EQ(conflict.kind, Kind::conflict) << conflict.message;
  EXPECT_THAT(conflict.conflicting_files, ElementsAre("a"));
  EXPECT_EQ(it.status(), "?? new");
  EXPECT_THAT(failure_of([&] { it.worktrees.release(second, seen.target_ref); }),
              HasSubstr("aren't merged"));

  // A hook that says no leaves nothing behind, either.
  it.work.write(".git/hooks/pre-merge-commit", "#!/bin/sh\nexit 1\n");
  fs::permissions(it.work / ".git/hooks/pre-merge-commit", fs::perms::owner_all);
  EXPECT_EQ(it.worktrees.merge(other, seen_other).kind, Kind::blocked);
  EXPECT_EQ(it.status(), "?? new");
  fs::remove(it.work / ".git/hooks/pre-merge-commit");

  // What came later wasn't reviewed.
  std::ofstream(*other.path + "/b") << "3\n";
  EXPECT_THAT(failure_of([&] { it.worktrees.review(other); }), HasSubstr("aren't committed"));
  it.worktrees.commit_all(*other.path, "Later");
  EXPECT_EQ(it.worktrees.merge(other, seen_other).kind, Kind::needs_review);
  EXPECT_EQ(it.worktrees.merge(other, it.worktrees.review(other)).kind, Kind::merged);
  it.worktrees.discard(second);
  it.worktrees.discard(other);
  EXPECT_EQ(it.work.git({"branch", "--format=%(refname:short)"}), "main");
}

TEST(WorkerMerges, TakeBranchesThatAgentsHaveMadeForThemselves) {
  MergedProject it;
  const auto one = it.work_on("a", "1\n"), two = it.work_on("b", "2\n"),
             three = it.work_on("c", "");
  it.work.git({"-C", *one.path, "switch", "-qc", "feature"});
  it.work.git({"-C", *two.path, "branch", "-qm", "renamed"});
  for (const auto& noted : {one, two}) {
    std::ofstream(*noted.path + "/more of " + noted.id.value()) << "more\n";
    it.worktrees.commit_all(*noted.path, "More");
    const auto seen = it.worktrees.review(noted);
    EXPECT_EQ(it.worktrees.merge(noted, seen).kind, MergeOutcome::Kind::merged);
    EXPECT_TRUE(fs::exists(it.work / ("more of " + noted.id.value())));
  }

  // This one leaves out what was done before.
  it.work.git({"-C", *three.path, "switch", "-qc", "other", "main"});
  EXPECT_THAT(failure_of([&] { it.worktrees.review(three); }), HasSubstr("no valid branch"));
  it.worktrees.discard(three);
  EXPECT_FALSE(fs::exists(*three.path));
}

TEST(WorkerMerges, LoseNothingThatGitDoesNotKeep) {
  MergedProject it;
  const TestRepository library;
  library.write("l", "1\n");
  library.commit();
  it.work.git({"-c", "protocol.file.allow=always", "submodule", "--quiet", "add", library.path(),
               "library"});
  it.work.write(".gitignore", ".env\nnode_modules/\n");
  it.work.commit();
  const auto noted = it.work_on("a", "mine\n");
  const fs::path tree = *noted.path;
  const auto in = [&](const fs::path& folder, std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), {"-C", folder, "-c", "protocol.file.allow=always"});
    return it.work.git(std::move(arguments));
  };
  in(tree, {"submodule", "--quiet", "update", "--init"});
  std::ofstream(tree / "library/l") << "mended\n";
  in(tree / "library", {"commit", "-qam", "Mend"});
  const std::string mended = in(tree / "library", {"rev-parse", "HEAD"});
  for (const char* const inner : {"app", "empty"}) in(tree, {"init", "-q", inner});
  std::ofstream(tree / "app/main") << "";
  in(tree / "app", {"add", "-A"});
  in(tree / "app", {"commit", "-qm", "App"});
  in(tree, {"add", "app"});
  in(tree, {"commit", "-qm", "As agents do"});
  std::ofstream(tree / "app/main") << "later\n";
  std::ofstream(tree / ".env") << "KEY=1\n";
  fs::create_directory(tree / "node_modules");
  std::ofstream(tree / "node_modules/x") << "";

  EXPECT_TRUE(it.worktrees.commit_all(tree, "Rest"));
  EXPECT_THAT(worker_differences(noted).statistics, HasSubstr("stays in " + tree.string()));
  const auto seen = it.worktrees.review(noted);
  const auto merged = it.worktrees.merge(noted, seen);
  EXPECT_EQ(merged.kind, MergeOutcome::Kind::merged) << merged.message;
  EXPECT_FALSE(fs::exists(it.work / "app"));
  EXPECT_THAT(it.worktrees.release(noted, seen.target_ref),
              testing::EndsWith(": app, empty, .env"));
  EXPECT_EQ(in(it.work / "library", {"show", mended + ":l"}), "mended");

  // The next one isn't kept waiting by the submodule, and has committed all there is himself.
  const auto next = it.work_on("b", "2\n");
  const fs::path second = *next.path;
  in(second, {"switch", "-qc", "own"});
  in(second, {"init", "-q", "tool"});
  in(second / "tool", {"commit", "-q", "--allow-empty", "-m", "Tool"});
  in(second, {"add", "tool"});
  in(second, {"commit", "-qm", "All"});
  EXPECT_THAT(worker_differences(next).statistics, testing::EndsWith(": tool"));
  EXPECT_TRUE(it.worktrees.commit_all(second, "Rest"));
  EXPECT_EQ(it.worktrees.merge(next, it.worktrees.review(next)).kind, MergeOutcome::Kind::merged);
  EXPECT_FALSE(fs::exists(it.work / "tool"));
  for (const char* const name : {"app", "empty", ".env"}) fs::remove_all(tree / name);
  EXPECT_EQ(it.worktrees.release(noted, seen.target_ref), "");
  EXPECT_FALSE(fs::exists(tree));
}

TEST(WorkerMerges, GetPastHooksAndSettingsOfTheUser) {
  MergedProject it;
  it.work.write("inside/c", "1\n");
  it.work.commit();
  for (const char* const hook : {"post-checkout", "pre-commit", "commit-msg"}) {
    const fs::path file = it.work / ".git/hooks" / hook;
    it.work.write(file, "#!/bin/sh\necho No tools here >&2\nexit 2\n");
    fs::permissions(file, fs::perms::owner_all);
  }
  it.work.git({"config", "branch.main.mergeoptions", "--squash"});
  it.work.git({"sparse-checkout", "set", "inside"});
  const auto noted = it.work_on("a", "mine\n");
  fs::create_directory(*noted.path + "/elsewhere");
  std::ofstream(*noted.path + "/elsewhere/new") << "new\n";
  EXPECT_TRUE(it.worktrees.commit_all(*noted.path, "New"));
  const auto merged = it.worktrees.merge(noted, it.worktrees.review(noted));
  EXPECT_EQ(merged.kind, MergeOutcome::Kind::merged) << merged.message;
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

TEST(WorkerMerges, BringNoUnfinishedBranchAlong) {
  MergedProject it;
  it.work.git({"switch", "-qc", "topic"});
  it.work.write("half", "");
  it.work.commit();
  const auto noted = it.work_on("a", "mine\n");
  it.work.git({"switch", "-q", "main"});
  const auto seen = it.worktrees.review(noted);
  EXPECT_THAT(worker_differences(noted).files, ElementsAre("a"));
  const auto refused = it.worktrees.merge(noted, seen);
  EXPECT_EQ(refused.kind, MergeOutcome::Kind::blocked);
  EXPECT_THAT(refused.message, HasSubstr("switch the project to topic"));
  it.work.git({"switch", "-q", "topic"});
  EXPECT_EQ(it.worktrees.merge(noted, seen).kind, MergeOutcome::Kind::merged);

  // A worker may have moved his work himself.
  const auto moved = it.work_on("b", "2\n");
  it.work.git({"-C", *moved.path, "rebase", "-q", "--onto", "main", "topic"});
  it.work.git({"switch", "-q", "main"});
  EXPECT_EQ(it.worktrees.merge(moved, it.worktrees.review(moved)).kind, MergeOutcome::Kind::merged);
  EXPECT_FALSE(fs::exists(it.work / "half"));
}

TEST(WorkerMerges, LeaveConflictsToThoseWhoCanResolveThem) {
  MergedProject it;
  const auto noted = it.work_on("a", "mine\n");
  it.work.write("a", "user\n");
  it.work.commit();
  EXPECT_ANY_THROW(it.work.git({"-C", *noted.path, "merge", "-q", "main"}));
  EXPECT_EQ(failure_of([&] { it.worktrees.commit_all(*noted.path, "Merge"); }),
            "Conflicts aren't resolved in a");
  EXPECT_THAT(failure_of([&] { it.worktrees.review(noted); }), HasSubstr("aren't committed"));

  // Many agents do that, and leave it to us to tell git.
  std::ofstream(*noted.path + "/a") << "of both\n";
  EXPECT_TRUE(it.worktrees.commit_all(*noted.path, "Merge"));
  EXPECT_EQ(it.worktrees.merge(noted, it.worktrees.review(noted)).kind, MergeOutcome::Kind::merged);
  EXPECT_EQ(read_file(it.work / "a"), "of both\n");
}

TEST(WorkerMerges, EndThoseOfTheDeadAndNoOthers) {
  MergedProject it;
  const auto noted = it.work_on("a", "mine\n");
  const std::string source = it.worktrees.review(noted).source_commit;
  it.work.write("a", "user\n");
  it.work.commit();
  const auto merge = [&] { EXPECT_ANY_THROW(it.work.git({"merge", source})); };
  merge();
  it.worktrees.settle_merge(it.work.path());
  EXPECT_EQ(it.status(), "UU a") << "It may be the user's own";
  it.work.write(".git/BRASK_MERGE", source);
  it.worktrees.settle_merge(it.work.path());
  EXPECT_EQ(it.status(), "");
  EXPECT_FALSE(fs::exists(it.work / ".git/BRASK_MERGE"));
}

TEST(WorkerMerges, TouchNoCheckoutOfTheUser) {
  MergedProject it;
  const auto noted = it.work_on("a", "mine\n");
  for (const std::string& path : {it.work.path().string(), (it.work / ".git").string(),
                                  std::string("/nowhere"), std::string(" ")}) {
    NotedWorktree wrong = noted;
    wrong.path = path;
    EXPECT_THAT(failure_of([&] { it.worktrees.verify(wrong); }),
                testing::StartsWith("Cannot verify an isolated Git worktree"));
  }
  NotedWorktree wrong = noted;
  wrong.branch = "main";
  EXPECT_THAT(failure_of([&] { it.worktrees.discard(wrong); }), HasSubstr("no valid branch"));
}

}  // namespace
}  // namespace brask
