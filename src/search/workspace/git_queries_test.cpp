/*
 * Runs the git queries against real repositories and compares the paths, modes and error texts
 * they give with what was done to the files. FullRepository supplies the difficult cases in one
 * commit: odd names, a submodule and a link. The test of the worktree probe sends one set of
 * changes through the modes status, scoped and legacy and expects the same lists from each. For
 * that the commit is taken before the changes, and HEAD moves on only before the last probe.
 */
#include "search/workspace/git_queries.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/failure_of.h"
#include "base/git/test_repository.h"

namespace brask::search {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

// Names that git would quote, or take for something else.
const std::string kOdd = "-a \"b\"\t\n -> *";
// The byte E9 by itself isn't UTF-8, so this name exists on disk only; the queries report it with
// U+FFFD in that byte's place.
const std::string kLatin = "caf\xE9";
const std::string kLatinAsText = "caf\uFFFD";

// With odd names, a submodule "module" and the symbolic link "link".
struct FullRepository : TestRepository {
  FullRepository() {
    for (const std::string& name : {kOdd, kLatin, std::string("d/kept"), std::string("d/old")}) {
      write(name, "some text of " + name);
    }
    fs::create_symlink("d", *this / "link");
    const TestRepository module;
    module.write("inside", "1");
    module.commit();
    add_submodule(module, "module");
    commit();
  }
};

TEST(GitQueries, ListTheFilesOfACommit) {
  const FullRepository repository;
  const std::string commit = repository.git({"rev-parse", "HEAD"});
  fs::remove(repository / "d/kept");  // the working tree doesn't matter
  std::vector<std::string> found;
  for (const auto& [path, id, mode] : head_tracked_entries(repository.path(), commit)) {
    found.push_back(mode + " " + path);
    if (path == "d/old") EXPECT_EQ(id, repository.git({"rev-parse", "HEAD:d/old"}));
  }
  // The order is that of the bytes: "-" (2D) comes before "." (2E), and both before letters. The
  // submodule, which git lists with mode 160000, is left out, while the link is an entry of its
  // own and isn't followed into d.
  EXPECT_THAT(found, ElementsAre("100644 " + kOdd, "100644 .gitmodules", "100644 " + kLatinAsText,
                                 "100644 d/kept", "100644 d/old", "120000 link"));
  EXPECT_EQ(failure_of([&] { head_tracked_entries(repository.path(), "-d"); }),
            "unsupported index format: failed to enumerate git tree entries for " +
                repository.path().string() + ": fatal: Not a valid object name -d");
}

TEST(GitQueries, FindWhatDiffersFromHead) {
  const FullRepository repository;
  EXPECT_THAT(dirty_tracked_paths(repository.path()), IsEmpty());
  repository.write(kOdd, "2");
  repository.write(kLatin, "2");
  repository.write("module/inside", "2");
  repository.write("untracked", "2");
  // The rename is staged and shows up as both of its paths; the change in the submodule and the
  // untracked file don't show up at all.
  repository.git({"mv", "d/old", "d/new"});
  EXPECT_THAT(dirty_tracked_paths(repository.path()),
              UnorderedElementsAre(kOdd, kLatinAsText, "d/old", "d/new"));
  EXPECT_THAT(
      failure_of([] { dirty_tracked_paths("/no/such/place"); }),
      HasSubstr("failed to inspect tracked git worktree state for /no/such/place: fatal: "));
}

TEST(GitQueries, CompareCommits) {
  const FullRepository repository;
  const std::string before = repository.git({"rev-parse", "HEAD"});
  repository.write(kOdd, "2");
  repository.git({"mv", "d/old", "d/new"});
  // Only the target changes here and the link stays a link, so it is in none of the three lists.
  fs::remove(repository / "link");
  fs::create_symlink("d/new", repository / "link");
  // A file that turns into a link counts as deleted, although git still has an entry at this path.
  fs::remove(repository / "d/kept");
  fs::create_symlink("new", repository / "d/kept");
  // This also takes the section of the module out of .gitmodules, which is therefore modified; the
  // module itself isn't reported as deleted.
  repository.git({"rm", "-qf", "module"});
  const std::string now = repository.commit();

  const auto diff = commit_diff_paths(repository.path(), before, now);
  EXPECT_THAT(diff.added, ElementsAre("d/new"));
  EXPECT_THAT(diff.modified, ElementsAre(kOdd, ".gitmodules"));
  EXPECT_THAT(diff.deleted, ElementsAre("d/kept", "d/old"));
  const auto none = commit_diff_paths(repository.path(), now, now);
  EXPECT_TRUE(none.added.empty() && none.modified.empty() && none.deleted.empty());

  // Taken for an option, this would have git write the diff to that file, so the test also checks
  // that no such file has come.
  const std::string evil = "--output=" + (repository / "written").string();
  EXPECT_THAT(failure_of([&] { commit_diff_paths(repository.path(), evil, now); }),
              HasSubstr("failed to diff git commits " + evil + ".." + now + " for " +
                        repository.path().string() + ": fatal: "));
  EXPECT_FALSE(fs::exists(repository / "written"));
}

// The same changes, whichever way git is asked.
TEST(ProbeWorktree, FindsWhatDiffersFromACommit) {
  const FullRepository repository;
  repository.write(".gitignore", "ignored\n");
  const std::string commit = repository.commit();
  repository.write(kOdd, "2");
  repository.write("a new one", "2");
  repository.write("ignored", "2");
  repository.write("module/inside", "2");
  // In the end this file is neither in the commit nor on disk, only in the index, and so is no
  // change.
  repository.write("staged", "2");
  repository.git({"add", "staged"});
  fs::remove(repository / "staged");
  // Git sees the file as untracked from now on, so it is expected among the added ones although
  // the commit has it.
  repository.git({"rm", "-q", "--cached", kLatin});  // and keep the file
  fs::remove(repository / "d/old");
  // Neither an untracked link nor a file of a nested repository counts as added.
  fs::create_symlink("d/kept", repository / "another link");
  fs::create_directory(repository / "nested");
  repository.git({"init", "-q", "nested"});
  repository.write("nested/file", "2");

  const auto expect_all = [&](const std::string& mode, const WorktreeProbe& probe) {
    EXPECT_EQ(probe.mode, mode);
    EXPECT_THAT(probe.changes.added, UnorderedElementsAre("a new one", kLatinAsText)) << mode;
    EXPECT_THAT(probe.changes.modified, ElementsAre(kOdd)) << mode;
    EXPECT_THAT(probe.changes.deleted, ElementsAre("d/old")) << mode;
  };
  expect_all("status", probe_worktree(repository.path(), commit));
  EXPECT_THAT(probe_worktree(repository.path(), commit, true).changes.added,
              UnorderedElementsAre("a new one", kLatinAsText, "ignored"));

  const auto probe_scope = [&](const std::vector<std::string>& names) {
    std::vector<std::string> scope;
    for (const auto& name : names) scope.push_back((repository / name).string());
    return probe_worktree(repository.path(), commit, false, scope);
  };
  expect_all("scoped",
             probe_scope({kOdd, kLatin, "d", "a new one", "module/inside", "nested/file",
                          "link/old", "another link", "staged", "ignored", "gone", "..", "."}));
  // As a pattern the star would match the changed files too; taken literally it names nothing, and
  // d/kept is unchanged.
  const auto little = probe_scope({"*", "d/kept"}).changes;
  EXPECT_TRUE(little.added.empty() && little.modified.empty() && little.deleted.empty());
  // More than fits into one command line.
  std::vector<std::string> many(30'000, std::string(100, 'x'));
  many.push_back(kOdd);
  EXPECT_THAT(probe_scope(many).changes.modified, ElementsAre(kOdd));

  // HEAD goes on, and the index is still at the old commit.
  repository.git({"commit", "-q", "--allow-empty", "-m", "More"});
  expect_all("legacy", probe_worktree(repository.path(), commit));
}

TEST(ProbeWorktree, SeesFilesInConflict) {
  const TestRepository repository;
  repository.write("both", "1");
  repository.commit();
  repository.git({"checkout", "-qb", "other"});
  repository.write("both", "2");
  repository.commit();
  repository.git({"checkout", "-q", "main"});
  repository.write("both", "3");
  const std::string commit = repository.commit();
  // Both branches changed the same line, so git stops with a conflict and a failing status, and
  // the path stays unmerged in the index.
  EXPECT_THROW(repository.git({"merge", "other"}), std::runtime_error);
  EXPECT_THAT(probe_worktree(repository.path(), commit).changes.modified, ElementsAre("both"));

  EXPECT_THAT(failure_of([&] { probe_worktree(repository.path(), std::string(40, '1')); }),
              HasSubstr("failed to inspect git worktree state for " + repository.path().string() +
                        ": fatal: bad object"));
}

}  // namespace
}  // namespace brask::search
