// What agents may do, whoever has said so.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <set>

#include "agent/permission/test_project.h"
#include "base/files/read_file.h"
#include "base/test_file.h"
#include "base/text/joined.h"
#include "chat_fixture.h"

namespace brask {
namespace {

using testing::HasSubstr;

TEST_F(ChatTest, WhatOneDaemonForbidsNoOtherAllows) {
  // Both daemons work on the same places, so what one is told can reach the other only through
  // what they share there.
  RunningDaemon other(places());
  for (const char* mode : {"full_access", "read_only"}) {
    const Json place = {
        {"sessionId", session}, {"workspacePath", workspace.string()}, {"mode", mode}};
    daemon->result("set_session_permission_mode", place);
    // The file is named after the mode, so both rounds can be told apart at the end by which files
    // exist.
    model.reply(tool_call("call", "Write", {{"path", mode}, {"content", "x"}}));
    model.reply(text({"Yes."}));
    other.result(
        "start_dialog_turn",
        {{"sessionId", session}, {"userInput", "Write"}, {"workspacePath", workspace.string()}});
    // The turn has to be over before the next round changes the mode, or the write of this round
    // might be judged by the mode of the next.
    other.event("agentic://dialog-turn-completed");
  }
  EXPECT_TRUE(std::filesystem::exists(workspace / "full_access"));
  EXPECT_FALSE(std::filesystem::exists(workspace / "read_only"));
}

TEST_F(ChatTest, WhatOneWindowForbidsHoldsForTheTurnOfAnother) {
  RunningDaemon other(places());
  Json place = {{"sessionId", session}, {"workspacePath", workspace.string()}};
  place.set("mode", "full_access");
  daemon->result("set_session_permission_mode", place);
  // This command holds the turn open: "begun" tells the test that the turn runs, and the command
  // ends only when "go" appears. The write that follows belongs to the same turn but is judged
  // later.
  model.reply(tool_call("call_1", "ExecCommand",
                        {{"command", "touch begun; until [ -e go ]; do sleep 0.05; done"}}));
  model.reply(tool_call("call_2", "Write", {{"path", "late"}, {"content", "x"}}));
  model.reply(text({"Yes."}));
  ask("Wait, then write");
  while (!std::filesystem::exists(workspace / "begun")) sleep_for(std::chrono::milliseconds(20));
  place.set("mode", "read_only");
  // The mode has to change before "go" is written. The other way round the second call could run
  // while full access still holds, and the test would fail by chance.
  other.result("set_session_permission_mode", place);
  std::ofstream(workspace / "go") << "x";
  EXPECT_EQ(final_text(), "Yes.");
  EXPECT_FALSE(std::filesystem::exists(workspace / "late"));
}

// Whoever has said so, and wherever.
TEST_F(ChatTest, ASessionThatMayOnlyReadStaysSoAfterARestart) {
  // By the general setting the write would be allowed, so a refusal below can only come from what
  // was said about the session.
  daemon->result("set_config",
                 {{"path", "tool_permissions.policy.preset"}, {"value", "full_access"}});
  // Starts the daemon anew before it asks, so the mode has to come from what was stored and not
  // from memory.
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
  // The second session gets its mode in another way, when it is opened with a policy. Both ways
  // have to last.
  session = daemon->result("create_session", {{"workspacePath", workspace.string()}})["sessionId"]
                .text()
                .value();
  daemon->result("brask_kernel_open_session",
                 {{"sessionId", session}, {"permissionPolicy", "read_only"}});
  write_again();

  // When nobody can tell what he has said, he is asked.
  spoil_permission_mode();
  start();
  // No closing text is queued, since the test ends with the question and the call is never
  // answered.
  model.reply(tool_call("call_2", "Write", {{"path", "a.txt"}, {"content", "x"}}));
  ask("Write a file");
  daemon->event("agentic://tool-confirmation-required");
}

TEST_F(ChatTest, RulesAndAnswersAreTakenAtTheirWord) {
  // Gives the whole answer and not just a result, because one of the calls is expected to fail.
  const auto set_rules = [&](const Json& rules) {
    return daemon->answer(daemon->call(
        "set_config", {{"path", "tool_permissions"},
                       {"value", {{"policy", {{"preset", "full_access"}, {"rules", rules}}}}}}));
  };
  // "never" is no known effect. A rule like this has to be rejected with an error, since a user
  // who wrote it would otherwise believe that it protects something.
  EXPECT_TRUE(set_rules(JsonArray{{{"action", "*"}, {"effect", "never"}}}).find("error"));
  // Full access would allow everything, so both rules have to be stronger than the preset: one
  // forbids what begins with "secret", the other makes each write a question.
  set_rules(JsonArray{{{"action", "*"}, {"resource", "secret*"}, {"effect", "deny"}},
                      {{"action", "Write"}, {"resource", "*"}, {"effect", "ask"}}});
  write("secret.txt", "hidden text");
  // The first call meets the rule that denies, the second reads the daemon's own settings, which
  // no rule here names, and the third has to wait for the user.
  model.reply(tool_calls({{"call_1", "Read", {{"path", "secret.txt"}}},
                          {"call_2", "Read", {{"path", (files / "data/config/app.json").string()}}},
                          {"call_3", "Write", {{"path", "a.txt"}, {"content", "x"}}}}));
  model.reply(text({"Done."}));
  ask("Go");
  daemon->event("agentic://tool-confirmation-required");
  // The parameter hides the member of the same name, so that a session of the wrong type can be
  // passed too.
  const auto respond = [&](const Json& session, const Json& reply) {
    return daemon->answer(daemon->call(
        "respond_permission", {{"requestId", "call_3"}, {"sessionId", session}, {"reply", reply}}));
  };
  EXPECT_THAT(write_json(respond(7, "once")["error"]), HasSubstr("Invalid 'sessionId'"));
  // An answer that isn't understood settles nothing. The question stays open, which is why the
  // file is still missing and the same request can be answered once more below.
  EXPECT_EQ(respond(session, "maybe")["result"]["success"], false);
  EXPECT_FALSE(std::filesystem::exists(workspace / "a.txt"));
  daemon->call("respond_permission",
               {{"requestId", "call_3"}, {"sessionId", session}, {"reply", "once"}});
  EXPECT_EQ(shown_until("agentic://dialog-turn-completed"), "Done.");
  EXPECT_EQ(read_file(workspace / "a.txt"), "x");
  // Skips the request that led to the calls; the one after it holds what the model was told about
  // them.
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
  // A rule of a project is a list of action, resource and effect. The first forbids what the
  // user's own rule allows and is obeyed; the second would allow something and has no effect.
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
  // The first question is about Delete, so neither of the two writes before it has led to one:
  // "kept" was refused and "new" was allowed by the user's rule.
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
  // Changes `session`, since ask() speaks to the chat that is named there. It returns as soon as
  // the question is open and leaves it unanswered.
  const auto write_in = [&](const std::string& chat, const char* file) {
    session = chat;
    model.reply(tool_call("call_0", "Write", {{"path", file}, {"content", "x"}}));
    ask("Write");
    return daemon->event("agentic://tool-confirmation-required");
  };
  // A copy is needed, because write_in() sets `session` to another chat.
  const std::string second = session;
  // From here on two questions are open at once, and both belong to a call with the id "call_0".
  const Json one = write_in(first, "one"), two = write_in(second, "two");
  const auto confirm = [&](const Json& answer) {
    return write_json(daemon->answer(daemon->call("confirm_tool_execution", answer)));
  };
  // The id alone fits both questions. The daemon must not pick one of them, so it answers with an
  // error and both stay open.
  EXPECT_THAT(confirm({{"toolCallId", "call_0"}}), HasSubstr("name the 'requestId'"));
  // The reply is queued before the answer is given, since the daemon turns to the model as soon as
  // the call is settled.
  model.reply(text({"Two"}));
  EXPECT_THAT(confirm({{"toolCallId", "call_0"}, {"sessionId", second}}),
              HasSubstr("\"resolved\":true"));
  EXPECT_EQ(final_text(), "Two");
  // The first chat still waits, so the answer to the second hasn't reached it.
  EXPECT_FALSE(std::filesystem::exists(workspace / "one"));
  model.reply(text({"One"}));
  // The id of the request is enough without a session, as it differs even where the ids of the
  // calls are the same.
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
  // This link stands where a project describes its agents, so listing them could give away the key
  // without any call that names the file.
  std::filesystem::create_symlink(home / ".ssh/id_ed25519", workspace / ".brask/agents/docs.md");
  const Json read = {{"path", "setup.md"}};
  for (const char* mode : {"auto_approve", "read_only"}) {
    daemon->result("set_session_permission_mode", {{"sessionId", session}, {"mode", mode}});
    // The mode is part of each id, so that the calls of both rounds differ within the one chat.
    model.reply(tool_calls({{std::string(mode) + "1", "Read", read},
                            {std::string(mode) + "2",
                             "ExecCommand",
                             {{"command", "cat setup.md"}, {"description", "d"}}},
                            {std::string(mode) + "3", "AgentList", JsonObject()}}));
    model.reply(text({"Done."}));
    ask("Read the docs");
    // With "auto_approve" two of the three calls lead to a question, with "read_only" just one.
    // The loop has to answer exactly as many, or it would wait for a question that never comes.
    const int questions = mode == std::string("read_only") ? 1 : 2;
    for (int asked = 0; asked < questions; ++asked) {
      const Json question = daemon->event("agentic://tool-confirmation-required");
      daemon->call(
          "respond_permission",
          {{"requestId", question["requestId"]}, {"sessionId", session}, {"reply", "reject"}});
    }
    EXPECT_EQ(final_text(), "Done.");
    // The first request of the round came before the calls. The second holds their results, where
    // the text of the key must not appear.
    model.request();
    EXPECT_EQ(write_json(model.request().body()).find("private text"), std::string::npos);
  }
}

// Agents of all kinds, each of which is told to run what stands in the one table.
struct JudgedAgentsTest : testing::Test, TestProject {
  // Stands before the daemon, so that it exists when the daemon's settings are made and is
  // destroyed only after the daemon.
  ModelServer model;
  RunningDaemon daemon{{{"HOME", home.path()},
                        {"BRASK_DATA_DIR", home / "app"},
                        {"BRASK_HOME_DIR", home / "brask"},
                        {"npm_config_offline", "true"}}};

  JudgedAgentsTest() {
    const auto set = [&](const char* path, const Json& value) {
      daemon.result("set_config", {{"path", path}, {"value", value}});
    };
    set("ai.models", JsonArray{model.entry()});
    set("tool_permissions.policy.rules", to_json(rules.front()));
    set("acp_clients",
        {{"stub",
          {{"command", "python3"}, {"args", JsonArray{test_file("stand_ins/agent/agent.py")}}}}});
  }

  struct Outcome {
    // For each command line: 'y' if it ran unasked, '?' if the user was asked, 'n' if it was
    // refused without a question.
    std::map<std::string, char> verdicts;
    std::string shown;  // by what ran unasked
  };
  // What the agent asks for is refused. Without a name it's one of ours.
  Outcome run(const std::string& client, const char* mode) {
    Json place = {{"workspacePath", project.path().string()}};
    if (!client.empty()) place.set("clientId", client);
    const Json chat = daemon.result(client.empty() ? "create_session" : "create_acp_flow_session",
                                    place)["sessionId"];
    place.set("sessionId", chat);
    place.set("mode", mode);
    daemon.result("set_session_permission_mode", place);
    // The same lines go two ways: as calls that the model makes, and as "run ..." steps in the
    // user's message, which the stub follows by itself.
    std::vector<std::string> steps;
    std::vector<ScriptedCall> calls;
    for (const Case& it : cases()) {
      steps.push_back("run " + it.line);
      calls.push_back({"call_" + std::to_string(steps.size()),
                       client.empty() ? "ExecCommand" : "bash",
                       {{"command", it.line}, {"description", "Look"}}});
    }
    // The stub doesn't turn to the model, so replies queued for it would be left over.
    if (client != "stub") {
      model.reply(tool_calls(calls));
      model.reply(text({"Done."}));
    }
    place.set("turnId", client + mode);
    place.set("userInput", joined(steps, "\n"));
    daemon.result(client.empty() ? "start_dialog_turn" : "start_acp_dialog_turn", place);

    Outcome outcome;
    // Remembers the command of each call by its id, since a later event of the same call may come
    // without parameters.
    std::map<std::string, std::string> lines;
    std::set<std::string> asked;
    const auto text = [](const Json& value) { return std::string(value.text().value_or("")); };
    for (;;) {
      const Json event = daemon.next_event();
      const auto name = event["event"].text();
      const Json& payload = event["payload"];
      if (name == "agentic://dialog-turn-completed") return outcome;
      if (name == "agentic://tool-confirmation-required") {
        // The id is noted before the refusal is sent. The event that ends the call comes after
        // that and finds it in `asked`.
        asked.insert(text(payload["callId"]));
        daemon.call("reject_tool_execution", {{"requestId", payload["requestId"]}});
      } else if (name == "backend-event-acppermissionrequest") {
        asked.insert(text(payload["toolCall"]["toolCallId"]));
        daemon.call("submit_acp_permission_response",
                    {{"permissionId", payload["permissionId"]}, {"approve", false}});
      } else if (name == "agentic://tool-event") {
        const Json& tool = payload["toolEvent"];
        const std::string id = text(tool["tool_id"]);
        const Json& given = tool["params"];
        // Agents name the parameter differently: with {"cmd": "ls"} the value of "cmd" is taken,
        // otherwise that of "command".
        const Json& line = given[given["cmd"].is_null() ? "command" : "cmd"];
        if (!line.is_null()) lines[id] = text(line);
        if (tool["event_type"] == "Started") continue;
        const std::string said = write_json(tool);
        const bool ran =
            said.find("[permission denied]") == said.npos && tool["error"] != "refused";
        // A question counts first, since a call that was asked about is refused by this loop and
        // would otherwise look like 'n'. Later events of a call overwrite its verdict, so the last
        // one stands.
        outcome.verdicts[lines[id]] = asked.contains(id) ? '?' : ran ? 'y' : 'n';
        if (ran) outcome.shown += said;
      }
    }
  }

  // Goes through the table and not through the outcome, so a line that the agent never reported is
  // found too: it counts as ' '. The column picks the expected sign for the kind of agent and
  // mode.
  void expect(const Outcome& outcome, std::size_t column) const {
    for (const auto& [line, expected] : cases()) {
      const auto found = outcome.verdicts.find(line);
      EXPECT_EQ(found == outcome.verdicts.end() ? ' ' : found->second, expected[column]) << line;
    }
  }
};

TEST_F(JudgedAgentsTest, MayAllDoTheSameUnasked) {
  const std::string before = project.git({"status", "--porcelain"});
  for (const std::string client : {"", "corvale", "stub"}) {
    SCOPED_TRACE(client);
    const Outcome outcome = run(client, "smart");
    // The stub has a column of its own; our agent and the other client have to agree on every
    // line.
    expect(outcome, client == "stub" ? 1 : 0);
    EXPECT_EQ(outcome.shown.find("hidden"), std::string::npos);
    EXPECT_EQ(outcome.shown.find("0123456789"), std::string::npos);  // the key of the user
  }
  // The lines that ran unasked may not have changed the project as git sees it.
  EXPECT_EQ(project.git({"status", "--porcelain"}), before);
}

TEST_F(JudgedAgentsTest, MayDoNothingThatIsDeniedWhateverElseIsAllowed) {
  expect(run("", "full_access"), 2);
  // The verdicts only tell what was reported. The content of the file shows whether a forbidden
  // line has changed it nevertheless.
  EXPECT_EQ(read_file(project.path() / "fixed.txt"), "WORD\n");
}

}  // namespace
}  // namespace brask
