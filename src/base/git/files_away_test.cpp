/*
 * Drives put_files_away and its ways back against a real git repository, comparing the files on
 * the disk and git's answers before and after. The fixture commits in a linked tree and sets it
 * apart, since nothing is taken out of a tree that isn't. The tests then save files, put back an
 * old index, stop git or leave a lock, and see what comes back.
 */
#include "base/git/files_away.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <chrono>
#include <fstream>

#include "base/async/task.h"
#include "base/async/wait.h"
#include "base/files/read_file.h"
#include "base/git/apart_tree.h"
#include "base/git/crash_remains.h"
#include "base/git/git_error.h"
#include "base/git/own_trees.h"
#include "base/git/test_repository.h"
#include "base/git/tree_lock.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;

// A worker has committed something, and left what git ignores.
struct FilesAway : testing::Test {
  const TestRepository project;
  const fs::path tree = project / ".trees/one";

  FilesAway() {
    project.write("src/a.test", "1\n");
    project.write("b", "1\n");
    project.write(".gitignore", ".env\n.trees\n");
    project.commit();
    project.git({"worktree", "add", "-q", "-b", "one", tree});
    project.write(".trees/one/src/c.test", "mine\n");
    in_tree({"add", "-A"});
    in_tree({"commit", "-q", "-m", "Mine"});
    project.write(".trees/one/.env", "KEY=1\n");
    set_apart(tree);
  }
  std::string in_tree(std::vector<std::string> arguments) const {
    arguments.insert(arguments.begin(), {"-C", tree});
    return project.git(std::move(arguments));
  }
  // Folders don't count here, as put_files_away leaves them standing empty.
  std::vector<std::string> files() const {
    std::vector<std::string> names;
    for (const auto& it : fs::recursive_directory_iterator(tree)) {
      if (!it.is_directory()) names.push_back(it.path().lexically_relative(tree));
    }
    std::ranges::sort(names);
    return names;
  }
};

TEST_F(FilesAway, StayInGitUntilSomebodyWorksThere) {
  const auto all = files();
  const std::pair<const char*, std::function<void()>> kBack[] = {
      {"a turn", [&] { look_after_apart_tree(tree); }},
      {"who saves a file", [&] { (void)lock_to_save({tree / "src/new"}); }},
      {"a command of somebody else's",
       [&] { bring_named_back(project.path(), "cat .trees/one/b"); }},
      {"a person",
       [&] {
         in_tree({"sparse-checkout", "disable"});
       }},
  };
  for (const auto& [who, works] : kBack) {
    SCOPED_TRACE(who);
    ASSERT_TRUE(put_files_away(tree));
    EXPECT_THAT(files(), ElementsAre(".env", ".git"));
    // Also for whoever commits all there is.
    in_tree({"add", "-A"});
    // Git has to take the missing files for left out, not deleted: else the add above would have
    // staged their removal.
    EXPECT_EQ(in_tree({"status", "--porcelain"}), "");
    EXPECT_EQ(in_tree({"diff", "main", "--name-only"}), "src/c.test");
    works();
    EXPECT_EQ(files(), all);
    EXPECT_EQ(in_tree({"status", "--porcelain"}), "");
  }
}

// Somebody may save a file when it has just been looked at.
TEST_F(FilesAway, LeaveWhatGitDoesNotHave) {
  project.write(".trees/one/b", "changed\n");
  project.write(".trees/one/new", "new\n");
  ASSERT_TRUE(put_files_away(tree));
  EXPECT_THAT(files(), ElementsAre(".env", ".git", "b", "new"));
  look_after_apart_tree(tree);
  EXPECT_EQ(in_tree({"status", "--porcelain"}), "M b\n?? new");
  EXPECT_EQ(in_tree({"diff", "main", "--name-only"}), "b\nsrc/c.test");
}

// An editor has had the file open all the time.
TEST_F(FilesAway, MayBeSavedMeanwhile) {
  ASSERT_TRUE(put_files_away(tree));
  // This opens only because the folder src has stayed: a stream makes no folders.
  std::ofstream(tree / "src/c.test") << "mine, and more\n";
  EXPECT_EQ(in_tree({"status", "--porcelain"}), "M src/c.test");
  bring_files_back(tree);
  EXPECT_EQ(in_tree({"status", "--porcelain"}), "M src/c.test");
  EXPECT_EQ(read_file(tree / "src/c.test"), "mine, and more\n");
}

TEST_F(FilesAway, ComeBackWhenGitWasKilledMeanwhile) {
  const auto all = files();
  const fs::path index = project / ".git/worktrees/one/index";
  fs::copy_file(index, project / "before");
  ASSERT_TRUE(put_files_away(tree));
  // The old index lists the files as checked out while they are gone from the disk. Without the
  // reapply before the disable, git could take them for deleted by the worker.
  fs::rename(project / "before", index);
  bring_files_back(tree / "src");
  EXPECT_EQ(files(), all);
  EXPECT_EQ(in_tree({"status", "--porcelain"}), "");
}

// Git writes the index when the files are gone, and this one is longer than it may be.
TEST_F(FilesAway, ComeBackWhenGitDiesBeforeItNotesThatTheyAreGone) {
  // An index entry takes at least 62 bytes and the name, so a hundred of them go well beyond the
  // 4096 bytes allowed below.
  for (int at = 0; at < 100; ++at) project.write(".trees/one/many/" + std::to_string(at), "1\n");
  in_tree({"add", "-A"});
  in_tree({"commit", "-q", "-m", "Many"});
  const auto all = files();
  rlimit usual;
  ASSERT_EQ(::getrlimit(RLIMIT_FSIZE, &usual), 0);
  // Child processes inherit the limit, and a write past it ends git by a signal. The hard limit
  // stays as it was, so that the soft one can be raised again.
  const rlimit small{.rlim_cur = 4096, .rlim_max = usual.rlim_max};
  ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &small), 0);
  EXPECT_THROW(put_files_away(tree), GitError);
  ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &usual), 0);
  ASSERT_LT(files().size(), all.size());

  // An age of zero, as a lock that git has just left is younger than the usual ten seconds.
  remove_crash_remains(tree, {});
  look_after_apart_tree(tree);
  EXPECT_EQ(files(), all);
  EXPECT_EQ(in_tree({"status", "--porcelain"}), "");
  EXPECT_TRUE(put_files_away(tree));
}

// As when somebody has a commit made there, or git was killed.
TEST_F(FilesAway, ComeBackThoughTheIndexIsLocked) {
  const auto all = files();
  ASSERT_TRUE(put_files_away(tree));
  const fs::path held = project / ".git/worktrees/one/index.lock";
  std::ofstream(held).flush();
  // The lock goes after 300 ms, well within the three seconds for which git is tried again every
  // 100 ms.
  const Task<> release = spawn([&] {
    sleep_for(std::chrono::milliseconds(300));
    fs::remove(held);
  });
  bring_files_back(tree);
  EXPECT_EQ(files(), all);

  ASSERT_TRUE(put_files_away(tree));
  std::ofstream(held).flush();
  // Nobody removes this one. Once the three seconds have passed, bring_files_back turns to
  // remove_crash_remains, which by default leaves what is younger than ten seconds; hence the
  // hour.
  fs::last_write_time(held, fs::file_time_type::clock::now() - std::chrono::hours(1));
  bring_files_back(tree);
  EXPECT_EQ(files(), all);
}

// What lies in a repository that was unpacked, or came with an earlier version of ours.
TEST_F(FilesAway, ComeBackOnlyWhereWeHavePutThemAway) {
  const auto all = files();
  ASSERT_TRUE(put_files_away(tree));
  // Without this mark the tree no longer counts as ours, though its sparse checkout still looks
  // just like one that we have made.
  fs::remove(project / ".git/worktrees/one/brask-tree");
  const auto away = files();
  bring_files_back(tree);
  look_after_apart_tree(tree);
  EXPECT_FALSE(are_files_away(tree));
  EXPECT_EQ(files(), away);

  const TemporaryDirectory notes;
  keep_own_trees(notes.path());
  adopt_own_tree(tree);
  bring_files_back(tree);
  EXPECT_EQ(files(), all);
}

TEST_F(FilesAway, NeverLeaveATreeThatIsSomebodysOwn) {
  EXPECT_FALSE(put_files_away(project.path()));
  // Sparse checkout is on here, but with another pattern than ours, so put_files_away returns
  // false before it touches anything.
  in_tree({"sparse-checkout", "set", "src"});
  const auto some = files();
  EXPECT_FALSE(put_files_away(tree));
  EXPECT_EQ(files(), some);
}

}  // namespace
}  // namespace brask
