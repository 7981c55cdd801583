/*
 * Checks with real repositories which tree GitWorkspace finds for a path, which places for an
 * index it refuses and how it fails, and that resolve_git_head gives the commit at HEAD. The tests
 * change a repository step by step, and later expectations rest on the state left by earlier
 * steps, so their order matters: a link is first untracked and then committed, a ref first packed
 * and then outdated, a config spoiled only at the end.
 */
#include "search/workspace/git_workspace.h"

#include <gmock/gmock.h>

#include <fstream>
#include <optional>

#include "base/failure_of.h"
#include "base/git/test_repository.h"
#include "search/workspace/git_head.h"

namespace brask::search {
namespace {

namespace fs = std::filesystem;
using testing::AllOf;
using testing::HasSubstr;
using testing::StartsWith;

TEST(GitWorkspace, IsTheSameByWhateverPath) {
  const TestRepository repository;
  repository.write("d/file", "1");
  const std::string commit = repository.commit();
  const TemporaryDirectory elsewhere;
  fs::create_symlink(repository / "d", elsewhere / "link");
  // repo_root comes out without links, so the expected path must be without them too.
  const fs::path linked = fs::canonical(elsewhere.path()) / "linked ";  // a space at its end
  repository.git({"worktree", "add", "-q", "-b", "topic", linked});

  for (const fs::path& path :
       {repository.path(), repository / "d", fs::relative(repository / "d"), elsewhere / "link"}) {
    const auto found = GitWorkspace::discover(path);
    EXPECT_EQ(found.repo_id(), repository.path().string()) << path;
    EXPECT_EQ(found.head_commit, commit);
    EXPECT_EQ(found.git_dir, repository / ".git");
    EXPECT_EQ(found.git_common_dir, repository / ".git");
  }
  // In a linked tree git's own folder and the shared one differ. Git picks the name of the former,
  // so only its parent is compared.
  const auto found = GitWorkspace::discover(linked / "d");
  EXPECT_EQ(found.repo_root, linked);
  EXPECT_EQ(found.git_dir.parent_path(), repository / ".git/worktrees");
  EXPECT_EQ(found.git_common_dir, repository / ".git");
}

TEST(GitWorkspace, WritesNothingWhereALinkOfTheRepositoryLeads) {
  const TestRepository repository;
  const TemporaryDirectory elsewhere;
  const fs::path link = repository / ".quarrix-index-engine";
  // This commit comes before the link, which is thus untracked at first.
  repository.commit();
  fs::create_directory_symlink(elsewhere.path(), link);
  const auto workspace = GitWorkspace::discover(repository.path());
  EXPECT_EQ(workspace.storage_root({}), fs::canonical(elsewhere.path()));  // the user's own link
  std::ofstream(elsewhere / "thesis.txt") << "mine";
  // The name isn't one that an index uses, so the folder behind the link is taken for somebody
  // else's.
  EXPECT_THAT(failure_of([&] { workspace.storage_root({}); }), HasSubstr("with other files"));
  fs::remove(elsewhere / "thesis.txt");
  repository.commit();
  // Once for the usual place, which is the link itself, and once for a folder behind it.
  for (const std::optional<fs::path>& storage : {std::optional<fs::path>(), {link / "index"}}) {
    EXPECT_THAT(failure_of([&] { workspace.storage_root(storage); }), HasSubstr("tracks the link"));
  }
  EXPECT_EQ(workspace.storage_root(repository / "other"), repository / "other");

  // What old parts of an index were would be removed behind it.
  fs::create_directories(repository / "other/base-snapshot");
  // The link isn't directly in the chosen folder, so the search has to go into base-snapshot to
  // find it.
  fs::create_directory_symlink(elsewhere.path(), repository / "other/base-snapshot/segments");
  EXPECT_THAT(failure_of([&] { workspace.storage_root(repository / "other"); }),
              HasSubstr("would lead to another place"));
  const TestRepository part;
  part.write("file", "");
  part.commit();
  repository.add_submodule(part, "part");
  EXPECT_THAT(failure_of([&] { workspace.storage_root(repository / "part/index"); }),
              HasSubstr("in another repository"));
}

TEST(GitWorkspace, NeedsAWorkingTreeWithACommit) {
  const TestRepository unborn, repository;
  repository.write("file", "");
  repository.commit();
  repository.git({"clone", "-q", "--bare", ".", "bare"});
  trust(repository / "bare");
  const auto expect_refused = [](const fs::path& path, const std::string& reason) {
    EXPECT_THAT(failure_of([&] { GitWorkspace::discover(path); }),
                AllOf(StartsWith("protocol error: indexed daemon workspace requires a Git worktree "
                                 "with a HEAD commit: " +
                                 path.string() + " ("),
                      HasSubstr(reason)));
  };
  expect_refused(unborn.path(), "revision");
  expect_refused(repository / "bare", "work tree");
  expect_refused(repository / ".git", "work tree");
  expect_refused(repository / "missing", "No such file");
  expect_refused("/", "not a git repository");
  // This has to come last, as git can't use the repository any more with such a config.
  std::ofstream(repository / ".git/config") << "[core";
  expect_refused(repository.path(), "bad config line");
}

TEST(GitHead, IsWhatGitSays) {
  const TestRepository repository;
  EXPECT_EQ(resolve_git_head(repository.path()), std::nullopt);
  repository.write("a", "1");
  const std::string first = repository.commit();
  EXPECT_EQ(resolve_git_head(repository.path()), first);

  const TemporaryDirectory elsewhere;
  const fs::path linked = elsewhere / "linked";
  repository.git({"worktree", "add", "-q", "-b", "topic/a", linked});
  repository.git({"tag", "-m", "One", "one"});
  // From here on topic/a is only in packed-refs, where the linked tree must find it; main gets a
  // file of its own again by the next commit, and that has to win over the packed line.
  repository.git({"pack-refs", "--all"});
  const std::string second = repository.commit();  // the packed one is old now
  EXPECT_EQ(resolve_git_head(repository.path()), second);
  EXPECT_EQ(resolve_git_head(linked), first);

  // HEAD holds the id itself now; main stays at the second commit, which the alias leads to below.
  repository.git({"checkout", "-q", "--detach", first});
  EXPECT_EQ(resolve_git_head(repository.path()), first);
  // A branch that stands for another one is only understood by git.
  repository.git({"symbolic-ref", "refs/heads/alias", "refs/heads/main"});
  repository.git({"symbolic-ref", "HEAD", "refs/heads/alias"});
  EXPECT_EQ(resolve_git_head(repository.path()), second);
  EXPECT_EQ(resolve_git_head(repository / "missing"), std::nullopt);
}

}  // namespace
}  // namespace brask::search
