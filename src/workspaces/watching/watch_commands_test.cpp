/*
 * Drives the watch commands through a router against a real repository and checks what comes out
 * on the event bus. The fixture subscribes before anything is watched, and told_until() turns
 * batches into short lines such as "rename c from swp" until an awaited one shows up. Tests
 * therefore make a last change whose line they can wait for.
 */
#include <sys/mount.h>
#include <unistd.h>

#include "base/async/wait.h"
#include "base/files/replace_file.h"
#include "base/git/test_repository.h"
#include "base/rpc/answer_of.h"
#include "workspaces/commands.h"
#include "workspaces/files/file_routing.h"
#include "workspaces/watching/file_watch.h"

namespace brask {
namespace {

using namespace std::chrono_literals;
using testing::Contains;
using testing::ElementsAre;
using testing::Not;

class WatchCommandsTest : public testing::Test {
 protected:
  WatchCommandsTest() { add_watch_commands(router_, watch_, routing_); }

  std::string ask(const std::string& command, const Json& params = JsonObject()) {
    return answer_of(router_, command, write_json(params), events_);
  }
  std::string ask_for(const std::string& command, const std::filesystem::path& path) {
    return ask(command, {{"path", path.string()}});
  }

  // "modify a.txt" for all that is told until `last` comes.
  std::vector<std::string> told_until(const std::string& last) {
    std::vector<std::string> told;
    // Looked at between batches, so what follows `last` in the same batch is returned too.
    while (std::ranges::count(told, last) == 0) {
      const HostEvent event = *std::get<0>(wait_for(heard_));
      if (event.name != "file-system-changed") continue;
      for (const Json& record : *event.payload.array()) {
        const auto name = [&](const char* member) {
          const std::filesystem::path path = *record[member].text();
          return path.lexically_relative(repository_.path()).string();
        };
        told.push_back(std::string(*record["kind"].text()) + " " + name("path"));
        if (record.find("from")) told.back() += " from " + name("from");
      }
    }
    return told;
  }

  const TemporaryDirectory home_;
  const TestRepository repository_;
  const EventBus events_{64};
  EventBus::Receiver heard_ = events_.subscribe();
  const WorkspaceStore workspaces_{StorageRoots::from_user_root(home_.path())};
  const WorkspaceExtState remote_{
      workspace_ext_state_path(StorageRoots::from_user_root(home_.path()))};
  const FileRouting routing_{workspaces_, remote_};
  FileWatch watch_;
  Router router_;
};

TEST_F(WatchCommandsTest, TellWhatACheckoutChanges) {
  // Both branches hold the same text here, so the checkout leaves the file alone, while "changes"
  // goes from 2 back to 1.
  repository_.write("same", "1");
  repository_.write("changes", "1");
  repository_.commit();
  repository_.git({"checkout", "-q", "-b", "other"});
  repository_.write("changes", "2");
  repository_.write("new/file", "2");
  repository_.commit();
  EXPECT_EQ(ask_for("start_file_watch", repository_.path()), "null");

  repository_.git({"checkout", "-q", "main"});
  for (const std::string& change : told_until("modify changes")) {
    EXPECT_THAT(change, Not(testing::HasSubstr(".git"))) << "that is git's own";
    EXPECT_THAT(change, Not(testing::HasSubstr("same")));
  }
}

TEST_F(WatchCommandsTest, LeaveOutWhatToolsDoForThemselves) {
  ask_for("start_file_watch", repository_.path());
  // "swp" lacks the dot of the ending ".swp", so it is told. Its rename below is the change that
  // is waited for.
  for (const char* name : {"node_modules/x", "a.swp", "notes~", ".#lock", "#draft#", "swp"}) {
    repository_.write(name, "");
  }
  // As editors save.
  repository_.write("b.tmp", "new");
  // The old name is one that is_wanted() refuses, so this is told as "create b" and not as a
  // rename.
  std::filesystem::rename(repository_ / "b.tmp", repository_ / "b");
  replace_file(repository_ / "b", "newer");
  std::filesystem::rename(repository_ / "swp", repository_ / "c");
  const auto told = told_until("rename c from swp");
  EXPECT_THAT(told, Contains("create b"));
  for (const std::string& change : told) {
    EXPECT_TRUE(change.ends_with(" swp") || change.ends_with(" b") || change.ends_with("from swp"))
        << change;
  }
}

// Whoever is told of the removal last takes the file for gone.
TEST_F(WatchCommandsTest, TellOfAFileThatWasRemovedAndMadeAgain) {
  ask_for("start_file_watch", repository_.path());
  // All of this may fall in one batch. If each kind were told once there, the list would end with
  // "remove a"; Batch::add() forgets a creation when the file goes, so the last one is told again.
  for (int i = 0; i < 2; ++i) {
    repository_.write("a", "text");
    std::filesystem::remove(repository_ / "a");
  }
  repository_.write("a", "text");
  repository_.write("end", "");
  std::vector<std::string> told = told_until("create end");
  // Writing may also be told as a change after the creation, which says nothing about whether the
  // file is there.
  std::erase_if(told,
                [](const std::string& it) { return it.ends_with("end") || it == "modify a"; });
  EXPECT_EQ(told.back(), "create a");
}

TEST_F(WatchCommandsTest, HearAgainOfADiskThatIsBack) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can take disks away";
  const std::string disk = repository_ / "disk";
  const auto plug_in = [&] { ASSERT_EQ(::mount("none", disk.c_str(), "tmpfs", 0, "size=1m"), 0); };
  // A shared_ptr calls its deleter for a null pointer too, so the disk is taken out even when an
  // assertion ends the test early, and before the repository's directory is removed.
  const std::shared_ptr<void> out(nullptr, [&](void*) { ::umount2(disk.c_str(), MNT_DETACH); });
  std::filesystem::create_directory(disk);
  plug_in();
  ask_for("start_file_watch", disk);
  // Without MNT_DETACH this fails on a busy file system, so it also shows that the watch doesn't
  // hold the disk.
  ASSERT_EQ(::umount2(disk.c_str(), 0), 0);
  told_until("other disk");
  EXPECT_THAT(ask("get_file_watch_status"), testing::HasSubstr(R"("healthy":false)"));
  plug_in();
  // This time it comes from keep_telling(), which looks every two seconds and clears the failure
  // before the batch goes out.
  told_until("other disk");
  EXPECT_THAT(ask("get_file_watch_status"), testing::HasSubstr(R"("healthy":true)"));
  repository_.write("disk/a", "");
  told_until("create disk/a");
}

TEST_F(WatchCommandsTest, SayWhatIsWatched) {
  const std::string root = repository_.path();
  const auto status = [&](const std::string& paths) {
    return R"({"failure":null,"healthy":true,"watchedPaths":[)" + paths + "]}";
  };
  EXPECT_EQ(ask("get_file_watch_status"), status(""));
  EXPECT_EQ(ask_for("start_file_watch", root + "/no"),
            "Cannot watch non-existent path: '" + root + "/no'");
  ask_for("start_file_watch", root);
  // Another spelling of the same key: one entry stays, shown as it was given last, and the stop
  // below finds it without the slash.
  ask_for("start_file_watch", root + "/");
  EXPECT_EQ(ask("get_file_watch_status"), status("\"" + root + "/\""));
  EXPECT_EQ(ask("retry_file_watch"), "null");
  EXPECT_EQ(ask("get_watched_paths"), "[\"" + root + "/\"]");
  EXPECT_EQ(ask_for("stop_file_watch", root), "null");
  EXPECT_EQ(ask("get_file_watch_status"), status(""));
  EXPECT_EQ(ask("stop_file_watch"), "Missing 'path' parameter");
}

}  // namespace
}  // namespace brask
