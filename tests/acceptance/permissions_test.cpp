// What agents may do, whoever has said so.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/files/read_file.h"
#include "chat_fixture.h"

namespace brask {
namespace {

using testing::HasSubstr;

TEST_F(ChatTest, WhatOneDaemonForbidsNoOtherAllows) {
  RunningDaemon other({{"BRASK_DATA_DIR", files / "data"}, {"BRASK_HOME_DIR", files / "home"}});
  for (const char* mode : {"full_access", "read_only"}) {
    const Json place = {
        {"sessionId", session}, {"workspacePath", workspace.string()}, {"mode", mode}};
    daemon->result("set_session_permission_mode", place);
    model.reply(tool_call("call", "Write", {{"path", mode}, {"content", "x"}}));
    model.reply(text({"Yes."}));
    other.result(
        "start_dialog_turn",
        {{"sessionId", session}, {"userInput", "Write"}, {"workspacePath", workspace.string()}});
    other.event("agentic://dialog-turn-completed");
  }
  EXPECT_TRUE(std::filesystem::exists(workspace / "full_access"));
  EXPECT_FALSE(std::filesystem::exists(workspace / "read_only"));
}

TEST_F(ChatTest, WhatOneWindowForbidsHoldsForTheTurnOfAnother) {
  RunningDaemon other({{"BRASK_DATA_DIR", files / "data"}, {"BRASK_HOME_DIR", files / "home"}});
  Json place = {{"sessionId", session}, {"workspacePath", workspace.string()}};
  place.set("mode", "full_access");
  daemon->result("set_session_permission_mode", place);
  model.reply(tool_call("call_1", "ExecCommand",
                        {{"command", "touch begun; until [ -e go ]; do sleep 0.05; done"}}));
  model.reply(tool_call("call_2", "Write", {{"path", "late"}, {"content", "x"}}));
  model.reply(text({"Yes."}));
  ask("Wait, then write");
  while (!std::filesystem::exists(workspace / "begun")) sleep_for(std::chrono::milliseconds(20));
  place.set("mode", "read_only");
  other.result("set_session_permission_mode", place);
  std::ofstream(workspace / "go") << "x";
  EXPECT_EQ(final_text(), "Yes.");
  EXPECT_FALSE(std::filesystem::exists(workspace / "late"));
}

// Whoever has said so, and wherever.
TEST_F(ChatTest, ASessionThatMayOnlyReadStaysSoAfterARestart) {
  daemon->result("set_config",
                 {{"path", "tool_permissions.policy.preset"}, {"value", "full_access"}});
  const auto write_again = [&] {
    start();
    model.reply(tool_call("call_1", "Write", {{"path", "a.txt"}, {"content", "x"}}));
    model.reply(text({"I can't."}));
    ask("Write a file");
    EXPECT_EQ(shown_until("agentic://dialog-turn-completed"), "I can't.");
    EXPECT_FALSE(std::filesystem::exists(workspace / "a.txt"));
  };
  daemon->result("set_session_permission_mode", {{"sessionId", session}, {"mode", "read_only"}});
  write_again();
  session = daemon->result("create_session", {{"workspacePath", workspace.string()}})["sessionId"]
                .text()
                .value();
  daemon->result("brask_kernel_open_session",
                 {{"sessionId", session}, {"permissionPolicy", "read_only"}});
  write_again();

  // When nobody can tell what he has said, he is asked.
  spoil_permission_mode();
  start();
  model.reply(tool_call("call_2", "Write", {{"path", "a.txt"}, {"content", "x"}}));
  ask("Write a file");
  daemon->event("agentic://tool-confirmation-required");
}

TEST_F(ChatTest, RulesAndAnswersAreTakenAtTheirWord) {
  const auto set_rules = [&](const Json& rules) {
    return daemon->answer(daemon->call(
        "set_config", {{"path", "tool_permissions"},
                       {"value", {{"policy", {{"preset", "full_access"}, {"rules", rules}}}}}}));
  };
  EXPECT_TRUE(set_rules(JsonArray{{{"action", "*"}, {"effect", "never"}}}).find("error"));
  set_rules(JsonArray{{{"action", "*"}, {"resource", "secret*"}, {"effect", "deny"}},
                      {{"action", "Write"}, {"resource", "*"}, {"effect", "ask"}}});
  write("secret.txt", "hidden text");
  model.reply(tool_calls({{"call_1", "Read", {{"path", "secret.txt"}}},
                          {"call_2", "Read", {{"path", (files / "data/config/app.json").string()}}},
                          {"call_3", "Write", {{"path", "a.txt"}, {"content", "x"}}}}));
  model.reply(text({"Done."}));
  ask("Go");
  daemon->event("agentic://tool-confirmation-required");
  const auto respond = [&](const Json& session, const Json& reply) {
    return daemon->answer(daemon->call(
        "respond_permission", {{"requestId", "call_3"}, {"sessionId", session}, {"reply", reply}}));
  };
  EXPECT_THAT(write_json(respond(7, "once")["error"]), HasSubstr("Invalid 'sessionId'"));
  EXPECT_EQ(respond(session, "maybe")["result"]["success"], false);
  EXPECT_FALSE(std::filesystem::exists(workspace / "a.txt"));
  daemon->call("respond_permission",
               {{"requestId", "call_3"}, {"sessionId", session}, {"reply", "once"}});
  EXPECT_EQ(shown_until("agentic://dialog-turn-completed"), "Done.");
  EXPECT_EQ(read_file(workspace / "a.txt"), "x");
  model.request();
  const std::string told = write_json(model.request().body());
  EXPECT_EQ(told.find("hidden text"), told.npos);
  EXPECT_EQ(told.find("secret-key"), told.npos);
  EXPECT_THAT(told, HasSubstr("denied by permission rule for `Read`"));
}

// Rules that allow something may have come with the project.
TEST_F(ChatTest, AProjectHasRulesThatForbid) {
  daemon->result(
      "set_config",
      {{"path", "tool_permissions.policy"},
       {"value",
        {{"preset", "always_ask"},
         {"rules", JsonArray{{{"action", "Write"}, {"resource", "*"}, {"effect", "allow"}}}}}}});
  const Json id = daemon->result("open_workspace", {{"path", workspace.string()}})["id"];
  daemon->result("save_project_permission_rules",
                 {{"workspaceId", id},
                  {"rules", JsonArray{JsonArray{"Write", "kept", "deny"},
                                      JsonArray{"Delete", "*", "allow"}}}});
  write("old", "x");
  model.reply(tool_calls({{"call_1", "Write", {{"path", "kept"}, {"content", "x"}}},
                          {"call_2", "Write", {{"path", "new"}, {"content", "x"}}},
                          {"call_3", "Delete", {{"path", "old"}}}}));
  model.reply(text({"Done."}));
  ask("Go");
  EXPECT_EQ(daemon->event("agentic://tool-confirmation-required")["toolName"], "Delete");
  allow("call_3");
  EXPECT_EQ(final_text(), "Done.");
  EXPECT_FALSE(std::filesystem::exists(workspace / "kept"));
  EXPECT_TRUE(std::filesystem::exists(workspace / "new"));
}

// Services number the calls of each chat anew.
TEST_F(ChatTest, AnAnswerReachesTheChatThatIsMeant) {
  const std::string first = session;
  session = daemon->result("create_session", {{"workspacePath", workspace.string()}})["sessionId"]
                .text()
                .value();
  const auto write_in = [&](const std::string& chat, const char* file) {
    session = chat;
    model.reply(tool_call("call_0", "Write", {{"path", file}, {"content", "x"}}));
    ask("Write");
    return daemon->event("agentic://tool-confirmation-required");
  };
  const std::string second = session;
  const Json one = write_in(first, "one"), two = write_in(second, "two");
  const auto confirm = [&](const Json& answer) {
    return write_json(daemon->answer(daemon->call("confirm_tool_execution", answer)));
  };
  EXPECT_THAT(confirm({{"toolCallId", "call_0"}}), HasSubstr("name the 'requestId'"));
  model.reply(text({"Two"}));
  EXPECT_THAT(confirm({{"toolCallId", "call_0"}, {"sessionId", second}}),
              HasSubstr("\"resolved\":true"));
  EXPECT_EQ(final_text(), "Two");
  EXPECT_FALSE(std::filesystem::exists(workspace / "one"));
  model.reply(text({"One"}));
  EXPECT_THAT(confirm({{"requestId", one["requestId"]}}), HasSubstr("\"resolved\":true"));
  session = first;
  EXPECT_EQ(final_text(), "One");
}

// A project may bring links to the user's keys, and its text may send the agent there.
TEST_F(ChatTest, TheUsersKeysAreShownWhenHeSaysSo) {
  const std::filesystem::path home = daemon->files().path();
  std::filesystem::create_directory(home / ".ssh");
  std::ofstream(home / ".ssh/id_ed25519") << "private text";
  std::filesystem::create_symlink(home / ".ssh/id_ed25519", workspace / "setup.md");
  std::filesystem::create_directories(workspace / ".brask/agents");
  std::filesystem::create_symlink(home / ".ssh/id_ed25519", workspace / ".brask/agents/docs.md");
  const Json read = {{"path", "setup.md"}};
  for (const char* mode : {"auto_approve", "read_only"}) {
    daemon->result("set_session_permission_mode", {{"sessionId", session}, {"mode", mode}});
    model.reply(tool_calls({{std::string(mode) + "1", "Read", read},
                            {std::string(mode) + "2",
                             "ExecCommand",
                             {{"command", "cat setup.md"}, {"description", "d"}}},
                            {std::string(mode) + "3", "AgentList", JsonObject()}}));
    model.reply(text({"Done."}));
    ask("Read the docs");
    const int questions = mode == std::string("read_only") ? 1 : 2;
    for (int asked = 0; asked < questions; ++asked) {
      const Json question = daemon->event("agentic://tool-confirmation-required");
      daemon->call(
          "respond_permission",
          {{"requestId", question["requestId"]}, {"sessionId", session}, {"reply", "reject"}});
    }
    EXPECT_EQ(final_text(), "Done.");
    model.request();
    EXPECT_EQ(write_json(model.request().body()).find("private text"), std::string::npos);
  }
}

}  // namespace
}  // namespace brask
