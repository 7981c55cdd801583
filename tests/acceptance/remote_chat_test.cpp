// Conversations with an agent that works on another machine.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "chat_fixture.h"
#include "connect.h"

namespace brask {
namespace {

using testing::HasSubstr;

// The machine is set up so that the path of `workspace` leads to `theirs` there. One path thus
// names two places, and the directory in which a file turns up tells which machine did the work.
TEST_F(ChatTest, ObeysTheRulesOfItsProjectOnItsMachine) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can make a machine with other files";
  const auto theirs = files / "theirs";
  std::filesystem::create_directory(theirs);
  const TestMachine machine(theirs, workspace);
  start();
  connect(*daemon, machine);
  const Json here = daemon->result("open_workspace", {{"path", workspace.string()}})["id"];
  daemon->result("remote_open_workspace",
                 {{"connectionId", "c1"}, {"remotePath", workspace.string()}});
  // The request names no workspace, so it has to come after the opening above, which decides what
  // it is answered with.
  const Json there = daemon->result("remote_get_workspace_info", JsonObject())["workspaceId"];
  // A model would be told of what is here.
  const Json asked{{"repoPath", workspace.string()}, {"workspaceId", there}};
  EXPECT_EQ(daemon->answer(daemon->call("quick_commit_message", asked))["error"]["message"],
            "'quick_commit_message' is not supported for SSH workspaces");
  // Both workspaces deny Write, but for different names, so a mix-up shows either way. With the
  // rules of `here`, the notes below would be refused as well, since they end in .txt. With no
  // rules at all, secret.txt would be written.
  for (const auto& [id, pattern] : {std::pair(here, "*.txt"), std::pair(there, "*secret*")}) {
    daemon->result(
        "save_project_permission_rules",
        {{"workspaceId", id},
         {"rules", JsonArray{{{"action", "Write"}, {"resource", pattern}, {"effect", "deny"}}}}});
  }
  const auto link = files / "link";
  std::filesystem::create_directory_symlink(workspace, link);
  // A second connection to the same machine. The rules were saved for the workspace opened through
  // c1, and they have to hold for c2 too.
  connect(*daemon, machine, "", "c2");
  // Three ways to the same directory: its own path, a link to it, and the other connection. The
  // rules of `there` must be found in each case, though neither the link nor c2 was named when
  // they were saved.
  for (const auto& [path, way] :
       {std::pair(workspace, "c1"), std::pair(link, "c1"), std::pair(workspace, "c2")}) {
    const Json chat = daemon->result("create_session", {{"workspacePath", path.string()},
                                                        {"remoteConnectionId", way},
                                                        {"remoteSshHost", "127.0.0.1"}});
    // The path alone would match the workspace opened here, so the id has to depend on the machine
    // as well.
    EXPECT_NE(chat["workspaceId"], here);
    session = chat["sessionId"].text().value();
    // In this mode nobody is asked before a tool runs. What stops the first Write below can then
    // be nothing but the rule.
    daemon->result("set_session_permission_mode",
                   {{"sessionId", session}, {"mode", "full_access"}});
    // The name differs in each round, such as linkc1.txt in the second, so a file left by an
    // earlier round can't satisfy the check at the end.
    const std::string notes = path.filename().string() + way + ".txt";
    // Both calls come in one reply, which also shows that the refusal of the first doesn't keep
    // the second from running.
    model.reply(tool_calls({{"1", "Write", {{"path", "secret.txt"}, {"content", "x"}}},
                            {"2", "Write", {{"path", notes}, {"content", "x"}}}}));
    model.reply(text({"Done."}));
    daemon->result("start_dialog_turn", {{"sessionId", session},
                                         {"userInput", "Go"},
                                         {"workspacePath", path.string()},
                                         {"remoteConnectionId", way}});
    EXPECT_EQ(final_text(), "Done.");
    EXPECT_FALSE(std::filesystem::exists(theirs / "secret.txt")) << way;
    EXPECT_TRUE(std::filesystem::exists(theirs / notes));
  }
}

// One session goes through the whole test, and its parts build on each other: `scope` is reused
// for most requests, and the files are left as the part before made them. The two notes.txt differ
// in their text, so a read or a write on the wrong machine shows.
TEST_F(ChatTest, WorksOnAnotherMachineAndNeverHere) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can make a machine with other files";
  const auto theirs = files / "theirs";
  std::filesystem::create_directory(theirs);
  replace_file(theirs / "notes.txt", "one there\n");
  write("notes.txt", "one here\n");
  TestMachine machine(theirs, workspace);
  start();
  connect(*daemon, machine);

  constexpr std::string_view kWorkspace = "remote-ws-1";
  Json scope{{"workspaceId", kWorkspace},
             {"workspacePath", workspace.string()},
             {"remoteConnectionId", "c1"},
             {"remoteSshHost", "127.0.0.1"},
             {"sessionName", "There"}};
  scope.set("sessionId", daemon->result("create_session", scope)["sessionId"]);
  // A copy, so that the model's name doesn't get into the later requests made from `scope`.
  Json choice = scope;
  choice.set("modelName", "m1");
  EXPECT_EQ(daemon->result("update_session_model", choice)["success"], true);
  scope.set("userInput", "Change it");
  // The calls depend on their order. The command copies what Edit has left, so "two there" in
  // copy.txt shows that both worked on the same file, one after the other.
  model.reply(tool_call("call_1", "Read", {{"path", "notes.txt"}}));
  model.reply(tool_call("call_2", "Edit",
                        {{"path", "notes.txt"}, {"old_string", "one"}, {"new_string", "two"}}));
  model.reply(tool_call("call_3", "ExecCommand",
                        {{"command", "cat notes.txt > copy.txt; pwd"}, {"description", "Copy"}}));
  model.reply(text({"Done."}));
  EXPECT_EQ(daemon->result("start_dialog_turn", scope)["success"], true);
  // Read isn't in this list, as it runs without asking. The other two each wait until they are
  // allowed, so the event has to be taken before the answer is given.
  for (const std::string call : {"call_2", "call_3"}) {
    EXPECT_EQ(daemon->event("agentic://tool-confirmation-required")["toolCallId"], call);
    allow(call);
  }
  EXPECT_EQ(shown_until("agentic://dialog-turn-completed"), "Done.");

  EXPECT_EQ(read_file(theirs / "notes.txt"), "two there\n");
  EXPECT_EQ(read_file(theirs / "copy.txt"), "two there\n");
  EXPECT_EQ(read_file(workspace / "notes.txt"), "one here\n");
  // This counts the entries of the directory here. The 1 is notes.txt itself, so neither copy.txt
  // nor any helper file was put beside it.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(workspace), {}), 1);

  // The user sees what has changed there. It's never compared with, or put into, a file here.
  const Json changes =
      daemon->result("get_operation_diff", {{"workspaceId", kWorkspace},
                                            {"sessionId", scope["sessionId"]},
                                            {"filePath", (workspace / "notes.txt").string()}});
  EXPECT_EQ(changes["originalContent"], "one there\n");
  EXPECT_EQ(changes["modifiedContent"], "two there\n");

  daemon->result("reject_file", {{"workspaceId", kWorkspace},
                                 {"sessionId", scope["sessionId"]},
                                 {"filePath", (workspace / "notes.txt").string()}});
  EXPECT_EQ(read_file(theirs / "notes.txt"), "one there\n");
  EXPECT_EQ(read_file(workspace / "notes.txt"), "one here\n");
  // One object serves two commands: compute_diff compares the file at `oldPath` with `newContent`,
  // and save_merged_diff_content writes `content`. After the rejection the file there holds "one
  // there" again, which makes 0 changes. The file here says "one here" and would give some.
  const Json notes{{"connectionId", "c1"},
                   {"filePath", (workspace / "notes.txt").string()},
                   {"oldPath", (workspace / "notes.txt").string()},
                   {"newContent", "one there\n"},
                   {"content", "merged\n"}};
  EXPECT_EQ(daemon->result("compute_diff", notes)["changes"], 0);
  daemon->result("save_merged_diff_content", notes);
  EXPECT_EQ(read_file(theirs / "notes.txt"), "merged\n");
  EXPECT_EQ(read_file(workspace / "notes.txt"), "one here\n");

  // What the user says to a busy session goes there as well, and a long output, which is kept here,
  // can be read all the same.
  const auto say = [&](const std::string& what) {
    // The session is idle whenever this is called, hence "dispatched". A session that is still in
    // a turn answers "pending", as is seen further down.
    Json said = scope;
    said.set("content", what);
    EXPECT_EQ(daemon->result("brask_turn_enqueue_or_steer", said)["status"], "dispatched");
  };
  // That is 100000 lines, nearly 600 kB, too much to be told in full. The file `more` shows on
  // which machine the command ran.
  model.reply(tool_call("call_4", "ExecCommand",
                        {{"command", "seq 100000; touch more"}, {"description", "Count"}}));
  model.reply(text({"Counted."}));
  say("Count");
  EXPECT_EQ(daemon->event("agentic://tool-confirmation-required")["toolCallId"], "call_4");
  allow("call_4");
  EXPECT_EQ(shown_until("agentic://dialog-turn-completed"), "Counted.");
  EXPECT_TRUE(std::filesystem::exists(theirs / "more"));
  constexpr std::string_view kBefore = "full output: ";
  std::string told;
  while (told.find(kBefore) == told.npos) told = messages(model.request()).back();
  // The path begins after the marker and ends with ".txt", whose 4 characters are added to the
  // end. With `begin` at 100 and ".txt" found at 140, the length is 140 + 4 - 100 = 44.
  const std::size_t begin = told.find(kBefore) + kBefore.size();
  const std::string output = told.substr(begin, told.find(".txt", begin) + 4 - begin);
  model.reply(tool_call("call_5", "Read", {{"path", output}, {"offset", 50001}, {"limit", 1}}));
  model.reply(text({"Read."}));
  say("Read it");
  EXPECT_EQ(shown_until("agentic://dialog-turn-completed"), "Read.");
  // The turn has made two requests. The first holds what the user said and is dropped here; the
  // second ends with the result of Read.
  model.request();
  EXPECT_THAT(messages(model.request()).back(), HasSubstr("50001: 50000\n"));

  // What is to be said later waits for a machine that has gone meanwhile, and the user reads why.
  model.reply(
      tool_call("call_6", "ExecCommand", {{"command", "touch last"}, {"description", "Work"}}));
  model.reply(text({"Worked."}));
  // The unanswered confirmation keeps this turn open, so the next message has to queue.
  say("Work");
  EXPECT_EQ(daemon->event("agentic://tool-confirmation-required")["toolCallId"], "call_6");
  Json later = scope;
  later.set("content", "Later");
  EXPECT_EQ(daemon->result("brask_turn_enqueue_or_steer", later)["status"], "pending");
  // The connection has to go before the call is allowed. Otherwise the turn could end, and the
  // queued message be sent, while the machine is still there.
  daemon->result("ssh_disconnect", {{"connectionId", "c1"}});
  allow("call_6");
  // Reads updates of the queue until its last entry is pending with a reason. An update with an
  // empty queue means that the message isn't waiting any more. Then a null is returned, so the
  // check fails instead of waiting for a reason that won't come.
  const auto why_it_waits = [&] {
    for (;;) {
      const Json queue = daemon->event("brask://turn-queue-updated");
      if (!queue.array() || queue.array()->empty()) return Json();
      const Json& last = queue.array()->back();
      if (last["status"] == "pending" && !last["reason"].is_null()) return Json(last["reason"]);
    }
  };
  EXPECT_EQ(why_it_waits(), "SSH connection 'c1' is not connected");
  start();  // the next daemon goes on waiting
  // The reply has to be ready before the connection, because connecting is what sets the waiting
  // message off.
  model.reply(text({"Here I am."}));
  connect(*daemon, machine);
  EXPECT_EQ(shown_until("agentic://dialog-turn-completed"), "Here I am.");

  // An open session stays there, whatever a command says of its place.
  Json more{{"sessionId", scope["sessionId"]}, {"text", "Touch"}};
  model.reply(
      tool_call("call_7", "ExecCommand", {{"command", "touch open"}, {"description", "Touch"}}));
  // One answer ends the running turn, the other belongs to the turn that the follow-up makes.
  for (const char* answer : {"Touched.", "Followed."}) model.reply(text({answer}));
  // This request has no connection in it, yet the command must run on the session's machine.
  daemon->result("brask_kernel_submit_turn", more);
  EXPECT_EQ(daemon->event("agentic://tool-confirmation-required")["toolCallId"], "call_7");
  more.set("remoteConnectionId", "c1");
  // Both are sent while call_7 still waits. The steering text joins the running turn and the
  // follow-up gets a turn of its own, so two completions are expected below, in this order.
  for (const std::string how : {"steer_turn", "queue_follow_up"}) {
    more.set("text", how);
    EXPECT_TRUE(daemon->result("brask_kernel_" + how, more).text());
  }
  allow("call_7");
  EXPECT_EQ(shown_until("agentic://dialog-turn-completed"), "Touched.");
  EXPECT_EQ(shown_until("agentic://dialog-turn-completed"), "Followed.");
  EXPECT_TRUE(std::filesystem::exists(theirs / "open"));
  std::vector<std::string> said;
  while (said.empty() || said.back() != "user: queue_follow_up") said = messages(model.request());
  EXPECT_THAT(said, testing::Contains("user: steer_turn"));
  // The session belongs to c1. A request that names another connection has to be refused, and must
  // not fall back to this machine.
  more.set("remoteConnectionId", "c2");
  EXPECT_THAT(write_json(daemon->answer(daemon->call("brask_kernel_steer_turn", more))["error"]),
              HasSubstr("refusing local execution"));

  // What isn't connected isn't replaced by this machine.
  daemon->result("ssh_disconnect", {{"connectionId", "c1"}});
  EXPECT_THAT(write_json(daemon->answer(daemon->call("start_dialog_turn", scope))["error"]),
              HasSubstr("refusing local execution: SSH connection 'c1' is not connected"));

  // What waits for a machine begins when that is back, though nobody asks for it.
  connect(*daemon, machine);
  model.reply(
      tool_call("call_8", "ExecCommand", {{"command", "touch it"}, {"description", "Work"}}));
  say("Work");
  EXPECT_EQ(daemon->event("agentic://tool-confirmation-required")["toolCallId"], "call_8");
  EXPECT_EQ(daemon->result("brask_turn_enqueue_or_steer", later)["status"], "pending");
  // The daemon goes first, in the middle of a turn and with a message queued. The server goes
  // before the next daemon starts, so that one finds nobody to connect to.
  daemon.reset();
  machine.server.reset();
  start();
  // Unlike after ssh_disconnect, the daemon has tried by itself to connect, so the reason goes on
  // with what went wrong.
  EXPECT_THAT(why_it_waits().text().value_or(""),
              testing::AllOf(HasSubstr("SSH connection 'c1' is not connected: "),
                             HasSubstr("Connection refused")));
  model.reply(text({"I'm back."}));
  // Nothing here calls `connect` again: the daemon has to notice by itself that the server is
  // back.
  machine.start_server();
  EXPECT_EQ(shown_until("agentic://dialog-turn-completed"), "I'm back.");
}

TEST_F(ChatTest, EndsWhatADeletedChatHasLeftOnItsMachine) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can make a machine with other files";
  const auto theirs = files / "theirs";
  std::filesystem::create_directory(theirs);
  const TestMachine machine(theirs, workspace);
  start();
  connect(*daemon, machine);
  Json chat = daemon->result("create_session", {{"workspacePath", workspace.string()},
                                                {"remoteConnectionId", "c1"},
                                                {"remoteSshHost", "127.0.0.1"}});
  session = chat["sessionId"].text().value();
  daemon->result("set_session_permission_mode", {{"sessionId", session}, {"mode", "full_access"}});
  // The shell puts sleep in the background and ends, leaving the process id ($!) in the file. The
  // redirection keeps sleep from holding the command's output open.
  model.reply(tool_call(
      "1", "ExecCommand",
      {{"command", "sleep 1000 >/dev/null 2>&1 & echo $! >id"}, {"description", "Serve"}}));
  model.reply(text({"It runs."}));
  const Json place{{"sessionId", session},
                   {"userInput", "Go"},
                   {"workspacePath", workspace.string()},
                   {"remoteConnectionId", "c1"}};
  daemon->result("start_dialog_turn", place);
  EXPECT_EQ(final_text(), "It runs.");
  const pid_t server = std::stoi(read_file(theirs / "id").value());
  // A process that has ended but hasn't been waited for still has an entry in /proc, with the
  // state Z. It counts as dead, like one without an entry.
  const auto is_alive = [&] {
    const auto status = read_file("/proc/" + std::to_string(server) + "/status");
    return status && status->find("State:\tZ") == std::string::npos;
  };
  // It has outlived its command and its turn, so its end below is due to the deletion.
  EXPECT_TRUE(is_alive());
  daemon->result("delete_session", place);
  // The process may end a little after the answer, so it gets up to 100 times 100 ms, which is 10
  // seconds.
  for (int tries = 0; is_alive() && tries < 100; ++tries) sleep_for(std::chrono::milliseconds(100));
  EXPECT_FALSE(is_alive());
}

TEST_F(ChatTest, LosesADeletedConnectionInAllWindows) {
  const TestMachine machine;
  start();  // it has to know the settings of the machine
  RunningDaemon other(places());
  for (RunningDaemon* window : {&*daemon, &other}) connect(*window, machine);
  const Json connection{{"connectionId", "c1"}};
  // The other daemon has to be connected at first, or the loop below would end at once and prove
  // nothing.
  EXPECT_EQ(other.result("ssh_is_connected", connection), true);
  daemon->result("ssh_delete_connection", connection);
  // The deletion went to one daemon and the other is a process of its own, so it may take a moment
  // to learn of it.
  while (other.result("ssh_is_connected", connection) != false) {
    sleep_for(std::chrono::milliseconds(20));
  }
}

}  // namespace
}  // namespace brask
