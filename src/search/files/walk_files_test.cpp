/*
 * Compares walks with what ripgrep lists in random trees, and checks by hand-made trees what those
 * don't cover: ignore files kept elsewhere, huge ones, the order of files, and several visitors at
 * once. Most tests go through walked, whose single visitor makes the order predictable. The
 * fixture gives each test a home directory of its own.
 */
#include "search/files/walk_files.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <stdlib.h>

#include "base/async/task.h"
#include "base/files/temporary_directory.h"
#include "search/files/random_tree.h"

namespace brask::search {
namespace {

using std::filesystem::path;
using testing::ElementsAre;

// In the order found, with the path from `start`.
Names walked(const path& start, const WalkOptions& options = {}) {
  Names names;
  const FileVisitor visitor = [&](const WalkedFile& file) {
    EXPECT_TRUE(exists(path(file.path)));
    names.emplace_back(file.below);
    return true;
  };
  walk_files(start, {&visitor, 1}, options);
  return names;
}

Names sorted(Names names) {
  std::ranges::sort(names);
  return names;
}

// Both the walk and the rg process find their global git settings through these variables. With
// HOME in the temporary directory, the settings of whoever runs the tests can't change a result.
class WalkFiles : public testing::Test {
 protected:
  WalkFiles() {
    ::setenv("HOME", place_.path().c_str(), true);
    ::unsetenv("XDG_CONFIG_HOME");
  }
  const TemporaryDirectory place_;
};

TEST_F(WalkFiles, FindsWhatRipgrepFinds) {
  for (int number = 0; number < 100; ++number) {
    RandomTree tree(number);
    const path top = place_ / std::to_string(number);
    tree.make(top);
    // Written anew for each tree, as the user's global ignore file for both sides.
    write(place_ / ".config/git/ignore", tree.one_of({"ab\n", "*b*\n!ab\n", "a b/\n"}));

    // May lie below the top, so that ignore files above the start matter too.
    const path start = tree.some_directory(top);
    WalkOptions options{.respect_ignore = !tree.one_in(8), .hidden = tree.one_in(2)};
    std::string words;
    if (options.hidden) words += " --hidden";
    if (!options.respect_ignore) words += " --no-ignore";
    // Sorted, since only the set of names has to agree. The first tree that differs ends the test,
    // and its number builds it again.
    ASSERT_EQ(sorted(walked(start, options)), listed_by_ripgrep(start, words))
        << "rg --files" << words << " in " << start;
  }
}

// A second working tree, and a file that the user has named.
TEST_F(WalkFiles, FindsIgnoreFilesThatGitKeepsElsewhere) {
  // ".git" of the second tree is a file that leads to "worktrees/second", and "commondir" there
  // leads two levels up to "main/.git", whose exclude file then counts.
  write(place_ / "main/.git/info/exclude", "excluded\n");
  write(place_ / "main/.git/worktrees/second/commondir", "../..\n");
  write(place_ / "second/.git", "gitdir: ../main/.git/worktrees/second\n");
  // The key under "user" mustn't count, and the one under "Core" must, whatever the case of its
  // letters.
  write(place_ / ".gitconfig", "[user]\nexcludesFile = no\n[Core]\n\texcludesfile = \"~/mine\"\n");
  write(place_ / "mine", "unwanted\n");
  for (const char* name : {"excluded", "unwanted", "kept"}) write(place_ / "second" / name);
  EXPECT_THAT(walked(place_ / "second", {.hidden = false}), ElementsAre("kept"));
}

// A project may come from anybody, and one such file mustn't take all memory.
TEST_F(WalkFiles, PassesOverIgnoreFilesOfAnAbsurdSize) {
  // The rule would ignore "kept", so finding that file shows that the whole ignore file was passed
  // over.
  write(place_ / "top/.ignore", "kept\n" + std::string(2 * 1024 * 1024, '\n'));
  write(place_ / "top/kept");
  EXPECT_THAT(walked(place_ / "top", {.hidden = false}), ElementsAre("kept"));
  std::string braces = "kept\n";
  // Only about 510 kB of text, but ten pairs of braces make 1024 alternatives in each line, more
  // than ten million in all.
  for (int i = 0; i < 10'000; ++i) braces += "{a,b}{a,b}{a,b}{a,b}{a,b}{a,b}{a,b}{a,b}{a,b}{a,b}\n";
  write(place_ / "top/.ignore", braces);
  EXPECT_THAT(walked(place_ / "top", {.hidden = false}), ElementsAre("kept"));
}

TEST_F(WalkFiles, GivesFilesByNameBeforeThoseInDirectories) {
  for (const char* name : {"b/2", "b/1", "a/c/3", "z", "a/y", "x"}) write(place_ / "top" / name);
  create_directory_symlink(place_ / "top", place_ / "link");
  // Directories wait in the order found: "a/c" is met while "a" is listed, after "b" was queued,
  // so its file comes last.
  EXPECT_THAT(walked(place_ / "link"), ElementsAre("x", "z", "a/y", "b/1", "b/2", "a/c/3"));
  EXPECT_THAT(walked(place_ / "link/a/y"), ElementsAre("y"));
  EXPECT_THROW(walked(place_ / "nothing"), std::system_error);

  const auto leaves_out = [](const WalkedFile& file, bool is_directory) {
    return file.below == "z" || (is_directory && file.below == "b");
  };
  EXPECT_THAT(walked(place_ / "top", {.leaves_out = leaves_out}), ElementsAre("x", "a/y", "a/c/3"));
}

TEST_F(WalkFiles, SharesFilesAmongVisitors) {
  for (int file = 0; file < 1000; ++file) {
    // Seven directories with 142 or 143 files, enough for each to be split into shares.
    write(place_ / "top" / std::to_string(file % 7) / std::to_string(file));
  }
  std::vector<Names> found(4);
  std::vector<FileVisitor> visitors;
  for (Names& names : found) {
    visitors.push_back([&](const WalkedFile& file) {
      names.emplace_back(file.below);
      return true;
    });
  }
  walk_files(place_ / "top", visitors);
  Names all;
  for (const Names& names : found) all.insert(all.end(), names.begin(), names.end());
  // Which visitor gets a file is open, but together they have to get each one exactly once.
  EXPECT_EQ(sorted(all), sorted(walked(place_ / "top")));

  // Whoever has enough, fails or is cancelled ends it for all.
  std::atomic<int> visited = 0;
  visitors.assign(4, [&](const WalkedFile&) { return ++visited < 10; });
  walk_files(place_ / "top", visitors);
  // The others may be in the middle of a file when the tenth is refused, so the limit is a loose
  // one.
  EXPECT_LT(visited, 20);
  visitors.back() = [](const WalkedFile&) -> bool { throw Failure("full"); };
  visitors.assign(4, visitors.back());
  EXPECT_THROW(walk_files(place_ / "top", visitors), Failure);
  // The visitor itself returns true, so only the cancellation can end this walk.
  visitors.assign(4, [](const WalkedFile&) {
    CancelToken::current().cancel();
    return true;
  });
  EXPECT_THROW(spawn([&] { walk_files(place_ / "top", visitors); }).join(), TaskCancelled);
}

}  // namespace
}  // namespace brask::search
