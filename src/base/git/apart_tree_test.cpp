#include "base/git/apart_tree.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/files/entries_in.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/git/test_repository.h"
#include "base/process/cage.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

// The user has parked something, and agents work in two linked trees.
struct ApartTree : testing::Test {
  const TestRepository project;
  const fs::path tree = project.path().parent_path() / "tree",
                 other = project.path().parent_path() / "other";

  ApartTree() {
    project.write("a", "1\n");
    project.write("b", "1\n");
    project.commit();
    project.write("a", "parked\n");
    project.git({"stash"});
    for (const fs::path& it : {tree, other}) {
      project.git({"worktree", "add", "-q", "-b", it.filename(), it});
      set_apart(it);
    }
  }
  // What lines of a shell there have written, whether or not they went well.
  static std::string in(const fs::path& directory, const std::string& lines) {
    Command command{.program = "sh", .arguments = {"-c", lines + "\ntrue"}};
    command.directory = directory;
    command.environment = {{"GIT_CONFIG_GLOBAL", "/dev/null"}, {"GIT_CONFIG_NOSYSTEM", "1"},
                           {"GIT_AUTHOR_NAME", "A"},           {"GIT_AUTHOR_EMAIL", "a@b"},
                           {"GIT_COMMITTER_NAME", "A"},        {"GIT_COMMITTER_EMAIL", "a@b"}};
    const Output output = run(command);
    return output.text + output.errors;
  }
};

TEST_F(ApartTree, LeavesTheStashAndTheSettingsOfOthersAlone) {
  const std::string settings = project.git({"config", "--local", "--list"});
  const auto commit = project.git({"rev-parse", "stash"});
  // Git reaches a stash in another way when it has packed it.
  for (const char* pack : {"true", "git pack-refs --all"}) {
    for (const char* lines :
         {"git stash; git stash pop", "git stash drop", "git stash clear",
          "echo 2 > b; git stash; git stash pop; git checkout b", "git gc --prune=now",
          "echo 2 > b; git stash; git pack-refs --all; git stash clear", "git prune --expire=now",
          "git config user.name Agent; git config --unset core.bare", "git remote add x /x"}) {
      in(project.path(), pack);
      const std::string told = in(tree, lines);
      look_after_apart_tree(tree);
      EXPECT_EQ(in(project.path(), "git rev-parse stash@{0}; git stash list | wc -l"),
                commit + "\n1\n")
          << pack << ": " << lines << "\n"
          << told;
      EXPECT_THAT(project.git({"stash", "show", "-p"}), HasSubstr("+parked"));
      EXPECT_EQ(in(tree, "git status --short; git stash list"), "") << lines;
    }
  }
  EXPECT_EQ(project.git({"config", "--local", "--list"}), settings);
  // Nobody looks after the tree between these lines and the end of a turn.
  in(tree, "git stash clear; echo 2 > b; git stash");
  look_after_apart_tree(tree);
  in(project.path(), "git pack-refs --all");
  in(tree, "git stash pop; git checkout b");
  EXPECT_EQ(project.git({"rev-parse", "stash"}), commit);
}

TEST_F(ApartTree, KeepsWhatIsParkedThere) {
  for (const fs::path& it : {tree, other}) {
    in(it, "echo " + it.filename().string() + " > b; git stash; echo new > c; git stash -u");
  }
  project.git({"stash", "pop"});
  project.git({"checkout", "a"});
  in(project.path(), "git gc --prune=now");
  for (const fs::path& it : {tree, other}) {
    EXPECT_EQ(count_parked(it), 2u);
    EXPECT_EQ(in(it, "(git stash pop; git stash pop) > /dev/null; git stash list; cat b c"),
              it.filename().string() + "\nnew\n");
    EXPECT_EQ(count_parked(it), 0u);
  }
  // All else is in common, also after that, and trees that were linked from there.
  const fs::path inner = project.path().parent_path() / "inner";
  in(tree, "git worktree add -q ../inner");
  EXPECT_EQ(git_directories(inner)->shared, project / ".git");
  look_after_apart_tree(tree);
  in(tree, "git add -A; git commit -qm More; git tag there");
  EXPECT_EQ(project.git({"rev-parse", "tree"}), project.git({"rev-parse", "there"}));
  project.git({"worktree", "remove", "--force", tree});
  EXPECT_EQ(in(inner, "git branch --show-current"), "inner\n");
  EXPECT_EQ(in(project.path(), "git fsck --no-dangling 2>&1; git show tree:b"), "tree\n");
}

// The user removes the tree in a terminal, where git says nothing of what is parked.
TEST_F(ApartTree, LeavesWhatIsParkedThereToTheProject) {
  in(tree, "sleep 1; echo old > b; git stash; echo new > b; git stash");  // git notes whole seconds
  in(other, "echo unwanted > b; git stash");
  // The log was once where git removes it with the tree.
  in(project / ".git",
     "mkdir -p worktrees/tree/logs/refs/worktree; cd brask-apart/tree/logs; "
     "mv refs/stash ../../../worktrees/tree/logs/refs/worktree; rm refs; "
     "ln -s ../../../worktrees/tree/logs/refs/worktree refs");
  EXPECT_EQ(count_parked(tree), 2u);
  look_after_apart_tree(tree);
  // A backup may leave out what git doesn't know.
  fs::remove_all(project / ".git" / kApart);
  for (const fs::path& it : {tree, other}) look_after_apart_tree(it);
  EXPECT_EQ(in(tree, "git show stash:b; git stash list | wc -l"), "new\n2\n");

  for (const fs::path& it : {tree, other}) project.git({"worktree", "remove", it});
  in(project.path(), "git gc --prune=now");
  forget_apart_trees(project.path(), "other");
  EXPECT_EQ(in(project.path(),
               "for at in 0 1 2 3; do git show stash@{$at}:a stash@{$at}:b 2> /dev/null; done"),
            "1\nnew\n1\nold\nparked\n1\n");
  EXPECT_TRUE(fs::is_empty(project / ".git/logs/refs" / kApart));
}

// As the user's own git, and his other programs, go on with the repository.
TEST_F(ApartTree, IsNoConcernOfTheUsers) {
  // Whoever follows links gets each file once more for each tree, and no more.
  EXPECT_EQ(in(project.path(), "find -L . -name index.lock"), "");

  in(tree, "git branch -m main trunk");
  look_after_apart_tree(tree);
  EXPECT_EQ(in(project.path(), "git branch --show-current; git status --short"), "trunk\n");
  in(other, "git branch -m trunk main");
  look_after_apart_tree(other);
  EXPECT_EQ(in(project.path(), "git branch --show-current; git status --short"), "main\n");

  // Git forgets what is old, but never what is parked.
  in(tree, "echo old > b; GIT_COMMITTER_DATE='2020-01-01 00:00 +0000' git stash");
  look_after_apart_tree(tree);
  in(project.path(), "git gc --prune=now");
  EXPECT_EQ(in(tree, "git stash pop -q; cat b; git checkout -q b"), "old\n");

  // He restores a backup that has followed the links.
  in(tree, "echo parked > b; git stash");
  in(project.path(),
     "cp -rL .git copy; rm -rf .git; mv copy .git; git branch gone; git branch -d gone");
  trust(project.path());
  // A crash has come while these copies gave way, or those of a backup before.
  in(project / ".git" / kApart, "rm -r tree/HEAD tree/refs; mkdir -p tree.copies/refs");
  for (const fs::path& it : {tree, other}) look_after_apart_tree(it);
  EXPECT_EQ(in(tree, "git stash pop -q; cat b; git commit -qam More"), "parked\n");
  EXPECT_EQ(project.git({"show", "tree:b"}), "parked");
  EXPECT_EQ(project.git({"stash", "list", "--format=%s"}).find("WIP on main"), 0u);

  for (const fs::path& it : {tree, other}) {
    project.git({"worktree", "remove", it});
    forget_apart_trees(project.path());
  }
  EXPECT_TRUE(fs::is_empty(project / ".git" / kApart));
  EXPECT_THAT(project.git({"stash", "show", "-p"}), HasSubstr("+parked"));
}

// Whoever has put it there means other files.
TEST_F(ApartTree, ChangesNothingBehindALink) {
  for (const fs::path place :
       {"brask-apart", "brask-apart/tree", "brask-apart/tree/refs", "logs/refs/brask-apart",
        "logs/refs/brask-apart/tree", "refs/brask", "refs/brask/checkpoints", "logs/refs/brask"}) {
    const TemporaryDirectory elsewhere;
    fs::create_directory(elsewhere.path() / "photos");
    const fs::path link = project / ".git" / place, before = tree.native() + ".before";
    fs::create_directories(link);
    fs::rename(link, before);
    fs::create_directory_symlink(elsewhere.path(), link);
    look_after_apart_tree(tree);
    forget_apart_trees(project.path());
    if (Cage::exists()) {
      run_git(project.path(), {"update-ref", "refs/brask/checkpoints/x", "HEAD"},
              {.changes = true});
    }
    EXPECT_EQ(entries_in(elsewhere.path()), std::vector{elsewhere.path() / "photos"}) << place;
    fs::remove(link);
    fs::rename(before, link);
  }
  // Nor do copies of objects go back there.
  const TemporaryDirectory elsewhere;
  in(project / ".git", "ln -s " + elsewhere.path().native() +
                           " objects/x; cd brask-apart/tree; rm objects; mkdir -p objects/x; "
                           "touch objects/x/key");
  look_after_apart_tree(tree);
  EXPECT_TRUE(fs::is_empty(elsewhere.path()));
}

TEST_F(ApartTree, FollowsTheSettingsOfTheRepository) {
  project.write("more", "[alias]\n\tthere = rev-parse --is-inside-work-tree\n");
  in(tree, "git config user.name Agent");
  for (const auto& [name, value] :
       {std::pair("include.path", "../more"), std::pair("remote.origin.url", "/x"),
        std::pair("user.email", "jo@example.com")}) {
    project.git({"config", name, value});
  }
  look_after_apart_tree(tree / ".");
  EXPECT_EQ(in(tree, "git there; git remote; git config user.email; git config user.name"),
            "true\norigin\njo@example.com\nAgent\n");
  EXPECT_EQ(git_directories(tree)->shared, project / ".git");
  // A tree of the user's own stays as it is.
  const fs::path own = project.path().parent_path() / "own";
  project.git({"worktree", "add", "-q", own});
  look_after_apart_tree(own);
  EXPECT_THAT(in(own, "git stash list"), HasSubstr("stash@{0}"));
}

// An agent links them to have what is inside, and a rule for a folder doesn't match a link.
TEST_F(ApartTree, CommitsNoLinksToFoldersThatTheProjectIgnores) {
  project.write(".gitignore", "photos/\n\\[x] y/\n");
  project.write("photos/1", "");
  project.write("pages/[x] y/1", "");
  project.write("other/1", "");
  project.write(".git/users", ".idea/\n");
  project.git({"config", "core.excludesFile", project / ".git/users"});
  in(project.path(), "git add .gitignore; git commit -qm Ignore");
  in(tree, "git merge -q main");
  hide_links_to_ignored(tree);
  const std::string link = "ln -s " + project.path().native();
  in(tree, "mkdir pages .idea; touch .idea/1; " + link + "/photos .; " + link +
               "/other .; ln -s /x 'pages/[x] y'; ln -s /x pages/x");
  EXPECT_EQ(in(tree, "git add -A; git diff --cached --name-only"), "other\npages/x\n");
  // Whoever wants such a folder in git after all gets it there.
  EXPECT_EQ(in(tree,
               "git reset -q; rm photos; mkdir photos; touch photos/2; : > .gitignore; "
               "git add -A photos; git diff --cached --name-only"),
            "photos/2\n");
}

}  // namespace
}  // namespace brask
