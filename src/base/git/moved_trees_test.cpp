#include "base/git/moved_trees.h"

#include <gtest/gtest.h>

#include "base/git/test_repository.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

TEST(MovedTrees, WorkAgain) {
  const TestRepository part, whole;
  part.write("file", "");
  part.commit();
  const TemporaryDirectory files;
  const fs::path around = fs::canonical(files.path()), before = around / "before",
                 now = around / "now", apart = around / "apart";
  fs::create_directory(before);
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
  mend_moved_trees({{before / "whole", now / "whole"}, {before / "beside", now / "beside"}});
  expect_whole({now / "whole/inside", now / "whole/deep/lib", now / "beside", apart});

  fs::rename(apart, around / "alone");
  mend_moved_trees({{apart, around / "alone"}});
  expect_whole({around / "alone"});
}

}  // namespace
}  // namespace brask
