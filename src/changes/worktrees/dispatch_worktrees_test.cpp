/*
 * Runs DispatchWorktrees against a real git repository in temporary directories and checks the
 * outcome through git, the files on disk and the stored list of working trees. The fixture builds
 * a repository with one commit for each test, and its helper turns a job name into a whole
 * request. Several tests first create a tree, then damage or age its entry in the list by hand, as
 * a crash or the passing of time would, and create once more to see what is repaired, kept or
 * removed.
 */
#include "changes/worktrees/dispatch_worktrees.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/async/parallel.h"
#include "base/failure_of.h"
#include "base/files/json_file.h"
#include "base/files/read_file.h"
#include "base/git/test_repository.h"
#include "settings/earlier_layouts.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

class DispatchWorktreesTest : public testing::Test {
 protected:
  DispatchWorktreesTest() {
    project_.write("kept", "1\n");
    project_.write("changed", "1\n");
    project_.write("both", "1\n");
    project_.write(".gitignore", "*.local\n");
    // This names settings.local but not cache.local, though both are ignored by the line above. So
    // one ignored file is to come along and the other isn't.
    project_.write(".worktreeinclude", "# what the tests need\nsettings.local\n");
    commit_ = project_.commit();
  }

  // Request id, claim and task all follow from the job, so two calls for one job can differ in
  // nothing but the local changes.
  DispatchWorktree create(const std::string& job, bool with_changes = false) {
    return worktrees_.create({.request_id = job,
                              .project = project_.path(),
                              .claim = "dispatch:" + job,
                              .task = "dispatch-" + job,
                              .copy_local_changes = with_changes},
                             EventBus(8));
  }
  fs::path registry() const {
    return settle_project_data(roots_, project_.path()) / "config" / "worktrees.json";
  }

  // The order counts: members are built from top to bottom, and worktrees_ holds references to
  // config_ and sessions_, which therefore have to come before it and go after it.
  const TemporaryDirectory files_;
  const StorageRoots roots_ = StorageRoots::from_user_root(files_ / "user");
  const WorkspaceStore workspaces_{roots_};
  SessionStore sessions_{workspaces_};
  ConfigStore config_{files_ / "app.json"};
  const DispatchWorktrees worktrees_{config_, sessions_};
  const TestRepository project_;
  std::string commit_;
};

TEST_F(DispatchWorktreesTest, HoldWhatTheUserHasAtWork) {
  // How he likes to read differences is of no use to git itself.
  for (const char* taste : {"diff.noprefix=true", "diff.external=false", "diff.context=0",
                            "diff.mnemonicPrefix=true", "color.ui=always"}) {
    const std::string_view text = taste;
    // The first equals sign parts name and value: in "diff.noprefix=true" it is at 13, which
    // leaves "diff.noprefix" and "true".
    const std::size_t end = text.find('=');
    project_.git({"config", std::string(text.substr(0, end)), std::string(text.substr(end + 1))});
  }
  project_.write("changed", "1\n2\n");
  project_.write("both", "staged\n");
  // The length has to be given, since the text starts with a zero byte and would be empty as a C
  // string. Such bytes also need a binary patch.
  project_.write("image", std::string("\0\1\2\xFF", 4));
  project_.git({"add", "both", "image"});
  // This file now differs three ways: "1" in the commit, "staged" in the index and one more line
  // on disk. A copy that made a single patch of it would lose what is staged.
  project_.write("both", "staged\nand more\n");
  project_.write("deep/er/new", "new\n");
  project_.write("settings.local", "secret\n");
  project_.write("cache.local", "heavy\n");
  const std::string before = project_.git({"status", "--porcelain"});

  const DispatchWorktree made = create("j1", true);
  // Equal status means that staged, unstaged and new files are each still what they were. Ignored
  // files don't show up there, so they are checked one by one below.
  EXPECT_EQ(project_.git({"-C", made.path, "status", "--porcelain"}), before);
  EXPECT_EQ(project_.git({"status", "--porcelain"}), before);
  // The colon asks for the version in the index, which mustn't have the line that was added later.
  EXPECT_EQ(project_.git({"-C", made.path, "show", ":both"}), "staged");
  EXPECT_EQ(read_file(made.path + "/both"), "staged\nand more\n");
  EXPECT_EQ(read_file(made.path + "/image"), std::string("\0\1\2\xFF", 4));
  EXPECT_EQ(read_file(made.path + "/deep/er/new"), "new\n");
  EXPECT_EQ(read_file(made.path + "/settings.local"), "secret\n");
  EXPECT_FALSE(fs::exists(made.path + "/cache.local"));
  EXPECT_EQ(made.branch, "brask/dispatch-j1");
  EXPECT_EQ(made.project, project_.path());
  EXPECT_TRUE(made.path.starts_with((roots_.product_home_dir / "worktrees").native()));

  // Without them it shows the commit, also where a branch of that name is in the way.
  project_.git({"branch", "brask/dispatch-j2"});
  const DispatchWorktree clean = create("j2");
  EXPECT_EQ(clean.branch, "brask/dispatch-j2-2");
  EXPECT_EQ(project_.git({"-C", clean.path, "status", "--porcelain"}), "");
}

TEST_F(DispatchWorktreesTest, AreMadeOnceForEachRequest) {
  Guarded<std::set<std::string>> paths;
  in_parallel(6, [&] {
    // The tree is made before the lock is taken; under the lock the six calls would run one after
    // another and prove nothing about simultaneous ones.
    const std::string path = create("j1").path;
    paths.lock()->insert(path);
  });
  ASSERT_EQ(paths.lock()->size(), 1u);
  // The id is that of the first request, but the local changes are now wanted, so it is refused
  // rather than answered with a tree that lacks them.
  EXPECT_EQ(failure_of([&] { create("j1", true); }),
            "The requestId was already used with different worktree creation parameters");

  // One that somebody has removed is made again.
  const std::string path = *paths.lock()->begin();
  // Only the directory goes; the entry in the list and what git has noted about the tree stay
  // behind.
  fs::remove_all(path);
  const std::string half = create("j1").path;
  EXPECT_EQ(read_file(half + "/kept"), "1\n");

  // So is one that wasn't whole when a crash came.
  Json stored = *read_json_file(registry());
  // Without its receipt the entry counts as unfinished, though its directory is there. The file
  // written below marks that directory, to tell whether it is used again.
  stored.object()->erase("receipts");
  write_json_file(registry(), stored);
  std::ofstream(half + "/new") << "half";
  const std::string branches = project_.git({"branch"});
  EXPECT_FALSE(fs::exists(create("j1").path + "/new"));
  EXPECT_FALSE(fs::exists(half));
  // The same list of branches shows that the half-made tree's branch went with it and its name was
  // free again, with no "-2" at the end.
  EXPECT_EQ(project_.git({"branch"}), branches);

  // And one that git hadn't begun, where the user's home is a repository, too.
  const std::string early = create("j1").path;
  stored = *read_json_file(registry());
  stored.object()->erase("receipts");
  JsonArray& known = *stored.array("worktrees");
  for (Json& it : known) it.object()->erase("branch");
  write_json_file(registry(), stored);
  // Git forgets the tree but keeps its branch. The empty directory made next is what a crash
  // leaves before git has started.
  project_.git({"worktree", "remove", early});
  fs::create_directory(early);
  project_.git({"branch", "home"});
  // Git looks upwards for a repository, so in the empty directory it would find this one and
  // report its branch, "home". Cleaning up by that answer would delete the project's own branch of
  // that name, which is checked at the end.
  project_.git({"init", "--quiet", "--initial-branch=home", files_.path()});
  create("j1");
  EXPECT_FALSE(fs::exists(early));
  EXPECT_NE(project_.git({"branch", "--list", "home"}), "");
}

TEST_F(DispatchWorktreesTest, LeaveNothingBehindWhenTheyFail) {
  fs::create_symlink("/etc/passwd", project_ / "link");
  // The link is neither tracked nor ignored, so it is among the new files to copy, and is refused
  // there because it isn't a regular file itself.
  EXPECT_EQ(failure_of([&] { create("j1", true); }),
            "Worktree copy only accepts regular files: link");
  EXPECT_EQ(project_.git({"branch", "--format=%(refname:short)"}), "main");
  // Git prints one line for each working tree, so no line break means that only the main checkout
  // is left.
  EXPECT_THAT(project_.git({"worktree", "list"}), testing::Not(HasSubstr("\n")));
  fs::remove(project_ / "link");
  const std::string whole = create("j1", true).path;
  // Nor do they take along what another request of the same one has got.
  fs::create_symlink("/etc/passwd", project_ / "link");
  // Another request with the claim of the first: cleaning up after its failure by claim alone
  // would take the finished tree along.
  EXPECT_THROW(worktrees_.create({.request_id = "j2",
                                  .project = project_.path(),
                                  .claim = "dispatch:j1",
                                  .task = "again",
                                  .copy_local_changes = true},
                                 EventBus(8)),
               Failure);
  EXPECT_TRUE(fs::exists(whole));
}

TEST_F(DispatchWorktreesTest, SayHowARepositoryOfSomebodyElseIsTrusted) {
  ::setenv("GIT_TEST_ASSUME_DIFFERENT_OWNER", "1", 1);
  // The variable makes git treat the repository as somebody else's. It is set for this one call,
  // as later git commands would be refused as well.
  const std::string refusal = failure_of([&] { create("j1"); });
  ::unsetenv("GIT_TEST_ASSUME_DIFFERENT_OWNER");
  EXPECT_THAT(refusal, HasSubstr("`git config --global --add safe.directory " +
                                 project_.path().string() + "`"));
}

TEST_F(DispatchWorktreesTest, GoWhenTheyAreOldAndNobodyNeedsThem) {
  // With a limit of one, nearly all the trees below are too many, so what stays does so for a
  // reason of its own.
  config_.set("app.worktrees", {{"autoDeleteLimit", 1}}, EventBus(8));
  project_.write("settings.local", "secret\n");
  std::map<std::string, std::string> paths;
  for (const std::string job :
       {"free", "claimed", "changed", "key", "table", "used", "young", "gone"}) {
    const DispatchWorktree made = create(job, true);
    paths[job] = made.path;
    // "claimed" alone keeps its claim. The release after this one names a claim that nobody has,
    // and mustn't free it.
    if (job != "claimed") worktrees_.release(made.project, made.id, "dispatch:" + job);
    worktrees_.release(made.project, made.id, "dispatch:somebody else");
  }
  std::ofstream(paths["changed"] + "/kept") << "2\n";
  // Git ignores these, and nobody else has them.
  std::ofstream(paths["key"] + "/settings.local") << "Secret\n";
  fs::create_directory(paths["table"] + "/out.local");
  std::ofstream(paths["table"] + "/out.local/table") << "1\n";
  sessions_.create_session({.workspace_path = paths["used"]}, {.session_id = "s1"}, EventBus(8));
  fs::remove_all(paths["gone"]);
  Json stored = *read_json_file(registry());
  JsonArray& worktrees = *stored.array("worktrees");
  for (Json& worktree : worktrees) {
    // Close to the beginning of the epoch, hence old. "young" keeps its real time and has to stay
    // although nobody claims it.
    if (worktree["path"] != paths["young"]) worktree.set("createdAtMs", 1);
  }
  // A list may lack what is the same in all of them.
  for (const char* member : {"version", "projectWorkspacePath"}) stored.object()->erase(member);
  write_json_file(registry(), stored);

  // Creating a tree is what sets off the removal of old ones.
  paths["new"] = create("new").path;
  // Of nine trees, "free" and "gone" are to disappear, which leaves seven. Equal sizes together
  // with each path being known mean that the list has just these.
  std::erase_if(paths, [](const auto& job) { return job.first == "free" || job.first == "gone"; });
  std::set<std::string> known;
  stored = *read_json_file(registry());
  for (const Json& worktree : *stored["worktrees"].array()) {
    known.emplace(*worktree["path"].text());
  }
  EXPECT_EQ(known.size(), paths.size());
  for (const auto& [job, path] : paths)
    EXPECT_TRUE(fs::exists(path) && known.contains(path)) << job;
}

}  // namespace
}  // namespace brask
