/*
 * Judges command lines against a real repository and compares the whole sentences. The lines
 * themselves are never run; only the calls of `project.git` and the changes to files move the
 * repository on. Each block relies on the state that those before it left, from untracked files by
 * way of staged, committed and published ones to no repository at all, so the order matters.
 */
#include "agent/permission/published_secrets.h"

#include <gtest/gtest.h>

#include <utility>
#include <vector>

#include "agent/workspace/local_workspace.h"
#include "base/git/test_repository.h"

namespace brask {
namespace {

using Cases = std::vector<std::pair<std::string, std::string>>;

TEST(PublishedSecrets, AreToldBeforeTheyArePublished) {
  const TestRepository project;
  const auto workspace = std::make_shared<LocalWorkspacePort>(project.path());
  RealPaths paths(workspace);
  const auto said = [&](const std::string& line) {
    return said_of_published_secrets({line, ""}, paths);
  };
  project.write(".gitignore", ".env\n");
  project.git({"add", "."});
  project.git({"commit", "-qm", "One"});
  // Setting the remote-tracking branch by hand makes the first commit count as published, without
  // any remote.
  project.git({"update-ref", "refs/remotes/origin/main", "HEAD"});
  for (const char* file : {"passwords.txt", ".env", "page.html"}) project.write(file, "x\n");
  const std::string one = "it publishes passwords.txt, which may hold keys or passwords";
  // .env is never told, since "git add" passes over ignored files. "git commit -am x" takes only
  // files that git tracks already, and the branch "new" stands for the last commit, which the
  // remote has.
  for (const auto& [line, expected] : Cases{{"git push", ""},
                                            {"git add -A && git commit -m x", ""},
                                            {"git add -A && git commit -m x && git push", one},
                                            {"git add . ; git commit -m x; git push -u o x", one},
                                            {"git add page.html; git commit -m x; git push", ""},
                                            {"git commit -am x && git push", ""},
                                            {"git add -A; git stash push", ""},
                                            {"git checkout -b new; git push -u o new", ""}}) {
    EXPECT_EQ(said(line), expected) << line;
  }
  const auto committed = [&](const std::string& line) {
    return said_of_committed_secrets({line, ""}, paths);
  };
  const std::string commits = "commits passwords.txt, which may hold keys or passwords";
  for (const auto& [line, expected] : Cases{{"git add -A && git commit -m x", commits},
                                            {"git add page.html && git commit -m x", ""},
                                            {"git add -A && git commit -m x && git push", ""},
                                            {"git add -A", ""}}) {
    EXPECT_EQ(committed(line), expected) << line;
  }
  // Now the file is staged before the line begins, so no "git add" in it tells of the file.
  project.git({"add", "passwords.txt"});
  EXPECT_EQ(said("git commit -m x && git push"), one);
  EXPECT_EQ(committed("git commit -m x"), commits);
  project.git({"commit", "-qm", "Two"});
  project.git({"tag", "v1"});
  // The tag v1 is on the second commit, which brings the passwords, and v1~1 is the first one,
  // which the remote has.
  for (const auto& [line, expected] : Cases{{"git push", one},
                                            {"git push origin HEAD:main", one},
                                            {"git push --force origin v1", one},
                                            {"git push origin v1~1:main", ""},
                                            {"git tag v2 && git push origin v2", one},
                                            {"git push o $(git branch --show-current)", one},
                                            {"git push --dry-run", ""},
                                            {"git push origin +--output=new", ""},
                                            {"git push origin :old", ""}}) {
    EXPECT_EQ(said(line), expected) << line;
  }
  // Passed on to "git log", "--output=new" would have written this file.
  EXPECT_FALSE(std::filesystem::exists(project / "new"));
  // With the remote at the last commit, nothing is left to publish.
  project.git({"update-ref", "refs/remotes/origin/main", "HEAD"});
  EXPECT_EQ(said("git push"), "");

  // The first push of all comes from nothing.
  std::filesystem::remove_all(project / ".git");
  project.git({"init", "-q"});
  EXPECT_EQ(said("git push"), "");
  EXPECT_EQ(said("git add . && git commit -m x && git push -u origin main"), one);
  // The directory .git is still there, but git can't read it as a repository, so the answer is
  // unknown rather than empty.
  project.write(".git/HEAD", "");
  const std::string unknown =
      "it publishes files, and nobody could look whether secrets are among them";
  EXPECT_EQ(said("git push"), unknown);
  std::filesystem::remove_all(project / ".git");
  // Without a repository git fails as well, but then the line can't publish anything. With "git
  // init" in the line it can.
  EXPECT_EQ(said("(cd there && git add . && git commit -m x && git push)"), "");
  EXPECT_EQ(said("git init && git add . && git commit -m x && git push o main"), one);
  EXPECT_EQ(committed("git init && git add . && git commit -m x"), commits);
  EXPECT_EQ(committed("git init && git add page.html && git commit -m x"), "");
}

}  // namespace
}  // namespace brask
