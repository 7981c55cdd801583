/*
 * Moves real repositories and linked trees about with plain renames, calls mend_moved_trees, and
 * asks git whether both sides find each other again. The second test plants false notes in a
 * repository and expects the folders they name to stay untouched.
 */
#include "base/git/moved_trees.h"

#include <gtest/gtest.h>

#include "base/files/read_file.h"
#include "base/git/test_repository.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

TEST(MovedTrees, WorkAgain) {
  const TestRepository part, whole;
  part.write("file", "");
  part.commit();
  const TemporaryDirectory files;
  // Git reports resolved paths, and the test compares with them, so the temporary folder is
  // resolved first.
  const fs::path around = fs::canonical(files.path()), before = around / "before",
                 now = around / "now", apart = around / "apart";
  fs::create_directory(before);
  // Git by default refuses to clone a submodule from a local path. The slash in "deep/lib" puts
  // its repository two folders deep under "modules", which the search has to go through.
  whole.git(
      {"-c", "protocol.file.allow=always", "submodule", "-q", "add", part.path(), "deep/lib"});
  whole.commit();
  fs::rename(whole.path(), before / "whole");
  const auto git = [&](const fs::path& directory, std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), {"-C", directory});
    return part.git(std::move(arguments));
  };
  git(before / "whole", {"worktree", "add", "-q", "--detach", "inside"});
  git(before / "whole", {"worktree", "add", "-q", "--detach", apart});
  git(before / "whole/deep/lib", {"worktree", "add", "-q", "--detach", before / "beside"});
  const auto expect_whole = [&](const std::vector<fs::path>& trees) {
    for (const fs::path& tree : trees) {
      EXPECT_EQ(git(tree, {"rev-parse", "--show-toplevel"}), tree);
      EXPECT_EQ(git(tree, {"worktree", "list", "--porcelain"}).find("prunable"), std::string::npos);
    }
  };

  fs::rename(before, now);
  // `apart` hasn't moved and isn't listed, but its ".git" still names the old place of the
  // repository, so it has to be mended from there.
  mend_moved_trees({{before / "whole", now / "whole"}, {before / "beside", now / "beside"}});
  expect_whole({now / "whole/inside", now / "whole/deep/lib", now / "beside", apart});

  fs::rename(apart, around / "alone");
  // Now only the linked tree has moved: its ".git" is still right, and the note in the repository
  // is what has to change.
  mend_moved_trees({{apart, around / "alone"}});
  expect_whole({around / "alone"});
}

// An archive that is unpacked over a repository can note whatever folder there.
TEST(MovedTrees, LeaveFoldersOfOthersAlone) {
  const TestRepository ours, other;
  const TemporaryDirectory files;
  const fs::path around = fs::canonical(files.path()), documents = around / "documents",
                 tree = around / "tree", project = around / "project", renamed = around / "renamed";
  other.commit();
  other.git({"worktree", "add", "-q", tree});
  const std::string link = read_file(tree / ".git").value();
  fs::create_directory(documents);
  fs::rename(ours.path(), project);
  int count = 0;
  for (const std::string& place :
       {documents.string(), tree.string(), std::string("../documents"), std::string("../tree")}) {
    // Each note gets a folder of its own, "1" to "4": a folder without any ".git", and a tree of
    // another repository, both by absolute and by relative paths.
    const fs::path noted = project / ".git/worktrees" / std::to_string(++count);
    fs::create_directories(noted);
    std::ofstream(noted / "commondir") << "../..\n";
    std::ofstream(noted / "gitdir") << place << "/.git\n";
  }
  fs::rename(project, renamed);
  mend_moved_trees({{project, renamed}});
  // No ".git" may have been written into a folder that had none.
  EXPECT_TRUE(fs::is_empty(documents));
  // The tree names `other`, so its link has to stay the same to the byte.
  EXPECT_EQ(read_file(tree / ".git"), link);
}

}  // namespace
}  // namespace brask
