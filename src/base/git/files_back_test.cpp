/*
 * Takes the files of a linked tree away by hand, with a sparse checkout of nothing, and checks
 * that bring_files_back restores them from HEAD. The fixture records the path and text of what
 * stood there before, for the tests to compare with after one disturbance or another. What
 * somebody has put there since must survive, and a failed call must leave the tree ready for the
 * next one.
 */
#include "base/git/files_back.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <fstream>
#include <functional>
#include <map>

#include "base/files/entries_in.h"
#include "base/files/read_file.h"
#include "base/git/apart_tree.h"
#include "base/git/git_error.h"
#include "base/git/test_repository.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

// A worker has committed something, and left what git ignores. Then his files were taken away.
struct FilesBack : testing::Test {
  const TestRepository project;
  const fs::path tree = project / ".trees/one", index = project / ".git/worktrees/one/index";
  std::map<fs::path, std::string> all;

  FilesBack() {
    project.write("src/a", "1\n");
    project.write("src/deep/b", std::string(9000, 'b'));
    // Git keeps this with a bare line feed, so the carriage return comes back only if the
    // attributes are applied on the way out.
    project.write("c", "1\r\n");
    project.write("nothing", "");
    project.write(".gitattributes", "c text eol=crlf\n");
    project.write(".gitignore", ".env\n.trees\n");
    project.commit();
    project.git({"worktree", "add", "-q", "-b", "one", tree});
    project.write(".trees/one/src/mine", "mine\n");
    fs::create_symlink("src", tree / "link");
    in_tree({"add", "-A"});
    in_tree({"commit", "-q", "-m", "Mine"});
    project.write(".trees/one/.env", "KEY=1\n");
    set_apart(tree);
    all = files();
    fs::copy_file(index, project / "before");
    std::ofstream(index.parent_path() / "info/sparse-checkout") << "!/*\n";
    in_tree({"sparse-checkout", "set", "--no-cone", "!/*"});
    // Git removes the folders that it has emptied. They are made again, as they stay when
    // put_files_away takes files out.
    fs::create_directories(tree / "src/deep");
    EXPECT_EQ(files().size(), 2);
  }
  std::string in_tree(std::vector<std::string> arguments) const {
    arguments.insert(arguments.begin(), {"-C", tree});
    return project.git(std::move(arguments));
  }
  std::map<fs::path, std::string> files() const {
    std::map<fs::path, std::string> found;
    for (const auto& it : fs::recursive_directory_iterator(tree)) {
      if (it.is_directory() && !it.is_symlink()) continue;
      found[it.path().lexically_relative(tree)] =
          it.is_symlink() ? fs::read_symlink(it).native() : read_file(it).value();
    }
    return found;
  }
  std::string status() const { return in_tree({"status", "--porcelain"}); }
  bool has_left_anything() const {
    return std::ranges::any_of(entries_in(index.parent_path()), [](const fs::path& it) {
      return it.filename().native().starts_with("brask-");
    });
  }
};

TEST_F(FilesBack, AreThoseThatWereThereWhateverHasHappenedSince) {
  const std::pair<const char*, std::function<void()>> kBefore[] = {
      {"nothing", [] {}},
      {"git was killed while it took them away",
       [&] { fs::copy_file(project / "before", index, fs::copy_options::overwrite_existing); }},
      {"the disk was full when git brought them back",
       [&] {
         // An empty file counts as one whose text git never wrote, so move_missing replaces it.
         for (const char* name : {"src/a", "src/mine", ".gitattributes"})
           std::ofstream(tree / name);
       }},
      {"the same, and somebody has used git since",
       [&] {
         for (const char* name : {"src/a", "src/mine"}) std::ofstream(tree / name);
         // Git now takes both for emptied by somebody. That doesn't matter, as the files come from
         // HEAD through a scratch index.
         in_tree({"update-index", "--no-skip-worktree", "src/a", "src/mine"});
       }},
      {"we were killed",
       [&] {
         fs::create_directories(tree.native() + ".files/files/src");
         // This lies beside the tree, and nothing is to be read from it. The file src/a already
         // has its text, and one that isn't empty stays.
         std::ofstream(tree.native() + ".files/files/src/a") << "half";
         std::ofstream(tree / "src/a") << "1\n";
       }},
  };
  for (const auto& [what, happens] : kBefore) {
    SCOPED_TRACE(what);
    happens();
    bring_files_back(tree);
    EXPECT_EQ(files(), all);
    // Also for whoever doesn't look into them.
    EXPECT_EQ(in_tree({"diff-files", "--name-only"}), "");
    // Only after diff-files, which goes by the times in the index: status refreshes these itself,
    // and would hide that they were stale.
    EXPECT_EQ(status(), "");
    EXPECT_FALSE(has_left_anything());

    in_tree({"sparse-checkout", "set", "--no-cone", "!/*"});
    fs::create_directories(tree / "src/deep");
    EXPECT_EQ(files().size(), 2);
  }
}

TEST_F(FilesBack, LeaveWhatSomebodyHasPutThere) {
  std::ofstream(tree / "src/a") << "changed\n";
  std::ofstream(tree / "new") << "new\n";
  fs::create_directory_symlink(project / "src", tree / "elsewhere");
  // Works since the folder is empty. The link in its place leads into the project, and following
  // it would write b there.
  fs::remove(tree / "src/deep");
  fs::create_directory_symlink(project / "src", tree / "src/deep");
  bring_files_back(tree);
  EXPECT_EQ(status(), "M src/a\n D src/deep/b\n?? elsewhere\n?? new\n?? src/deep");
  EXPECT_EQ(read_file(tree / "src/a"), "changed\n");
  EXPECT_FALSE(fs::exists(project / "src/b"));
}

TEST_F(FilesBack, StayInGitWhileThereIsNoRoom) {
  rlimit usual;
  ASSERT_EQ(::getrlimit(RLIMIT_FSIZE, &usual), 0);
  const rlimit small{.rlim_cur = 4096, .rlim_max = usual.rlim_max};
  ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &small), 0);
  // Git fails on the 9000 bytes of src/deep/b in the scratch directory, before anything is moved
  // into the tree.
  EXPECT_THROW(bring_files_back(tree), GitError);
  ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &usual), 0);
  EXPECT_EQ(status(), "");
  EXPECT_EQ(files().size(), 2);
  EXPECT_FALSE(has_left_anything());

  bring_files_back(tree);
  EXPECT_EQ(files(), all);
}

TEST_F(FilesBack, ComeOnlyWhereAllAreAway) {
  // This pattern is not the one for nothing, so the call does nothing: .git, .env and c stay the
  // only files.
  in_tree({"sparse-checkout", "set", "--no-cone", "/c"});
  bring_files_back(tree);
  EXPECT_EQ(files().size(), 3);
}

}  // namespace
}  // namespace brask
