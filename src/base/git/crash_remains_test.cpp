#include "base/git/crash_remains.h"

#include <gtest/gtest.h>

#include "base/async/task.h"
#include "base/files/read_file.h"
#include "base/git/apart_tree.h"
#include "base/git/test_repository.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

// What git wrote in a repository, and whether it went well.
std::pair<bool, std::string> say(const TestRepository& work, const std::string& line) {
  const Output output =
      run({.program = "sh", .arguments = {"-c", line}, .directory = work.path().native()});
  return {output.status.success(), output.text + output.errors};
}

TEST(CrashRemains, GoAndGitWorksAgain) {
  const TestRepository work;
  const TemporaryDirectory notes;
  TreeInTheMaking::keep_records_in(notes.path());
  work.write("a", "1");
  work.commit();
  const fs::path tree = work.path().parent_path() / "wt-1", other = tree.parent_path() / "wt-2";
  for (const fs::path& it : {tree, other}) {
    work.git({"worktree", "add", "-q", "-b", "brask/" + it.filename().string(), it});
    set_apart(it);
  }
  const std::string zeros(40, '0');
  struct Case {
    std::string left;     // by whoever was stopped
    std::string refused;  // by git until it has gone
  };
  const Case cases[] = {
      {": > .git/refs/brask/checkpoints/a/b", "git fetch -q . main"},
      {": > .git/refs/stash.lock", "echo 2 > a && git stash -q && git stash pop -q"},
      {"echo 2 > a && git stash -q && mv .git/refs/stash .git/refs/stash.lock", "git stash pop -q"},
      {": > .git/packed-refs.lock", "git pack-refs --all"},
      {": > .git/index.lock", "git add a"},
      {"mkdir -p .git/refs/heads/brask && : > .git/refs/heads/brask/wt-1.lock",
       "git -C ../wt-1 -c user.name=A -c user.email=a@b commit -q --allow-empty -m More"},
      {": > .git/worktrees/wt-1/index.lock", "git -C ../wt-1 add a"},
      // A backup without it.
      {"rm -r .git/brask-apart", "git -C ../wt-1 status -s && git -C ../wt-2 status -s"},
      // A power cut, soon after the tree was made.
      {": > .git/worktrees/wt-1/commondir", "git fetch -q . main && git -C ../wt-1 status -s"},
      // Git was killed while it made one.
      {"mkdir .git/worktrees/wt-3 ../wt-3 && cd .git/worktrees/wt-3 && : > commondir && echo " +
           zeros + " > HEAD && echo $PWD/../../../../wt-3/.git > gitdir",
       "git fetch -q . main && git worktree add -q ../wt-3"},
      // The same while it wrote the files for us, and right after that.
      {"printf %s $(realpath ..)/wt-4 > " + (notes / "record").native() +
           " && git worktree add -q --detach ../wt-4 && cd .git/worktrees/wt-4 && mv index "
           "index.lock && "
           "echo initializing > locked",
       "git worktree add -q ../wt-4"},
      {"git worktree add -q --detach ../wt-5 && echo initializing > .git/worktrees/wt-5/locked",
       "git worktree remove ../wt-5"},
  };
  fs::create_directories(work / ".git/refs/brask/checkpoints/a");
  for (const auto& [left, refused] : cases) {
    SCOPED_TRACE(left);
    ASSERT_TRUE(say(work, left).first);
    EXPECT_FALSE(say(work, refused).first);
    remove_crash_remains(work.path(), {});
    EXPECT_EQ(say(work, refused), std::pair(true, std::string()));
  }
  // Each is still set apart, with what it had.
  EXPECT_EQ(say(work, "git -C ../wt-2 status -s; git -C ../wt-1 rev-parse --git-common-dir").second,
            (work / ".git/brask-apart/wt-1").native() + "\n");
}

// The first when git had ended, the second while it wrote the files. The others are as somebody
// wants them.
TEST(CrashRemains, AreNoFilesThatAPowerCutHasEmptied) {
  const TestRepository work;
  for (const char* name : {"done", "half", "mine", "later"}) work.write(name, "text\n");
  work.commit();
  const auto staged = [&] {
    const std::string id = work.git({"rev-parse", ":done"});
    std::string bytes;
    for (std::size_t at = 0; at < id.size(); at += 2) {
      bytes += static_cast<char>(std::stoi(id.substr(at, 2), nullptr, 16));
    }
    return bytes;
  };
  const std::string text = staged();
  for (const char* name : {"done", "mine"}) work.write(name, "");
  work.git({"add", "done"});
  // The index has the times of the empty file now, and gets the size and the id of the text.
  std::string index = read_file(work / ".git/index").value();
  const std::size_t at = index.find(staged());
  ASSERT_NE(at, index.npos);
  work.write(".git/index", index.replace(at - 1, 1 + text.size(), "\5" + text));
  // Nobody has asked for the programs that the repository names.
  work.write(".git/info/attributes", "* filter=x\n");
  work.git({"config", "filter.x.smudge", "touch .git/ran; cat"});
  bring_back_texts(work.path());
  EXPECT_EQ(work.git({"status", "--porcelain"}), "M mine");
  EXPECT_FALSE(fs::exists(work / ".git/ran"));

  work.write(".git/index.lock", "");
  fs::remove(work / "half");
  for (const char* name : {"half", "later"}) work.write(name, "");
  remove_crash_remains(work.path(), {});
  EXPECT_EQ(work.git({"status", "--porcelain"}), "M later\n M mine");
}

// The power cut has also cut the text of the first file, where git keeps it.
TEST(CrashRemains, AreNoFilesBesideOneWhoseTextIsDamaged) {
  const TestRepository work;
  work.write("a", "lost\n");
  work.write("b", "text\n");
  work.commit();
  const std::string id = work.git({"rev-parse", ":a"});
  const fs::path object = work / ".git/objects" / id.substr(0, 2) / id.substr(2);
  fs::permissions(object, fs::perms::owner_write, fs::perm_options::add);
  fs::resize_file(object, fs::file_size(object) / 2);
  work.write(".git/index.lock", "");
  for (const char* name : {"a", "b"}) {
    fs::remove(work / name);
    work.write(name, "");
  }
  remove_crash_remains(work.path(), {});
  EXPECT_EQ(read_file(work / "a"), "");
  EXPECT_EQ(read_file(work / "b"), "text\n");
  EXPECT_FALSE(fs::exists(work / ".git/index.lock"));
}

// Whoever has packed a ".git" may name any folder of the user's as his repository.
TEST(CrashRemains, LeavesOtherFolders) {
  const TestRepository work;
  work.write("projects/worktrees/thesis/text", "years");
  work.write("unpacked/.git", "gitdir: ../projects\n");
  remove_crash_remains(work / "unpacked", {});
  EXPECT_EQ(read_file(work / "projects/worktrees/thesis/text"), "years");
}

TEST(CrashRemains, LeavesWhatGitIsAtWorkOn) {
  const TestRepository work;
  work.write("a", "1");
  work.commit();
  work.git({"worktree", "add", "-q", "../wt-1"});
  set_apart(work.path().parent_path() / "wt-1");
  const fs::path lock = work / ".git/worktrees/wt-1/index.lock";
  work.write("../go", "");
  // The editor for the message is open as long as that file is there.
  auto committing = spawn([&] {
    return say(work,
               "cd ../wt-1 && echo 2 > a && "
               "GIT_EDITOR='while [ -e ../go ]; do sleep 0.01; done; echo More >' "
               "git -c user.name=A -c user.email=a@b commit -q a");
  });
  while (!fs::exists(lock)) sleep_for(std::chrono::milliseconds(10));
  remove_crash_remains(work.path(), {});
  EXPECT_TRUE(fs::exists(lock));
  fs::remove(work / "../go");
  EXPECT_EQ(committing.join(), std::pair(true, std::string()));
  EXPECT_EQ(work.git({"log", "-1", "--format=%s", "wt-1"}), "More");
}

}  // namespace
}  // namespace brask
