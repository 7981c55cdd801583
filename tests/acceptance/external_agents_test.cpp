// Chats that the agents of other programs answer in, and our own small one.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <csignal>
#include <fstream>

#include "base/files/read_file.h"
#include "base/test_file.h"
#include "chat_fixture.h"
#include "connect.h"

namespace brask {
namespace {

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

// Runs a daemon and checks chats that an external agent answers, by the events it sends, the
// results of calls and the files left in the workspace. A chat has to be created first; its id and
// client are then kept in the fixture, and request() puts them into the arguments of later calls.
// A turn is begun, its permission questions are answered in order, and the final text is taken
// from the event that completes it. The stub agent takes each prompt as a script, one step a line,
// so "say Hello" gives the text "Hello". The last test uses another client, whose model gets its
// replies queued beforehand.
struct ExternalAgentTest : ChatTest {
  std::string client = "corvale";
  std::string chat;

  Json place() const { return {{"workspacePath", workspace.string()}}; }
  // Takes the arguments by value, so a Json that a test uses again isn't changed. The chat must
  // exist by now, since its id goes into each request. Calls about another chat therefore build
  // their arguments by hand.
  Json request(Json more) const {
    more.set("sessionId", chat);
    more.set("clientId", client);
    more.set("workspacePath", workspace.string());
    return more;
  }
  // Called again, it moves the fixture to a new chat, and request() and end() follow. A failed
  // assertion leaves only this method, before chat is set, so the old id would stay.
  void create() {
    const Json created = daemon->answer(daemon->call(
        "create_acp_flow_session", {{"clientId", client}, {"workspacePath", workspace.string()}}));
    ASSERT_TRUE(created["result"]["sessionId"].text()) << write_json(created);
    chat = created["result"]["sessionId"].text().value();
  }
  // Returns as soon as the daemon has accepted the turn, not when the turn is over, so a test can
  // answer questions, cancel or kill in between. The counter lives in the fixture and goes on over
  // a restart of the daemon, so ids don't repeat within a test.
  std::string begin(const std::string& text) {
    const std::string turn = "turn-" + std::to_string(++turns);
    const Json answer = daemon->answer(
        daemon->call("start_acp_dialog_turn", request({{"turnId", turn}, {"userInput", text}})));
    EXPECT_FALSE(answer.find("error")) << write_json(answer);
    return turn;
  }
  // A completion without a text becomes "none", so that the comparison in the test fails and shows
  // it.
  std::string end() { return std::string(final_text().text().value_or("none")); }
  // Answers one question, the next that this daemon reports, without looking at which chat asked.
  // A turn with two questions needs two calls, and a call too many waits for a question that
  // doesn't come. The answer to the call itself isn't read here.
  void allow_next() {
    const Json asked = daemon->event("backend-event-acppermissionrequest");
    daemon->call("submit_acp_permission_response",
                 {{"permissionId", asked["permissionId"]}, {"approve", true}});
  }
  // Passes over the ends of turns in other chats. Each call takes one event of this chat, so two
  // calls in a row give the results of two turns. It hides the method of the same name in
  // ChatTest, which stays reachable as ChatTest::final_text().
  Json final_text() {
    for (;;) {
      const Json end = daemon->event("agentic://dialog-turn-completed");
      if (end["sessionId"] == chat) return end["finalText"];
    }
  }
};

struct StubAgentTest : ExternalAgentTest {
  // The order matters: create() sends the client's name, and the daemon must know the stub by
  // then.
  StubAgentTest() {
    client = "stub";
    add_stub_agent();
    create();
  }
};

TEST_F(StubAgentTest, IsAChatLikeAnyOther) {
  // Only the run step asks for permission, so one allow_next() is enough and the write of b.txt
  // goes through by itself. The sleep keeps the turn open for a while after the command.
  const std::string turn =
      begin("say Hello\nrun echo hi > a.txt\nsleep 0.3\nwrite b.txt one\nsay Done");
  allow_next();
  // A window that opens now sees the turn.
  const Json view = daemon->result("restore_session_view", request({}));
  EXPECT_THAT(write_json(view), HasSubstr("Hello"));
  EXPECT_EQ(end(), "Done");
  EXPECT_EQ(read_file(workspace / "a.txt"), "hi\n");
  EXPECT_EQ(read_file(workspace / "b.txt"), "one");
  EXPECT_THAT(write_json(daemon->result("get_session_operations", request({}))),
              HasSubstr("b.txt"));
  // The file didn't exist before the turn, so to reject the change means to remove it.
  daemon->result("reject_file", request({{"filePath", (workspace / "b.txt").string()}}));
  EXPECT_FALSE(std::filesystem::exists(workspace / "b.txt"));
}

TEST_F(StubAgentTest, CanBeAnsweredByAWindowThatHasMissedTheQuestion) {
  // Taken before the question is asked: its streamId and cursor mark the place from which the
  // backfill further down has to start.
  const Json before = daemon->result("restore_session_view", request({}))["runtimeEventSnapshot"];
  begin("ask make");
  // Built in the shape in which the daemon keeps its events, name and payload, so that whole
  // events can be compared below.
  const Json asked{{"eventName", "backend-event-acppermissionrequest"},
                   {"payload", daemon->event("backend-event-acppermissionrequest")}};
  // Restores the view anew on each call, as the last event changes once the question is answered.
  // The event is returned as a copy, since view ends with the lambda.
  const auto last_told = [&] {
    const Json view = daemon->result("restore_session_view", request({}));
    return view["runtimeEventSnapshot"]["events"].array()->back();
  };
  EXPECT_EQ(last_told(), asked);
  const Json missed =
      daemon->result("load_session_event_backfill",
                     request({{"streamId", before["streamId"]}, {"cursor", before["cursor"]}}));
  EXPECT_EQ(missed["events"].array()->back(), asked);
  daemon->result("submit_acp_permission_response",
                 {{"permissionId", asked["payload"]["permissionId"]}, {"approve", true}});
  EXPECT_EQ(end(), "yes");
  // With the answer something newer has followed, so a window that opens now doesn't find the
  // question as the last word.
  EXPECT_NE(last_told(), asked);
}

TEST_F(StubAgentTest, IsNoChatUntilTheAgentRuns) {
  // Takes events up to the one for the chat that the constructor made. The check at the end then
  // sees whatever was announced next: had the broken client announced a chat, its id would turn up
  // there instead of the new one.
  while (daemon->event("agentic://session-created")["sessionId"] != chat) {
  }
  daemon->result("set_config",
                 {{"path", "acp_clients.broken"}, {"value", {{"command", "/no/such/agent"}}}});
  const Json place{{"workspacePath", workspace.string()}, {"clientId", "broken"}};
  EXPECT_TRUE(daemon->answer(daemon->call("create_acp_flow_session", place)).find("error"));
  create();
  EXPECT_EQ(daemon->event("agentic://session-created")["sessionId"], chat);
}

TEST_F(StubAgentTest, TakesPromptsFromTheQueue) {
  begin("sleep 1\nsay first");
  // Arrives while the first turn sleeps, so it has to wait. Nothing here begins it; the second
  // end() shows that the daemon did. To "history" the stub answers with the prompts it was given
  // earlier.
  daemon->result("brask_turn_enqueue_or_steer", request({{"content", "history"}}));
  EXPECT_EQ(end(), "first");
  EXPECT_THAT(end(), EndsWith("\nsleep 1\nsay first"));  // after what every agent is told
}

TEST_F(StubAgentTest, FindsAProjectAgainThatNobodyHasOpenedSinceItWasRenamed) {
  daemon->result("open_workspace", {{"path", workspace.string()}});
  begin("say first");
  EXPECT_EQ(end(), "first");
  // Only the directory gets the new name. The variable workspace, and so request(), goes on with
  // the old path, and the daemon has to find out where the project is now.
  const std::filesystem::path now = workspace.string() + " there";
  std::filesystem::rename(workspace, now);
  daemon->result("brask_turn_enqueue_or_steer",
                 request({{"content", "write late.txt x\nsay second"}}));
  EXPECT_THAT(end(), EndsWith("second"));
  EXPECT_EQ(read_file(now / "late.txt"), "x");
}

TEST_F(StubAgentTest, LetsPromptsWaitForTheTurnOfAnotherDaemon) {
  // A second daemon on the same places, so both know the same chat.
  RunningDaemon other(places());
  begin("sleep 600");
  const Json prompt = request({{"content", "say second"}});
  EXPECT_EQ(other.result("brask_turn_enqueue_or_steer", prompt)["status"], "pending");
  // The turn would sleep for ten minutes, and SIGKILL leaves its daemon no chance to end it or to
  // hand over the prompt. The other daemon has to notice by itself and run what waits.
  kill(daemon->id(), SIGKILL);
  EXPECT_EQ(other.event("agentic://dialog-turn-completed")["finalText"], "second");
}

TEST_F(StubAgentTest, ObeysAnotherWindow) {
  RunningDaemon other(places());
  const std::string turn = begin("sleep 600\nwrite late.txt x");
  const Json second = request({{"turnId", "second"}, {"userInput", "say Me too"}});
  // The turn runs in the first daemon, yet the second one must know of it and refuse to start
  // another in the same chat.
  EXPECT_THAT(write_json(other.answer(other.call("start_acp_dialog_turn", second))["error"]),
              HasSubstr("still executing"));
  other.result("cancel_acp_dialog_turn", request({{"turnId", turn}}));
  // Heard by the daemon that runs the turn, though the other one was told to cancel it.
  EXPECT_EQ(daemon->event("agentic://dialog-turn-cancelled")["turnId"], turn);

  // Begun anew so that the chat is deleted in the middle of a turn, again from the other window.
  begin("sleep 600\nwrite late.txt x");
  other.result("delete_acp_flow_session", request({}));
  EXPECT_EQ(daemon->event("agentic://session-deleted")["sessionId"], chat);
  EXPECT_FALSE(daemon->result("list_sessions", place()).array()->size() > 1);
}

TEST_F(StubAgentTest, KeepsTheModelThatAnotherWindowHasChosenMeanwhile) {
  RunningDaemon other(places());
  // The question holds the turn open, so the model is changed while it runs. The end of the turn
  // mustn't bring back the model it began with, and both daemons are asked about that.
  begin("ask make\nsay Done");
  other.result("set_acp_session_model", request({{"modelId", "vendor/big"}}));
  allow_next();
  end();
  for (RunningDaemon* window : {&*daemon, &other}) {
    EXPECT_EQ(window->result("get_acp_session_options", request({}))["currentModelId"],
              "vendor/big");
  }
}

TEST_F(StubAgentTest, SeesTheImagesOfPromptsThatWaited) {
  std::ofstream(workspace / "a.png") << "an image";
  // The path is relative, and a.png lies in the workspace, so it is found from there.
  const auto prompt = [&](const char* path) {
    const Json image{{"id", "a"}, {"mime_type", "image/png"}, {"image_path", path}};
    return request({{"content", "context"}, {"imageContexts", JsonArray{image}}});
  };
  // A missing image is reported when the prompt is queued, not only when its turn comes.
  const Json refused =
      daemon->answer(daemon->call("brask_turn_enqueue_or_steer", prompt("gone.png")));
  EXPECT_THAT(write_json(refused["error"]), HasSubstr("Failed to read ACP image"));
  begin("sleep 1\nsay first");
  daemon->result("brask_turn_enqueue_or_steer", prompt("a.png"));
  EXPECT_EQ(end(), "first");
  EXPECT_EQ(end(), "context\n(image)");
}

TEST_F(StubAgentTest, LosesNothingThatWasShown) {
  begin("say one");
  EXPECT_EQ(end(), "one");
  // The sleep leaves the turn unfinished after "half" has been said.
  begin("say half\nsleep 60");
  // Kills the daemon only once the text has been shown, since what was shown is what has to
  // survive.
  while (daemon->event("agentic://text-chunk")["text"] != "half") {
  }
  kill(daemon->id(), SIGKILL);
  start();
  begin("history\ncontext");  // which doesn't tell the agent again what it has heard
  // "history" gives the earlier prompts joined by " | ", here "say one | say half\nsleep 60".
  // "context" gives the prompt of this turn, "history\ncontext", and follows without a break. Had
  // the daemon told the old prompts again, they would stand in that last part.
  EXPECT_THAT(end(), EndsWith("\nsay one | say half\nsleep 60history\ncontext"));
  const std::string view = write_json(daemon->result("restore_session_view", request({})));
  EXPECT_THAT(view, HasSubstr(R"("content":"half")"));
  Json options = daemon->result("get_acp_session_options", request({}));
  EXPECT_EQ(options["currentModelId"], "small");
  EXPECT_FALSE(options.find("agentDisconnected"));
  daemon->result("stop_acp_client", {{"clientId", client}});
  // With observeOnly the question doesn't bring the stopped agent back: its model is still known,
  // and agentDisconnected tells that it isn't running.
  options = daemon->result("get_acp_session_options", request({{"observeOnly", true}}));
  EXPECT_EQ(options["currentModelId"], "small");
  EXPECT_EQ(options["agentDisconnected"], true);
}

TEST_F(StubAgentTest, WorksWhereNobodyLooks) {
  // The engine names the client after "acp:". No chat of the fixture is involved, and nobody
  // answers a question, so the command must run without one.
  const Json worker =
      daemon->result("brask_worker_start", {{"prompt", "run echo x > a.txt\nsay All done"},
                                            {"workspaceRoot", workspace.string()},
                                            {"engine", "acp:stub"}});
  for (;;) {
    const Json now = daemon->event("brask://worker-updated");
    // A failed worker would not complete any more, so it ends the test here and shows its last
    // state instead of waiting on.
    ASSERT_NE(now["status"], "failed") << write_json(now);
    if (now["status"] != "completed") continue;
    EXPECT_EQ(now["lastReport"], "All done");
    break;
  }
  EXPECT_EQ(read_file(workspace / "a.txt"), "x\n");
}

TEST_F(StubAgentTest, MayDoNoMoreWhereNobodyLooks) {
  // Neither mode may lead to a question, as nobody would answer it. The command and the tool of
  // the daemon are both refused, and the worker still gets to its end.
  for (const char* mode : {"read_only", "reject_once"}) {
    daemon->result("set_config", {{"path", "acp_clients.stub.permissionMode"}, {"value", mode}});
    const Json worker = daemon->result(
        "brask_worker_start",
        {{"prompt", "run touch a.txt\ntool item_add {\"title\": \"Paint\"}\nsay All done"},
         {"workspaceRoot", workspace.string()},
         {"engine", "acp:stub"}});
    while (daemon->event("brask://worker-updated")["status"] != "completed") {
    }
    const Json read = daemon->result("brask_worker_read", {{"workerId", worker["id"]}});
    EXPECT_THAT(write_json(read), HasSubstr("only reads"));
    EXPECT_FALSE(std::filesystem::exists(workspace / "a.txt")) << mode;
    EXPECT_EQ(daemon->result("brask_item_list", place()), JsonArray()) << mode;
  }
}

TEST_F(StubAgentTest, MayDoAfterARestartWhatItMightBefore) {
  daemon->result("set_session_permission_mode", request({{"mode", "read_only"}}));
  start();
  begin("run touch a.txt\nask ls\nsay .");
  // The texts of a turn are joined: "yes" from the ask step and "." from the last one. There is no
  // allow_next(), so in this mode the ls was let through unasked while the touch was refused.
  EXPECT_EQ(end(), "yes.");
  EXPECT_FALSE(std::filesystem::exists(workspace / "a.txt"));

  // What can't be read might have forbidden anything.
  spoil_permission_mode();
  // The running daemon still has the mode in memory, so this turn works. Only the one started next
  // has to read it.
  begin("say known");
  EXPECT_EQ(end(), "known");
  start();
  // Sent without begin(), which would count the expected error as a failure.
  const Json turn = request({{"turnId", "last"}, {"userInput", "say unknown"}});
  EXPECT_THAT(write_json(daemon->answer(daemon->call("start_acp_dialog_turn", turn))["error"]),
              HasSubstr("Unknown persisted ACP session permission"));
}

TEST_F(StubAgentTest, GoesByWhatTheUserHasSetUp) {
  // Asks the daemon each time, as the status changes during the test. A client that isn't listed
  // gives an empty Json, so a check on it fails without reading past the end of the array.
  const auto listed = [&](const char* id = "stub") {
    const Json clients = daemon->result("get_acp_clients", {});
    const auto found =
        std::ranges::find_if(*clients.array(), [&](const Json& it) { return it["id"] == id; });
    return found == clients.array()->end() ? Json() : *found;
  };
  begin("say one");
  EXPECT_EQ(end(), "one");
  EXPECT_EQ(listed()["status"], "running");
  EXPECT_EQ(listed()["toolName"], "acp__stub__prompt");

  daemon->result("set_acp_client_subagent_config",
                 {{"clientId", "stub"}, {"enabled", true}, {"bestFor", " tests "}});
  // The blanks around the text are cut off, and the change doesn't stop the running agent.
  EXPECT_EQ(listed()["subagent"]["bestFor"], "tests");
  EXPECT_EQ(listed()["status"], "running");
  const Json models = daemon->result("get_acp_client_models", {{"clientId", "stub"}});
  EXPECT_EQ(models.array()->size(), 2u);

  std::string settings(daemon->result("load_acp_json_config", {}).text().value());
  // The line with "env" is part of the search so that an "enabled" followed by anything else isn't
  // taken.
  const std::string on = "\"enabled\": true,\n      \"env\"";
  const std::size_t at = settings.find(on);
  ASSERT_NE(at, settings.npos) << settings;
  // The quoted key, the colon and the blank are 11 characters, so at + 11 is where "true" begins,
  // and its 4 characters become "false".
  daemon->result("save_acp_json_config", {{"jsonConfig", settings.replace(at + 11, 4, "false")}});
  // Switching the client off has stopped its agent, yet the models it once named are still known.
  EXPECT_EQ(listed()["status"], "configured");
  EXPECT_EQ(daemon->result("get_acp_client_models", {{"clientId", "stub"}}), models);

  const Json probes = daemon->result("probe_acp_client_requirements", {});
  const auto stub =
      std::ranges::find_if(*probes.array(), [](const Json& it) { return it["id"] == "stub"; });
  ASSERT_NE(stub, probes.array()->end());
  // Nobody waits long for a program that only says its version, also on a busy machine.
  EXPECT_THAT(write_json((*stub)["tool"]),
              testing::AnyOf(HasSubstr("Python 3"), HasSubstr("Timed out after 3s")));

  // One that never says that it's there.
  const std::string agent = test_file("stand_ins/agent/agent.py");
  // This agent leaves "initialize" unanswered. Its diary is the sign that the process runs, which
  // the loop below waits for.
  const JsonArray mute = {agent, "--mute", "initialize", "--diary", (files / "diary").string()};
  const Json slow = {{"command", "python3"}, {"args", mute}};
  daemon->result("set_config", {{"path", "acp_clients"}, {"value", {{"mute", slow}}}});
  // Only sends the call and keeps its id. The answer can't come while the agent is mute, so it is
  // read after the stop, which has to end the waiting start with an error.
  const std::string starting = daemon->call("start_acp_client", {{"clientId", "mute"}});
  while (!std::filesystem::exists(files / "diary")) sleep_for(std::chrono::milliseconds(20));
  EXPECT_EQ(listed("mute")["status"], "starting");
  daemon->result("stop_acp_client", {{"clientId", "mute"}});
  EXPECT_TRUE(daemon->answer(starting).find("error"));
}

TEST_F(StubAgentTest, WorksWithTheAccountThatTheUserHasChosen) {
  const auto agy = files / "agy";
  // The script gives up unless it finds the key in its environment, so the chat below works only
  // if the daemon hands the chosen key to the program.
  std::ofstream(agy) << "#!/bin/sh\n[ \"$GEMINI_API_KEY\" = key-of-mine ] || exit 1\n"
                     << "exec python3 " << test_file("stand_ins/agent/agent.py")
                     << " --name 'Antigravity ACP Server'\n";
  std::filesystem::permissions(agy, std::filesystem::perms::owner_all);
  daemon->result("save_acp_json_config",
                 {{"jsonConfig", write_json({{"antigravity", {{"command", agy.string()}}}})}});
  EXPECT_EQ(daemon->result("brask_agy_auth_status", {})["status"], "signed_out");
  const Json list = daemon->result("brask_agy_auth_set_api_key", {{"apiKey", "key-of-mine"}});
  EXPECT_EQ(list["status"], "signed_in");
  EXPECT_THAT(write_json(list), testing::Not(HasSubstr("key-of-mine")));
  client = "antigravity";
  create();
  begin("say Hello");
  EXPECT_EQ(end(), "Hello");
  const auto models = [&] {
    return daemon->result("get_acp_client_models", {{"clientId", client}}).array()->size();
  };
  EXPECT_EQ(models(), 2u);
  daemon->result("brask_agy_auth_set_api_key", {{"apiKey", "another-key"}});
  EXPECT_EQ(models(), 0u);  // nobody knows what that one may use
  // The id was kept while the first key was active. Going back to that account brings back its two
  // models without another chat.
  daemon->result("brask_agy_auth_switch_account", {{"accountId", list["activeAccountId"]}});
  EXPECT_EQ(models(), 2u);
}

TEST_F(StubAgentTest, UsesTheToolsOfTheDaemon) {
  client = "codex";  // a kind that also finds them by its environment
  daemon->result("save_acp_json_config",
                 {{"jsonConfig",
                   write_json({{"codex",
                                {{"command", "python3"},
                                 {"args", JsonArray{test_file("stand_ins/agent/agent.py")}}}}})}});
  create();
  // The line break stands in an ordinary string, since a raw one would keep the backslash and the
  // n. Adding an item isn't asked about, so the one allow_next() is for the echo.
  begin(R"(tool item_add {"title": "Paint the gate"})"
        "\nrun echo $BRASK_MCP_TRANSPORT $BRASK_MCP_HARNESS > found");
  allow_next();
  EXPECT_THAT(end(), HasSubstr("Paint the gate"));
  const Json items = daemon->result("brask_item_list", place());
  ASSERT_EQ(items.array()->size(), 1u);
  // The call didn't name a workspace; the daemon took it from the chat.
  EXPECT_EQ((*items.array())[0]["workspacePath"], workspace.string());
  EXPECT_EQ(read_file(workspace / "found"), "http codex\n");

  // What may do anything is asked about like a command of the agent's own.
  const auto job = [](const std::string& command) {
    return R"(tool job_start {"title": "x", "wakeOnComplete": false, "command": ")" + command +
           "\"}";
  };
  begin(job("touch a.txt"));
  // Read here rather than by allow_next(), as the test looks at the question and says no.
  const Json asked = daemon->event("backend-event-acppermissionrequest");
  EXPECT_THAT(write_json(asked), HasSubstr("touch a.txt"));
  daemon->call("submit_acp_permission_response",
               {{"permissionId", asked["permissionId"]}, {"approve", false}});
  EXPECT_THAT(end(), HasSubstr("hasn't allowed"));
  begin(job("touch b.txt"));
  allow_next();
  EXPECT_THAT(end(), HasSubstr("touch b.txt"));

  // In this mode that holds for whatever does more than read.
  daemon->result("set_session_permission_mode", request({{"mode", "smart"}}));
  // Three steps but two questions: ls only reads and passes, while the job and the touch are asked
  // about.
  begin("run ls\n" + job("touch c.txt") + "\nrun touch d.txt");
  allow_next();
  allow_next();
  end();
  EXPECT_TRUE(std::filesystem::exists(workspace / "d.txt"));
  EXPECT_FALSE(std::filesystem::exists(workspace / "a.txt"));

  daemon->result("set_session_permission_mode", request({{"mode", "read_only"}}));
  begin(
      "tool item_list {}\n"
      R"(tool item_add {"title": "Varnish"})");
  // Both steps answer in one text: the list is still shown, and the addition is refused, so one
  // item remains.
  EXPECT_THAT(end(), AllOf(HasSubstr("Paint the gate"), HasSubstr("only reads")));
  EXPECT_EQ(daemon->result("brask_item_list", place()).array()->size(), 1u);
}

// The model of the other chat is on this machine, and the agent's service isn't.
TEST_F(StubAgentTest, HearsFromTheChiefWhatMayLeaveThisMachine) {
  const char* const tool = "super_agent_distill_cooldown";
  const auto signal = [](const char* from, const char* title) -> Json {
    const Json one = {{"category", "decision"}, {"title", title}, {"summary", title}};
    return {{"assistantId", "ann"},
            {"sessionId", from},
            {"watermarkSeq", 1},
            {"signals", JsonArray{one}}};
  };
  // The first title comes from the agent's own chat, so it may be told to it again. The other one,
  // about the queen, comes through the fixture's chat with the local model.
  begin(std::string("tool ") + tool + " " + write_json(signal("a", "Tea at four")));
  allow_next();
  EXPECT_THAT(end(), HasSubstr("Tea at four"));
  // Written without request(), which would put in the id of the agent's chat.
  daemon->result("set_session_permission_mode", {{"sessionId", session}, {"mode", "full_access"}});
  const Json call = {{"name", tool}, {"arguments", signal("b", "Tea for the queen")}};
  model.reply(tool_call("c1", "CallDeferredTool", call));
  model.reply(text({"Done"}));
  ask("Remember the queen");
  EXPECT_EQ(ChatTest::final_text(), "Done");
  const Json order = {{"name", "super_agent_dispatch"},
                      {"arguments",
                       {{"leadAssistantId", "ann"},
                        {"title", "Paint the queen"},
                        {"templateIds", JsonArray{"researcher"}}}}};
  // From here the chat and the worker it dispatches both use the model, so each reply comes with a
  // text that belongs to one of them.
  model.reply(tool_call("c2", "CallDeferredTool", order), "Have her painted");
  model.reply(text({"Done"}), "Have her painted");
  model.reply(stall(), "Paint the queen");
  ask("Have her painted");
  EXPECT_EQ(ChatTest::final_text(), "Done");
  const Json workers = daemon->result("brask_super_agent_list_workers", JsonObject());
  // A second way by which the queen could get into an overview, besides the title and the order.
  daemon->result("brask_super_agent_record_handoff",
                 {{"workerId", workers.array()->front()["id"]},
                  {"summary", "Painted"},
                  {"suggestCrossAssistant", "Order a crown for the queen"}});

  // Both titles match "Tea", but only one result is wanted. What must stay here has to be left out
  // before the limit applies, or it could take the only place.
  for (const char* question : {R"(tool super_agent_chief_search {"query": "Tea", "limit": 1})",
                               "tool super_agent_overview {}"}) {
    begin(question);
    EXPECT_THAT(end(), AllOf(HasSubstr("Tea at four"), Not(HasSubstr("queen"))));
  }
  // Asked by the window itself, the same overview does name the queen. So she was held back above
  // and not merely missing.
  const Json all = daemon->result("brask_super_agent_overview", JsonObject());
  EXPECT_THAT(write_json(all["recentTimeline"]), HasSubstr("queen"));
  EXPECT_THAT(write_json(all["activeAlerts"]), HasSubstr("crown for the queen"));
}

// Its program has no way to forget.
TEST_F(StubAgentTest, ForgetsWhatTheUserTakesBack) {
  ASSERT_EQ(std::system(("git init -q " + workspace.string()).c_str()), 0);
  begin("write a.txt one\nsay one");
  EXPECT_EQ(end(), "one");
  // The id of the turn to go back to. The state before it is what returns: a.txt holds "one"
  // again, and b.txt, which this turn made, is gone.
  const std::string second = begin("write a.txt two\nwrite b.txt two\nsay two");
  EXPECT_EQ(end(), "two");
  const Json done = daemon->result(
      "rewind_session_to_turn",
      request({{"targetTurnId", second}, {"workspaceScope", "conversationAndWorkspace"}}));
  EXPECT_EQ(done["status"], "completed") << write_json(done);
  EXPECT_EQ(read_file(workspace / "a.txt"), "one");
  EXPECT_FALSE(std::filesystem::exists(workspace / "b.txt"));
  // The agent gets a turn first, in which it can be told what is left of the chat, because
  // "history" only gives prompts from before its own turn.
  begin("say Hi");
  end();
  begin("history");
  const std::string known = end();
  EXPECT_THAT(known, HasSubstr("write a.txt one"));
  EXPECT_THAT(known, testing::Not(HasSubstr("say two")));
}

// Nobody is asked about its commands, so nothing is kept between his save and theirs.
TEST_F(StubAgentTest, NamesWhatTheUserMayHaveSavedRightBeforeItsCommands) {
  ASSERT_EQ(std::system(("git init -q " + workspace.string()).c_str()), 0);
  // Appends, so a file with "old\n" becomes "old\nhis\n", and a missing one is created.
  const auto save = [&](const char* name, const char* text) {
    std::ofstream(workspace / name, std::ios::app) << text;
  };
  for (const char* name : {"notes", "gone"}) save(name, "old\n");
  // The first command waits for a file named go, which holds the second one back until the user
  // has saved.
  const std::string turn = begin(
      "say go\nrun! until [ -e go ]; do sleep 0.1; done\n"
      "run! echo agent >> notes; rm gone; echo new > made");
  while (daemon->event("agentic://text-chunk")["text"] != "go") {
  }
  // The file go comes last, since it releases the agent's command; both other files have been
  // saved by then.
  for (const char* name : {"notes", "gone", "go"}) save(name, "his\n");
  end();
  const Json done = daemon->result(
      "rewind_session_to_turn",
      request({{"targetTurnId", turn}, {"workspaceScope", "conversationAndWorkspace"}}));
  const std::string left = write_json(done["unrestoredReasons"]);
  // The file comes back as "old\n", without the line the user had just added, so it must be named
  // to him.
  EXPECT_THAT(left, HasSubstr("gone"));
  EXPECT_THAT(left + write_json(done["perhapsYours"]), HasSubstr("notes"));
  // On a busy machine the command comes so late that his save stands by itself, and stays.
  if (left.find("notes") != left.npos) return;
  for (const char* name : {"notes", "gone"}) EXPECT_EQ(read_file(workspace / name), "old\n");
  EXPECT_FALSE(std::filesystem::exists(workspace / "made"));
}

// The agent has written each file before anybody hears of it, and says no more than which it was.
TEST_F(StubAgentTest, CanBeRefusedWithoutGit) {
  const auto file = [&](int i) { return workspace / ("f" + std::to_string(i)); };
  std::string prompt;
  for (int i = 0; i < 10; ++i) {
    // Even numbers exist beforehand and odd ones don't, so the rollback has to bring back old text
    // and also remove new files.
    if (i % 2 == 0) std::ofstream(file(i)) << "old";
    prompt += "write! f" + std::to_string(i) + " new\n";
  }
  for (const char* name : {"removed", "overwritten"}) std::ofstream(workspace / name) << "old";
  begin(prompt + "run! rm removed; echo new > overwritten");
  end();
  daemon->result("rollback_session", request({}));
  for (const char* name : {"removed", "overwritten"}) EXPECT_EQ(read_file(workspace / name), "old");
  for (int i = 0; i < 10; ++i) {
    // f0 must hold "old" again, while f1 must be missing, which reads as "none". An empty file
    // left behind would not pass for a missing one.
    EXPECT_EQ(read_file(file(i)).value_or("none"), i % 2 == 0 ? "old" : "none") << i;
  }
}

// The turn keeps what files are like up to its last moment.
TEST_F(StubAgentTest, LeavesNothingOfFilesInADeletedChat) {
  ASSERT_EQ(std::system(("git init -q " + workspace.string()).c_str()), 0);
  // Lists what is left of checkpoints in the daemon's data. Of the refs only regular files count,
  // so empty directories may stay; under turn_checkpoints/ whatever is there counts.
  const auto checkpoints = [&] {
    std::string all;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(files / "data")) {
      const std::string path = entry.path();
      const bool is_left = path.find("/refs/brask/") != path.npos && entry.is_regular_file();
      if (is_left || path.find("turn_checkpoints/") != path.npos) all += path + "\n";
    }
    return all;
  };
  // The chat is deleted once in the middle of a turn and once after its end; an empty rest means
  // the turn finishes.
  for (const char* rest : {"\nsleep 600", ""}) {
    begin(std::string("write keys.txt secret\nsay one") + rest);
    while (daemon->event("agentic://text-chunk")["text"] != "one") {
    }
    if (!*rest) end();
    // Makes sure that there was something to delete, or the check after it would prove nothing.
    EXPECT_NE(checkpoints(), "");
    daemon->result("delete_session", request({}));
    // A turn that is being stopped may still write, so half a second passes before the second
    // look.
    sleep_for(std::chrono::milliseconds(500));
    EXPECT_EQ(checkpoints(), "") << rest;
    create();
  }
}

TEST_F(StubAgentTest, AnswersForAnAssistantThatIsToUseIt) {
  const Json assistant = daemon->result("create_assistant_workspace", {{"name", "Ada"}});
  // The client and the model are set on the assistant only; the session created next names neither
  // and has to take them from there.
  daemon->result("update_workspace_info", {{"workspaceId", assistant["id"]},
                                           {"harnessType", "stub"},
                                           {"harnessModelId", "vendor/big"}});
  const Json created = daemon->result(
      "create_session",
      {{"workspaceId", assistant["id"]},
       {"workspacePath", assistant["rootPath"]},
       {"executionTarget", {{"kind", "existingWorktree"}, {"rootPath", workspace.string()}}}});
  EXPECT_EQ(created["agentType"], "acp:stub");
  EXPECT_EQ(created["modelId"], "vendor/big");
  // From here request() and end() work on this session instead of the one from the constructor.
  chat = created["sessionId"].text().value();
  begin("run touch here.txt\nsay Done");
  allow_next();
  EXPECT_EQ(end(), "Done");
  EXPECT_TRUE(std::filesystem::exists(workspace / "here.txt"));
  EXPECT_EQ(created["sessionName"], "New Session");  // until somebody says something
  const Json view = daemon->result("restore_session_view", request({}));
  EXPECT_THAT(write_json(view["session"]), HasSubstr("run touch here.txt"));
  EXPECT_EQ(daemon->result("get_acp_session_options", request({}))["currentModelId"], "vendor/big");
  // The stub answers "told" with "yes" if it was given the text that follows. The id must
  // therefore have reached it along with the prompts.
  begin("told leadAssistantId=\"" + std::string(assistant["assistantId"].text().value()) + "\"");
  EXPECT_EQ(end(), "yes");
  // The backtick stays open because this is only the beginning of a longer passage.
  begin("told `job_start` MCP tool with `sessionId=\"" + chat);
  EXPECT_EQ(end(), "yes");
}

TEST_F(StubAgentTest, IsTheAssistantThatTheUserMeans) {
  const Json ada = daemon->result("create_assistant_workspace", {{"name", "Ada"}});
  // Sends its own request, as begin() has no place for an assistant, and returns the answer so
  // that an error can be checked. The text also serves as the turn's id, so it must differ each
  // time.
  const auto ask = [&](const Json& assistant, const std::string& text) {
    return daemon->answer(
        daemon->call("start_acp_dialog_turn",
                     request({{"turnId", text}, {"userInput", text}, {"assistantId", assistant}})));
  };
  EXPECT_EQ(ask("bob", "say one")["error"]["message"], "Unknown assistant workspace: bob");
  ask(ada["id"], "say one");
  EXPECT_EQ(end(), "one");
  ask(ada["id"], "told assistant inside `" + std::string(ada["rootPath"].text().value()));
  EXPECT_EQ(end(), "yes");
}

TEST_F(StubAgentTest, WorksOnAnotherMachine) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can make a machine with other files";
  const auto theirs = files / "theirs";
  std::filesystem::create_directory(theirs);
  // Stands for a machine that has the directory theirs at the path of the workspace. Both sides
  // thus use the same path for different files.
  TestMachine machine(theirs, workspace);
  start();
  connect(*daemon, machine);
  // Does what request() does, plus the details of the connection. It doesn't add the chat, which
  // the first call has yet to create.
  const auto there = [&](Json more) {
    more.set("clientId", client);
    more.set("workspaceId", "remote-ws-1");
    more.set("workspacePath", workspace.string());
    more.set("remoteConnectionId", "c1");
    more.set("remoteSshHost", "127.0.0.1");
    return more;
  };
  chat = daemon->result("create_acp_flow_session", there(JsonObject()))["sessionId"].text().value();
  daemon->result("start_acp_dialog_turn",
                 there({{"sessionId", chat},
                        {"turnId", "there"},
                        {"userInput", "run pwd > where.txt\nwrite a.txt one\nsay one"}}));
  allow_next();
  EXPECT_EQ(end(), "one");
  // The command saw the path of the workspace, yet the file lies in theirs. With the local
  // workspace still empty, nothing ran on the wrong side.
  EXPECT_EQ(read_file(theirs / "where.txt"), workspace.string() + "\n");
  EXPECT_EQ(read_file(theirs / "a.txt"), "one");
  EXPECT_TRUE(std::filesystem::is_empty(workspace));
}

TEST_F(ExternalAgentTest, CorvaleWorksInAChat) {
  create();
  // Queued before the turn begins: the first reply calls the tool, and the second comes once the
  // model has been given its result. The pieces "Done" and "." arrive as one text.
  model.reply(
      tool_call("call_1", "bash", {{"command", "echo x > a.txt"}, {"description", "Write"}}));
  model.reply(text({"Done", "."}));
  begin("Write a file");
  allow_next();
  EXPECT_EQ(end(), "Done.");
  EXPECT_EQ(read_file(workspace / "a.txt"), "x\n");
  const Json view = daemon->result("restore_session_view", request({}));
  EXPECT_THAT(write_json(view), HasSubstr("Write a file"));

  // What the user has forbidden since then holds, whatever he had allowed.
  const Json chosen = daemon->answer(
      daemon->call("set_acp_session_config_option",
                   request({{"configId", "permission_policy"},
                            {"value", {{"type", "select"}, {"value", "auto_approve"}}}})));
  ASSERT_TRUE(chosen.find("result")) << write_json(chosen);
  // The policy chosen above approves by itself, so no question comes in either round. Each round
  // touches a file named after its mode, and only the one for full_access may exist.
  for (const char* mode : {"full_access", "read_only"}) {
    daemon->result("set_session_permission_mode", request({{"mode", mode}}));
    model.reply(tool_call(mode, "bash",
                          {{"command", std::string("touch ") + mode}, {"description", "Write"}}));
    model.reply(text({"Done."}));
    begin("Write");
    EXPECT_EQ(end(), "Done.");
  }
  EXPECT_TRUE(std::filesystem::exists(workspace / "full_access"));
  EXPECT_FALSE(std::filesystem::exists(workspace / "read_only"));

  // The next process goes on where this one was.
  daemon.reset();
  start();
  // Takes the requests so far off the list: two for the first turn and two for each of the two
  // modes make six. The next one is then that of the new process, which must contain the first
  // prompt.
  for (int i = 0; i < 6; ++i) model.request();
  model.reply(text({"Yes."}));
  begin("Still there?");
  EXPECT_EQ(end(), "Yes.");
  EXPECT_THAT(write_json(model.request().body()), HasSubstr("Write a file"));
}

}  // namespace
}  // namespace brask
