// Agents that work in the background.
#include <gmock/gmock.h>

#include "base/async/wait.h"
#include "base/files/read_file.h"
#include "base/git/test_repository.h"
#include "chat_fixture.h"

namespace brask {
namespace {

using testing::HasSubstr;

class WorkersTest : public ChatTest {
 protected:
  // What is told of a worker when it has got that far.
  Json when(std::string_view status) {
    // Updates with another status are dropped, so statuses must be awaited in the order in which
    // they come: one that was passed over can't be waited for afterwards.
    for (;;) {
      const Json worker = daemon->event("brask://worker-updated");
      if (worker["status"].text() == status) return worker;
    }
  }

  const TestRepository project;
};

TEST_F(WorkersTest, WorkBesideTheUser) {
  project.write("notes", "mine");
  project.commit();
  model.reply(tool_calls({{"1", "Write", {{"path", "notes"}, {"content", "theirs"}}}}));
  model.reply(text({"All ", "done"}));
  const Json started =
      daemon->result("brask_worker_start", {{"prompt", "Change the notes\nNow"},
                                            {"workspaceRoot", project.path().string()},
                                            {"isolate", true}});
  // The title is the first line of the prompt, and the branch is made from the title: "Change the
  // notes\nNow" gives "Change the notes" and then "change-the-notes".
  EXPECT_EQ(started["title"], "Change the notes");
  EXPECT_EQ(started["branch"], "brask/change-the-notes");
  const Json done = when("completed");
  EXPECT_EQ(done["lastReport"],
            "All done\n[What was done isn't committed on brask/change-the-notes: it lies in " +
                std::string(*done["worktreePath"].text()) + "]");
  const Json read = daemon->result("brask_worker_read", {{"workerId", done["id"]}});
  // The transcript has the model's words alone; the remark about the uncommitted work belongs to
  // the report.
  EXPECT_EQ(read["transcript"], "All done");
  EXPECT_EQ(read["filesChanged"], JsonArray{"notes"});
  EXPECT_EQ(read_file(std::string(*done["worktreePath"].text()) + "/notes"), "theirs");
  EXPECT_EQ(read_file(project / "notes"), "mine");
  // A worker that is done can neither be stopped nor steered, and the answer is false rather than
  // an error.
  EXPECT_EQ(daemon->result("brask_worker_stop", {{"workerId", done["id"]}}), false);
  EXPECT_EQ(daemon->result("brask_worker_steer", {{"workerId", done["id"]}, {"content", "More"}}),
            false);

  // One that waits for what it is told, and is stopped at it.
  const Json waiting = daemon->result(
      "brask_worker_dispatch",
      {{"title", "Later"}, {"workspaceRoot", project.path().string()}, {"isolate", true}});
  // Keeps the worker busy, so that it is still active when it is counted and stopped below.
  model.reply(stall());
  daemon->result("brask_worker_send", {{"workerId", waiting["id"]}, {"content", "Look around"}});
  // The first worker has asked twice, once for the tool call and once for its closing words. Both
  // requests must be taken before the one of the second worker can be seen.
  model.request();  // of the first
  model.request();
  EXPECT_THAT(model.request().bytes, HasSubstr("Look around"));
  EXPECT_EQ(daemon->result("get_statistics")["active_workers"], 1);
  EXPECT_EQ(
      daemon->result("brask_worker_stop", {{"workerId", waiting["id"]}, {"reason", "Enough"}}),
      true);
  const Json all = daemon->result("brask_worker_list", {{"status", "STOPPED"}});
  ASSERT_EQ(all.array()->size(), 1u);
  EXPECT_EQ((*all.array())[0]["lastReport"], "Enough");
  // The stopped worker had changed nothing, so its tree and its branch are removed. The branch of
  // the first one stays, since its work still lies uncommitted in its tree.
  EXPECT_FALSE(std::filesystem::exists(std::string(*waiting["worktreePath"].text())));
  EXPECT_EQ(project.git({"branch", "--format=%(refname:short)"}), "brask/change-the-notes\nmain");
}

TEST_F(WorkersTest, TellTheirItemHowTheyHaveFared) {
  const Json item = daemon->result("brask_item_create", {{"title", "Paint"}});
  model.reply(text({"All done"}));
  const Json worker =
      daemon->result("brask_worker_start", {{"prompt", "Paint it"}, {"itemId", item["id"]}});
  when("completed");
  Json link;
  // The item is also updated when the worker is linked to it, so the first event may show an
  // earlier status. This reads on until the link says that the work is complete.
  while (link["status"] != "completed") {
    link = (*daemon->event("brask://item-updated")["links"].array())[0];
  }
  EXPECT_EQ(link["target"], worker["id"]);
  EXPECT_EQ(link["label"], "Paint it");
  const Json last =
      daemon->result("brask_item_events", {{"itemId", item["id"]}, {"newest", true}, {"limit", 1}});
  EXPECT_EQ((*last["events"].array())[0]["body"], "All done");
}

TEST_F(WorkersTest, AreDoneWhenTheirJobsAre) {
  // The job runs until a file "go" turns up in the project, which lets the test decide when it
  // ends. The next reply ends the turn while the job still runs; the last two are for the turn
  // that follows the job.
  model.reply(tool_call(
      "1", "CallDeferredTool",
      {{"name", "job_start"},
       {"arguments",
        {{"title", "Build"}, {"command", "while [ ! -e go ]; do sleep 0.05; done; echo 42"}}}}));
  model.reply(text({"It builds."}));
  model.reply(tool_calls({{"2", "Write", {{"path", "result"}, {"content", "42"}}}}));
  model.reply(text({"It's built."}));
  daemon->result("brask_worker_start",
                 {{"prompt", "Build it"}, {"workspaceRoot", project.path().string()}});
  // While the job runs, the worker is waiting and not completed, and "It builds." isn't taken for
  // its report.
  EXPECT_EQ(when("waiting")["lastReport"], "Build it");
  project.write("go", "");
  EXPECT_EQ(when("completed")["lastReport"], "It's built.");
  EXPECT_EQ(read_file(project / "result"), "42");
}

// What was said to that model would reach another service by them, and by a chat that goes on.
TEST_F(WorkersTest, HaveTheModelOnThisMachineThatTheirChatHas) {
  // Both entries lead to the same server and differ in id and model name. The usual one is the
  // default, so a worker that didn't take the model from its chat would show up by the name
  // "usual".
  Json usual = model.entry();
  usual.set("id", "usual");
  usual.set("model_name", "usual");
  for (const auto& [path, value] :
       {std::pair<const char*, Json>("ai.models", JsonArray{model.entry(), usual}),
        {"ai.default_models", {{"primary", "usual"}}},
        {"tool_permissions.policy.preset", "full_access"}}) {
    daemon->result("set_config", {{"path", path}, {"value", value}});
  }
  daemon->result("update_session_model",
                 {{"sessionId", session}, {"modelId", model.entry()["id"]}});
  daemon->result("create_assistant_workspace", {{"name", "Anna"}});
  const auto use = [](const char* name, const Json& arguments) {
    return Json{{"name", name}, {"arguments", arguments}};
  };
  // The second argument names a text of the conversation that a reply is for. The workers and the
  // chats ask side by side, so a plain queue could give one the answer of another.
  model.reply(tool_calls({{"1", "CallDeferredTool", use("worker_start", {{"prompt", "Paint it"}})},
                          {"2", "CallDeferredTool", use("new_chat", {{"handoff", "It was red"}})},
                          {"3", "CallDeferredTool",
                           use("super_agent_dispatch", {{"leadAssistantId", "Anna"},
                                                        {"title", "Look for paint"},
                                                        {"templateIds", JsonArray{"researcher"}}})},
                          {"4", "CallDeferredTool",
                           use("super_agent_dispatch", {{"callerTier", "chief"},
                                                        {"leadAssistantId", "Anna"},
                                                        {"title", "Buy brushes"}})}}),
              "Begin");
  for (const char* task : {"Look for paint", "Buy brushes"}) model.reply(text({"Found"}), task);
  model.reply(text({"All have begun"}), "Begin");
  model.reply(text({"All done"}), "Paint it");
  model.reply(text({"Green, then"}), "It was red");
  ask("Begin");
  // The workers may have sessions of their own, so this passes over events until the handoff chat
  // is made. From then on ask() talks to that chat.
  for (Json made; made["sessionName"] != "Brask Handoff Chat";) {
    made = daemon->event("agentic://session-created");
    session = made["sessionId"].text().value();
  }
  when("completed");
  ask("Go on");
  EXPECT_EQ(final_text(), "Green, then");
  // Six requests: two of the first chat, one for each of the two dispatched tasks, one of the
  // worker that paints, and one of the handoff chat.
  for (int asked = 0; asked < 6; ++asked) {
    EXPECT_EQ(model.request().body()["model"], "coder-2");
  }
}

TEST_F(WorkersTest, GoOnWhereADeadDaemonLeftThem) {
  project.write("notes", "");
  project.commit();
  const Json item = daemon->result("brask_item_create", {{"title", "Paint"}});
  model.reply(stall());
  const Json worker =
      daemon->result("brask_worker_start", {{"prompt", "Paint it"},
                                            {"itemId", item["id"]},
                                            {"workspaceRoot", project.path().string()},
                                            {"isolate", true}});
  // The worker must have asked the model before its daemon is replaced, else it might not have
  // begun its work yet.
  model.request();
  start();
  const Json left = (*daemon->result("brask_worker_list").array()).at(0);
  EXPECT_EQ(left["status"], "interrupted");
  EXPECT_EQ(left["branch"], worker["branch"]);
  EXPECT_THAT(write_json(daemon->result("brask_item_get", {{"itemId", item["id"]}})),
              HasSubstr("\"status\":\"interrupted\""));
  model.reply(tool_calls({{"1", "Write", {{"path", "wall"}, {"content", "blue"}}}}));
  model.reply(text({"It's blue."}));
  // The worker goes on in the tree that it had: the file that it writes now is found under the
  // path given when it was started.
  daemon->result("brask_worker_send", {{"workerId", worker["id"]}, {"content", "Go on"}});
  EXPECT_EQ(daemon->event("agentic://dialog-turn-started")["originalUserInput"], "Go on");
  EXPECT_THAT(std::string(*when("completed")["lastReport"].text()),
              testing::StartsWith("It's blue.\n[What was done isn't committed"));
  EXPECT_EQ(read_file(std::string(*worker["worktreePath"].text()) + "/wall"), "blue");
}

TEST_F(WorkersTest, AreNotKeptWhenTheirItemIsCancelled) {
  const Json item = daemon->result("brask_item_create", {{"title", "Paint"}});
  model.reply(stall());
  daemon->result("brask_worker_start", {{"prompt", "Paint it"}, {"itemId", item["id"]}});
  model.request();
  // The version is the one that the item has once the worker has been linked to it, which is why
  // it isn't that of a new item.
  daemon->result("brask_item_cancel", {{"itemId", item["id"]}, {"expectedVersion", 2}});
  EXPECT_EQ(when("stopped")["lastReport"], "Its item was cancelled");
}

TEST_F(WorkersTest, GoOnWhereTheirProjectIsNow) {
  const auto place = files / "shop", now = files / "store";
  std::filesystem::create_directories(place);
  daemon->result("open_workspace", {{"path", place.string()}});
  // The answer is held back until go_on(), so the directory is renamed in the middle of a turn.
  // That turn ends without success, and the worker must then go on in the new place, where it gets
  // the two replies queued next.
  model.reply(event_stream().wait().delta({{"content", "I can't find it"}}).finish("stop").end());
  model.reply(tool_calls({{"1", "Write", {{"path", "wall"}, {"content", "blue"}}}}));
  model.reply(text({"It's blue"}));
  daemon->result("brask_worker_start", {{"prompt", "Paint it"}, {"workspaceRoot", place.string()}});
  model.request();
  std::filesystem::rename(place, now);
  model.go_on();
  EXPECT_EQ(when("completed")["lastReport"], "It's blue");
  EXPECT_EQ(read_file(now / "wall"), "blue");

  model.reply(event_stream().wait().delta({{"content", "I can't find it"}}).finish("stop").end());
  daemon->result("brask_worker_start", {{"prompt", "Again"}, {"workspaceRoot", now.string()}});
  // The first worker's later requests are still in the queue; they are passed over until the one
  // with the new prompt has come. Removing the directory earlier could hit the worker before it
  // has begun.
  while (model.request().bytes.find("Again") == std::string::npos) {
  }
  std::filesystem::remove_all(now);
  model.go_on();
  EXPECT_EQ(when("interrupted")["lastReport"], "The directory " + now.string() + " is gone");
}

// Several windows may talk to a worker that has waited until now.
TEST_F(WorkersTest, HearAllThatTheyAreTold) {
  const Json worker = daemon->result("brask_worker_dispatch", {{"title", "Later"}});
  for (const char* said : {"the first part", "the second part"}) {
    model.reply(text({"Yes"}));
    // Sent with call and not with result, so the second message goes out without waiting for the
    // answer to the first.
    daemon->call("brask_worker_send", {{"workerId", worker["id"]}, {"content", said}});
  }
  // The two messages may reach the model in one request or in two, and in either order, so the
  // bytes of the requests are gathered until both have been seen.
  for (std::string heard;
       heard.find("the first part") == heard.npos || heard.find("the second part") == heard.npos;) {
    heard += model.request().bytes;
  }
  EXPECT_EQ(when("completed")["sessionId"], "brask-bg-worker-" + std::string(*worker["id"].text()));
}

// The user asked for the work, and for nothing else in that chat.
TEST_F(WorkersTest, MayDoInAChatWhatTheUserIsAskedAboutThere) {
  const auto write_file = [&](const char* name) {
    // The file's name also serves as the id of the tool call, so that the request for permission
    // can be recognized by it.
    model.reply(tool_calls({{name, "Write", {{"path", name}, {"content", "x"}}}}));
    model.reply(text({"Done"}));
  };
  const auto work = [&] {
    daemon->result(
        "brask_worker_start",
        {{"prompt", "Work"}, {"sessionId", session}, {"workspacePath", workspace.string()}});
    EXPECT_EQ(when("completed")["lastReport"], "Done");
  };
  write_file("theirs");
  work();
  EXPECT_TRUE(std::filesystem::exists(workspace / "theirs"));
  write_file("mine");
  // The same kind of write, now asked for by the user in the same chat, needs permission: what the
  // worker was allowed must not stay with the chat.
  ask("Write it");
  EXPECT_EQ(daemon->event("brask://kernel-permission-requested")["callId"], "mine");
  allow("mine");
  EXPECT_EQ(final_text(), "Done");

  daemon->result("update_session_mode", {{"sessionId", session}, {"modeId", "plan"}});
  write_file("planned");
  work();
  // Leaves plan mode before the chat becomes read-only, so that each of the two limits has to stop
  // a write by itself.
  daemon->result("update_session_mode", {{"sessionId", session}, {"modeId", "standard"}});
  daemon->result("set_session_permission_mode", {{"sessionId", session}, {"mode", "read_only"}});
  write_file("forbidden");
  work();
  // In both cases the worker ended with "Done", so its report doesn't show that the write was
  // refused; only the missing files do.
  EXPECT_FALSE(std::filesystem::exists(workspace / "planned"));
  EXPECT_FALSE(std::filesystem::exists(workspace / "forbidden"));
}

TEST_F(WorkersTest, EndWithTheChatThatHasBegunThem) {
  daemon->result("set_session_permission_mode", {{"sessionId", session}, {"mode", "full_access"}});
  model.reply(tool_calls({{"1",
                           "CallDeferredTool",
                           {{"name", "worker_start"}, {"arguments", {{"prompt", "Dig a hole"}}}}}}),
              "Have it done");
  model.reply(text({"He digs"}), "Have it done");
  model.reply(stall(), "Dig a hole");
  ask("Have it done");
  // The chat is deleted only when the worker is at work, so that there is something to stop. Its
  // stalled reply keeps it from finishing first.
  when("working");
  daemon->result("delete_session", {{"sessionId", session}, {"workspacePath", workspace.string()}});
  EXPECT_EQ(when("stopped")["lastReport"], "The work that it belonged to was stopped");
}

// Nobody would find their trees without them.
TEST_F(WorkersTest, LeaveTheirWorkOnTheirBranchesWhenTheirConversationsAreDeleted) {
  project.write("notes", "");
  project.commit();
  model.reply(tool_calls({{"1", "Write", {{"path", "notes"}, {"content", "theirs"}}}}));
  model.reply(text({"Done"}));
  daemon->result("brask_worker_start", {{"prompt", "Change the notes"},
                                        {"workspaceRoot", project.path().string()},
                                        {"isolate", true}});
  const Json done = when("completed");
  daemon->result("delete_session",
                 {{"sessionId", done["sessionId"]}, {"workspacePath", project.path().string()}});
  // Deleting the conversation brings another update with the status "completed". The report now
  // names the branch instead of the tree: the work has been committed there, and the tree is
  // removed.
  EXPECT_THAT(std::string(*when("completed")["lastReport"].text()),
              testing::EndsWith("is on the branch brask/change-the-notes"));
  EXPECT_FALSE(std::filesystem::exists(std::string(*done["worktreePath"].text())));
  EXPECT_EQ(project.git({"show", "brask/change-the-notes:notes"}), "theirs");
  EXPECT_EQ(daemon->result("brask_worker_list"), Json(JsonArray()));
}

TEST_F(WorkersTest, HaveTheirFilesWhereTheyAreWhenTheyAreDone) {
  project.write("src/a", "1\n");
  project.commit();
  model.reply(tool_calls({{"1", "Write", {{"path", "src/b"}, {"content", "2\n"}}}}));
  model.reply(text({"Done"}));
  daemon->result(
      "brask_worker_start",
      {{"prompt", "Add a file"}, {"workspaceRoot", project.path().string()}, {"isolate", true}});
  const std::string tree(*when("completed")["worktreePath"].text());
  const auto in_tree = [&](std::vector<std::string> arguments) {
    // Puts "-C" and the tree in front, so that git works in the worker's tree and not in the
    // project's own directory.
    arguments.insert(arguments.begin(), {"-C", tree});
    return project.git(std::move(arguments));
  };
  in_tree({"add", "-A"});
  in_tree({"commit", "-q", "-m", "Two"});
  // Asking for the status of a tree whose work is committed must leave its files on the disk.
  daemon->result("git_get_status", {{"repositoryPath", tree}});
  EXPECT_EQ(read_file(tree + "/src/b"), "2\n");

  // As an earlier version has left them.
  daemon.reset();
  // The pattern leaves out everything at the top, so git takes the files off the disk but keeps
  // them in the index. The daemon was ended before, so it can't meddle with this.
  in_tree({"sparse-checkout", "set", "--no-cone", "!/*"});
  EXPECT_FALSE(std::filesystem::exists(tree + "/src/b"));
  start();
  EXPECT_TRUE(within(std::chrono::seconds(30), [&] {
    // The new daemon puts the tree right in its own time, so the setting is read until it is no
    // longer "true". An empty status afterwards shows that no file counts as deleted.
    while (in_tree({"config", "--type=bool", "core.sparseCheckout"}) == "true") {
      sleep_for(std::chrono::milliseconds(20));
    }
  }));
  EXPECT_EQ(read_file(tree + "/src/b"), "2\n");
  EXPECT_EQ(in_tree({"status", "--porcelain"}), "");
}

TEST_F(WorkersTest, LeaveBehindWhatSomebodyWantsToKeep) {
  project.write("notes", "");
  project.commit();
  const Json worker = daemon->result(
      "brask_worker_dispatch",
      {{"title", "Later"}, {"workspaceRoot", project.path().string()}, {"isolate", true}});
  const std::string place(*worker["worktreePath"].text());
  // Git refuses to remove a locked tree, which stands for any reason to keep it. The stop succeeds
  // nevertheless, the tree stays, and the report says where, with the reason after the colon.
  project.git({"worktree", "lock", place});
  EXPECT_EQ(daemon->result("brask_worker_stop", {{"workerId", worker["id"]}}), true);
  EXPECT_TRUE(std::filesystem::exists(place));
  const Json all = daemon->result("brask_worker_list");
  EXPECT_THAT(std::string(*(*all.array())[0]["lastReport"].text()),
              testing::StartsWith("Stopped by user\nWhat was done stays in " + place + ": "));
}

}  // namespace
}  // namespace brask
