/*
 * Runs WatchFiles over real repositories in temporary folders and checks what one take() tells
 * after each change, made by git or by a plain write. Each test first lets settle() use up what is
 * told at the start, then gives expect() a table of steps. The steps build on each other: a step
 * works on the tree, the index and the rules that the ones before it left, so moving one may
 * change what later ones mean.
 */
#include "search/workspace/watch_files.h"

#include <gtest/gtest.h>

#include <functional>

#include "base/git/test_repository.h"

namespace brask::search {
namespace {

namespace fs = std::filesystem;

// A fresh WatchFiles first tells `all`, so this takes at least twice there. It ends only when a
// take() has nothing, so it can't be used where something can't be watched, as that is told every
// time.
void settle(WatchFiles& files) {
  while (!files.take().empty()) sleep_for(std::chrono::milliseconds(1));
}

// One step of a table. `paths` are relative to the root that expect() gets, and their order
// counts. Where `all` is expected, `paths` stays empty.
struct Case {
  const char* what;
  std::function<void()> action;
  bool all;
  std::vector<const char*> paths;
};

void expect(WatchFiles& files, const fs::path& root, const std::vector<Case>& cases) {
  for (const Case& it : cases) {
    it.action();
    std::vector<std::string> paths;
    for (const char* path : it.paths) paths.push_back(root / path);
    // Called once and with no wait: take() promises everything that was written before it, and a
    // loop here would hide it if that came late.
    const FileChanges changes = files.take();
    EXPECT_EQ(changes.all, it.all) << it.what;
    EXPECT_EQ(changes.paths, paths) << it.what;
    // One action may be heard of several times. What is left of it must not be taken for the next
    // step's.
    settle(files);
  }
}

TEST(WatchFiles, TellsWhatMattersToAnIndex) {
  const TestRepository repository;
  repository.write("d/file", "1");
  // Kept for the step "a branch", which sends main back to this commit.
  const std::string first = repository.commit();
  repository.write("own/storage/index", "1");
  WatchFiles files(GitWorkspace::discover(repository.path()), repository / "own/storage");
  EXPECT_TRUE(files.take().all);
  settle(files);
  EXPECT_TRUE(files.is_complete());

  // The inner function copies the arguments, as it runs in expect(), long after this call has
  // returned.
  const auto git = [&](std::vector<std::string> arguments) {
    return [&repository, arguments] { repository.git(arguments); };
  };
  const auto write = [&](const char* path) {
    return [&repository, path] { repository.write(path, "2"); };
  };
  // Order matters here. The status must not write the index, hence --no-optional-locks, or it
  // would be `all`. The branch is moved while HEAD still names it; after "another HEAD" main is no
  // longer this tree's branch. From "a repository inside" on, d has an index of its own, which
  // says nothing about the outer tree, while d/file is still told.
  expect(files, repository.path(),
         {{"a file", write("d/file"), false, {"d/file"}},
          {"the index that it is for", write("own/storage/index"), false, {}},
          {"beside it", write("own/file"), false, {"own/file"}},
          {"another index", write(".quarrix-index/manifest"), false, {}},
          {"a look", git({"--no-optional-locks", "status"}), false, {}},
          {"an object", git({"hash-object", "-w", "d/file"}), false, {}},
          {"a tag", git({"tag", "one"}), false, {}},
          {"a lock", write(".git/index.lock"), false, {}},
          {"its end", [&] { fs::remove(repository / ".git/index.lock"); }, false, {}},
          {"a staged file", git({"add", "d/file"}), true, {}},
          {"a commit", git({"commit", "-m", "Second"}), true, {}},
          {"a branch", git({"update-ref", "refs/heads/main", first}), true, {}},
          {"another HEAD", git({"symbolic-ref", "HEAD", "refs/heads/other"}), true, {}},
          {"a setting", git({"config", "core.ignorecase", "true"}), true, {}},
          {"the user's own rules", write(".git/info/exclude"), true, {}},
          {"rules", write("d/.gitignore"), true, {}},
          {"a repository inside", git({"init", "-q", "d"}), true, {}},
          {"what it has staged", write("d/.git/index"), false, {}},
          {"a file there", write("d/file"), false, {"d/file"}}});
}

TEST(WatchFiles, LeavesOutFoldersThatGitIgnores) {
  const TestRepository repository;
  repository.write(".gitignore", "out/\nkept/*\n!kept/mine\n");
  for (const char* path :
       {"out/x/file", "tracked/out/file", "kept/mine/file", "kept/others/file"}) {
    repository.write(path, "1");
  }
  // Needs -f because "out/" matches tracked/out. Once something in it is tracked, the folder has
  // to be heard of in spite of the rule.
  repository.git({"add", "-f", "tracked"});
  repository.commit();
  WatchFiles files(GitWorkspace::discover(repository.path()), repository / "own/storage");
  settle(files);
  EXPECT_FALSE(files.hears_of(repository / "out/x"));
  EXPECT_TRUE(files.hears_of(repository / "tracked/out"));

  const auto write = [&](const char* path, const char* text = "2") {
    return [&repository, path, text] { repository.write(path, text); };
  };
  // The new folder d is told as a whole, though all that is in it is ignored; the next write to
  // the same file is then silent. After "new/" has replaced the rules, out/x is heard and d/new is
  // not.
  expect(files, repository.path(),
         {{"ignored", write("out/x/file"), false, {}},
          {"a new one", write("d/out/x/file"), false, {"d"}},
          {"what is in it", write("d/out/x/file", "3"), false, {}},
          {"tracked all the same", write("tracked/out/file"), false, {"tracked/out/file"}},
          {"brought back", write("kept/mine/file"), false, {"kept/mine/file"}},
          {"beside it", write("kept/others/file"), false, {}},
          {"other rules", write(".gitignore", "new/\n"), true, {}},
          {"no more ignored", write("out/x/file", "3"), false, {"out/x/file"}},
          {"ignored by now", write("d/new/file"), false, {}}});
}

// A rule may name git's own folders, but it says nothing about them.
TEST(WatchFiles, HearsWhenEverythingWasIgnored) {
  const TestRepository repository;
  repository.commit();
  // Matches every name, .git and info included. Were they left out for it, the step "other rules"
  // would go unheard and d would stay ignored for good.
  repository.write(".git/info/exclude", "*\n");
  repository.write("d/file", "1");
  WatchFiles files(GitWorkspace::discover(repository.path()), repository / "own/storage");
  settle(files);
  expect(files, repository.path(),
         {{"ignored", [&] { repository.write("d/file", "2"); }, false, {}},
          {"other rules", [&] { repository.write(".git/info/exclude", ""); }, true, {}},
          {"no more ignored", [&] { repository.write("d/file", "3"); }, false, {"d/file"}}});
}

TEST(WatchFiles, KnowsLinkedTreesApart) {
  const TestRepository repository;
  repository.write("file", "1");
  repository.commit();
  const TemporaryDirectory elsewhere;
  // Paths are compared as text, and a temporary folder may lie behind a symbolic link.
  const fs::path linked = fs::canonical(elsewhere.path()) / "linked";
  repository.git({"worktree", "add", "-q", "-b", "topic", linked});
  fs::create_directory(linked / "out");
  WatchFiles files(GitWorkspace::discover(linked), elsewhere / "storage");
  settle(files);

  // Both trees share info/exclude, so a write in the first one is `all` here. Index and HEAD
  // belong to one tree each, so staging or detaching there is silent. "A commit here" needs what
  // "staged here" has added.
  expect(files, linked,
         {{"rules of all trees", [&] { repository.write(".git/info/exclude", "out/"); }, true, {}},
          {"ignored by now", [&] { std::ofstream(linked / "out/file") << "2"; }, false, {}},
          {"a file", [&] { std::ofstream(linked / "file") << "2"; }, false, {"file"}},
          {"a file of the other tree", [&] { repository.write("file", "2"); }, false, {}},
          {"staged there",
           [&] {
             repository.git({"add", "file"});
           },
           false,
           {}},
          {"staged here",
           [&] {
             repository.git({"-C", linked, "add", "file"});
           },
           true,
           {}},
          {"a commit here",
           [&] {
             repository.git({"-C", linked, "commit", "-m", "2"});
           },
           true,
           {}},
          {"another HEAD there",
           [&] {
             repository.git({"checkout", "-q", "--detach"});
           },
           false,
           {}},
          {"another HEAD here",
           [&] {
             repository.git({"-C", linked, "checkout", "-q", "--detach"});
           },
           true,
           {}}});
}

TEST(WatchFiles, HearsOfATreeInABareRepository) {
  const TestRepository repository;
  repository.write("file", "1");
  repository.commit();
  // The tree lies within the repository's own folder, so objects, refs and storage are its
  // neighbours and can't be told apart by a .git folder around them.
  const fs::path bare = repository / "bare", tree = bare / "tree";
  repository.git({"clone", "-q", "--bare", ".", bare});
  repository.git({"-C", bare, "worktree", "add", "-q", tree});
  WatchFiles files(GitWorkspace::discover(tree), bare / "storage");
  settle(files);

  expect(files, tree,
         {{"a file", [&] { std::ofstream(tree / "file") << "2"; }, false, {"file"}},
          {"an object",
           [&] {
             // The step before wrote a text that the repository doesn't have yet; otherwise git
             // would have no object to write and the silence would prove nothing.
             repository.git({"-C", tree, "hash-object", "-w", "file"});
           },
           false,
           {}},
          {"staged",
           [&] {
             repository.git({"-C", tree, "add", "file"});
           },
           true,
           {}}});
}

}  // namespace
}  // namespace brask::search
