#include "work/workers/workers.h"

#include <gtest/gtest.h>

#include "base/files/temporary_directory.h"
#include "chat/queues/scripted_conversation.h"

namespace brask {
namespace {

// Another window may stay open for days.
TEST(Workers, AreInterruptedAsSoonAsTheirProcessIsGone) {
  const TemporaryDirectory files;
  const EventBus events(32);
  const WorkspaceStore workspaces(StorageRoots::from_user_root(files / "user"));
  const FindConversation find(
      [](auto&, auto&) { return std::make_shared<ScriptedConversation>(); });
  TurnQueue queue(files / "queue.json", find, events);
  Errands errands(find, queue);
  WorkerWorktrees worktrees;
  const ItemLedger items(files / "items.db");
  Workers workers(files / "workers.json", find, errands, workspaces, worktrees, items, events);
  workers.settle_left();

  const std::string item = items.create({.title = "Paint"}, "owner").item.id;
  SavedDocument<BraskWorkersFile>(files / "workers.json").change([&](BraskWorkersFile& file) {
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
    helper.part_of = {"boss"};
    file.put(boss);
    file.put(helper);
  });
  const WorkerSummaryView left = workers.read("left", {}).worker;
  EXPECT_EQ(left.status, "interrupted");
  EXPECT_EQ(left.last_report, "Paint it green");
  EXPECT_EQ(workers.read("busy", {}).worker.status, "working");
  EXPECT_EQ(workers.read("helper", {}).worker.status, "stopped");
  EXPECT_EQ(items.find(ItemKey(item))->links.at(0).status, "interrupted");
}

}  // namespace
}  // namespace brask
