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

}  // namespace
}  // namespace brask
