/*
 * Runs `Workers` on real stores in a temporary directory, with scripted conversations and real git
 * repositories. Where a test needs records of another process or a long history, it writes
 * "workers.json" directly through `SavedDocument` and then looks at the outcome through `Workers`,
 * which has to notice the change by itself. Effects outside that file are checked too: branches
 * and trees in git, links in the item ledger, and the sessions that are reported for deletion.
 */
#include "work/workers/workers.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/files/json_file.h"
#include "base/files/temporary_directory.h"
#include "base/git/test_repository.h"
#include "chat/queues/scripted_conversation.h"
#include "workspaces/catalog/opened_workspaces.h"

namespace brask {
namespace {

// The members are built in the order they are declared, and later ones are given earlier ones:
// `files` has to come first and `workers` last. They go in reverse order, so the directory
// outlives all that writes into it.
struct WorkersTest : testing::Test {
  const TemporaryDirectory files;
  const EventBus events{32};
  WorkspaceStore workspaces{StorageRoots::from_user_root(files / "user")};
  const WorkspaceExtState elsewhere{workspace_ext_state_path(workspaces.roots())};
  const FileRouting places{workspaces, elsewhere};
  const FindConversation find{
      [](auto&, auto&) { return std::make_shared<ScriptedConversation>(); }};
  TurnQueue queue{files / "queue.json", find, events};
  Errands errands{find, queue};
  WorkerWorktrees worktrees;
  const ItemLedger items{files / "items.db"};
  Workers workers{
      files / "workers.json", find, errands, workspaces, places, worktrees, items, events};
};

TEST_F(WorkersTest, GetNoTreeHereOfAProjectOnAnotherMachine) {
  const TestRepository project;  // has the same path as the one there
  project.commit();
  const std::string path = project.path();
  // The workspace "there" gets the same root path as the local repository, so the path alone can't
  // tell the two apart.
  write_json_file(
      elsewhere.path(),
      Json{{"remoteWorkspaces", {{"there", {{"rootPath", path}, {"connectionId", "c1"}}}}}});
  const auto start = [&](std::optional<std::string> workspace) {
    workers.start(
        {.title = "Patch", .workspace_id = workspace, .workspace_root = path, .isolate = true},
        false);
  };
  // Neither the remote id nor the bare path may lead to a tree here. The empty branch list below
  // shows that the refusal comes before git is touched.
  EXPECT_THROW(start("there"), Failure);
  EXPECT_THROW(start(std::nullopt), Failure);
  EXPECT_EQ(project.git({"branch", "--list", "brask/*"}), "");
  // Once the path is opened as a local workspace, its id settles which one is meant, and the same
  // start makes a branch.
  start(open_workspace_path(workspaces, path).id);
  EXPECT_NE(project.git({"branch", "--list", "brask/*"}), "");
}

// Another window may stay open for days.
TEST_F(WorkersTest, AreInterruptedAsSoonAsTheirProcessIsGone) {
  // The list is still empty here, so the records written below can only be settled by the later
  // reads.
  workers.settle_left();

  const std::string item = items.create({.title = "Paint"}, "owner").item.id;
  SavedDocument<BraskWorkersFile>(files / "workers.json").change([&](BraskWorkersFile& file) {
    // "busy" carries the keeper of this very queue and counts as running, while "gone" is the
    // keeper of nothing that runs.
    for (const auto& [id, keeper] : {std::pair("left", "gone"), {"busy", queue.keeper().c_str()}}) {
      StoredWorker worker;
      worker.view.id = id;
      worker.view.item_id = item;
      worker.view.status = "working";
      worker.view.last_report = "Paint it green";
      worker.kept_by = keeper;
      file.put(worker);
    }
    StoredWorker boss, helper;
    boss.view.id = "boss";
    boss.view.status = "stopped";
    helper.view.id = "helper";
    helper.view.status = "interrupted";
    // As a part of "boss", which is stopped, the interrupted helper is expected to read as stopped
    // too.
    helper.part_of = {"boss"};
    file.put(boss);
    file.put(helper);
  });
  const WorkerSummaryView left = workers.read("left", {}).worker;
  EXPECT_EQ(left.status, "interrupted");
  EXPECT_EQ(left.last_report, "Paint it green");
  EXPECT_EQ(workers.read("busy", {}).worker.status, "working");
  EXPECT_EQ(workers.read("helper", {}).worker.status, "stopped");
  // The link in the ledger has to follow the worker's status, or the item would show work that
  // nobody does.
  EXPECT_EQ(items.find(ItemKey(item))->links.at(0).status, "interrupted");
}

TEST_F(WorkersTest, TakeTheirConversationsAndTreesAlongWhenTheyLeaveTheList) {
  const TestRepository project;
  project.commit();
  const auto tree = worktrees.create({.place = project.path(), .worker_id = "2", .branch = "two"});
  std::ofstream(tree.path + "/work") << "done";
  std::vector<std::string> deleted;
  workers.connect_sessions([&](const std::string& session) { deleted.push_back(session); });
  SavedDocument<BraskWorkersFile>(files / "workers.json").change([&](BraskWorkersFile& file) {
    // Ids run from 0 to 201, which makes 202 records with the same time. Only 0 isn't completed
    // yet, so stopping it is what adds the last finished one.
    for (int each = 0; each <= 201; ++each) {
      StoredWorker worker;
      worker.view.id = std::to_string(each);
      worker.session_id = "brask-bg-worker-" + worker.view.id;
      worker.view.status = each == 0 ? "interrupted" : "completed";
      worker.view.updated_at = "2026-01-01T00:00:00Z";
      if (each == 1) worker.session_id = "chat";  // of the user's
      if (each == 2) worker.set_worktree(tree);
      file.workers.push_back(worker);
    }
  });
  EXPECT_TRUE(workers.stop("0", "Enough"));
  EXPECT_EQ(deleted, std::vector<std::string>{"brask-bg-worker-2"});
  EXPECT_FALSE(std::filesystem::exists(tree.path));
  // The test never commits "work" itself. Its content has to be on the branch before the tree is
  // removed.
  EXPECT_EQ(project.git({"show", "brask/two:work"}), "done");
  EXPECT_EQ(workers.read("0", {}).worker.status, "stopped") << "though it had begun first";

  // Another window deletes them.
  SavedDocument<BraskWorkersFile>(files / "workers.json").change([](BraskWorkersFile& file) {
    file.workers.clear();
  });
  EXPECT_TRUE(workers.list({}).empty());
  EXPECT_THROW(workers.read("0", {}), Failure);
}

}  // namespace
}  // namespace brask
