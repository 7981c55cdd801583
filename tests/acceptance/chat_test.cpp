// Conversations with an agent, as the application holds them.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <csignal>
#include <fstream>

#include "base/files/read_file.h"
#include "base/process/run.h"
#include "chat_fixture.h"

namespace brask {
namespace {

using std::chrono::seconds;
using testing::ElementsAre;
using testing::HasSubstr;

TEST_F(ChatTest, ReadsAsksEditsAndRemembers) {
  write("notes.txt", "one\ntwo\n");
  model.reply(tool_call("call_1", "Read", {{"path", "notes.txt"}}));
  model.reply(tool_call("call_2", "Edit",
                        {{"path", "notes.txt"}, {"old_string", "two"}, {"new_string", "three"}}));
  model.reply(text({"Chan", "ged."}));

  const std::string turn = ask("Change two to three");
  EXPECT_EQ(daemon->event("agentic://dialog-turn-started")["userInput"], "Change two to three");
  const Json request = daemon->event("agentic://tool-confirmation-required");
  EXPECT_EQ(request["toolName"], "Edit");
  EXPECT_EQ(read_file(workspace / "notes.txt"), "one\ntwo\n");
  allow("call_2");
  EXPECT_EQ(shown_until("agentic://dialog-turn-completed"), "Changed.");
  EXPECT_EQ(read_file(workspace / "notes.txt"), "one\nthree\n");

  model.request();
  EXPECT_THAT(messages(model.request()).back(), HasSubstr("2: two"));

  // The application keeps what it has shown.
  daemon->result("save_session_turn",
                 {{"workspacePath", workspace.string()},
                  {"turnData",
                   {{"sessionId", session},
                    {"turnId", turn},
                    {"turnIndex", 0},
                    {"status", "completed"},
                    {"userMessage", {{"id", "u1"}, {"content", "Change two to three"}}},
                    {"modelRounds", JsonArray()}}}});

  // It dies while a command runs.
  model.reply(tool_call("call_3", "ExecCommand",
                        {{"command", "touch started; sleep 60"}, {"description", "Wait"}}));
  ask("Now wait");
  daemon->event("agentic://tool-confirmation-required");
  allow("call_3");
  while (!std::filesystem::exists(workspace / "started")) sleep_for(std::chrono::milliseconds(5));
  ::kill(daemon->id(), SIGKILL);
  daemon->wait();
  start();

  const Json restored = daemon->result("restore_session_with_turns", {{"sessionId", session}});
  ASSERT_EQ(restored["turns"].array()->size(), 1u);
  EXPECT_EQ((*restored["turns"].array())[0]["userMessage"]["content"], "Change two to three");

  model.reply(text({"Here."}));
  const std::size_t before = model.requests();
  ask("Still there?");
  EXPECT_EQ(shown_until("agentic://dialog-turn-completed"), "Here.");
  ServedRequest last = model.request();
  while (model.requests() > before && messages(last).back() != "user: Still there?") {
    last = model.request();
  }
  const auto history = messages(last);
  ASSERT_EQ(history.size(), 11u);
  EXPECT_EQ(history[1], "user: Change two to three");
  EXPECT_EQ(history[6], "assistant: Changed.");
  EXPECT_EQ(history[7], "user: Now wait");
  EXPECT_THAT(history[9], HasSubstr("tool: [harness] this tool may have run"));
}

TEST_F(ChatTest, ShowsTheTextAsItComesAndOnceAfterFailures) {
  model.reply(status(503));
  model.reply(event_stream().delta({{"content", "Half an ans"}}).reset());
  model.reply(event_stream()
                  .delta({{"content", "Whole"}})
                  .pause(seconds(1))
                  .delta({{"content", " answer"}})
                  .finish("stop"));
  ask("Say something");
  while (daemon->event("agentic://text-chunk")["text"] != "Whole") {
  }
  const auto seen = Clock::now();
  EXPECT_LT(seen - model.written("Whole"), std::chrono::milliseconds(500));
  const Json completed = daemon->event("agentic://dialog-turn-completed");
  EXPECT_EQ(completed["finalText"], "Whole answer");
}

// A window that opens while the model speaks: what has been said comes with the session,
// what it misses then is caught up with, and from there on it listens. Meanwhile the next turn
// begins, which has waited.
TEST_F(ChatTest, ASecondWindowJoinsInTheMiddleOfATurn) {
  std::string whole;
  const auto count = [&](int from, int to, int pause_at) {
    ScriptedReply reply = event_stream();
    for (int i = from; i < to; ++i) {
      const std::string piece = std::to_string(i) + " ";
      whole += piece;
      // Long enough for the window to be there by then.
      reply.delta({{"content", piece}}).pause(std::chrono::milliseconds(i == pause_at ? 1000 : 3));
    }
    model.reply(reply.finish("stop").end());
  };
  count(0, 60, 40);
  count(60, 150, 100);
  const std::string turn = ask("Count");
  ask("Go on");
  while (daemon->event("agentic://text-chunk")["text"] != "20 ") {
  }

  std::string shown;
  const auto show = [&](const Json& name, const Json& payload) {
    if (name == "agentic://text-chunk") shown += payload["text"].text().value();
    if (name == "agentic://dialog-turn-started") shown += "[";
    if (name == "agentic://dialog-turn-completed") shown += "]";
  };
  const auto show_all = [&](const Json& events) {
    for (const Json& event : *events.array()) show(event["eventName"], event["payload"]);
  };
  const Json view = daemon->result("restore_session_view", {{"sessionId", session}});
  EXPECT_EQ(view["session"]["state"],
            "Processing { current_turn_id: \"" + turn + "\", phase: Starting }");
  const Json& running = view["runtimeEventSnapshot"];
  EXPECT_EQ(running["activeTurnId"], turn);
  show_all(running["events"]);
  EXPECT_THAT(shown, testing::StartsWith("[0 1 2 "));

  while (daemon->event("agentic://text-chunk")["text"] != "80 ") {
  }
  const std::string request = daemon->call(
      "load_session_event_backfill",
      {{"sessionId", session}, {"streamId", running["streamId"]}, {"cursor", running["cursor"]}});
  std::vector<Json> heard;  // before the answer, and maybe part of it
  Json line = daemon->next();
  for (; line["id"].text() != request; line = daemon->next()) heard.push_back(line["params"]);
  const Json delta = line["result"];
  ASSERT_EQ(delta["kind"], "delta");
  show_all(delta["events"]);

  while (heard.empty() || heard.back()["event"] != "agentic://dialog-turn-completed") {
    heard.push_back(daemon->next()["params"]);
  }
  for (const Json& event : heard) {
    const Json& payload = event["payload"];
    const auto cursor = payload["__marivexRuntimeEventCursor"].natural();
    if (cursor > delta["cursor"].natural()) show(event["event"], payload);
  }
  whole.insert(whole.find("60 "), "][");
  EXPECT_EQ(shown, "[" + whole + "]");
}

// It goes on with a summary, also after a restart.
TEST_F(ChatTest, AConversationOutgrowsItsModel) {
  use_model(16'000);
  const auto message = [](int number) {
    return "message " + std::to_string(number) + " " + std::string(12'000, 'x');
  };
  const auto answer = [](const char* text, std::uint64_t tokens_so_far) {
    const Json usage = {{"prompt_tokens", tokens_so_far}, {"completion_tokens", 5}};
    return event_stream().delta({{"content", text}}).finish("stop", usage).end();
  };
  const auto say = [&](int number) {
    ask(message(number));
    daemon->event("agentic://dialog-turn-completed");
  };
  model.reply(text({"One."}));
  say(1);
  model.reply(answer("Two.", 9'000));
  say(2);
  model.reply(text({"THE ", "SUMMARY"}));
  model.reply(text({"Three."}));
  ask(message(3));
  const Json compression = daemon->event("agentic://context-compression-completed");
  EXPECT_EQ(compression["trigger"], "threshold");
  EXPECT_EQ(compression["summaryContent"], "THE SUMMARY");
  EXPECT_EQ(shown_until("agentic://dialog-turn-completed"), "Three.");

  start();
  model.reply(answer("Four.", 12'000));
  say(4);
  for (int i = 0; i < 2; ++i) model.request();
  EXPECT_THAT(messages(model.request()).back(), HasSubstr("[User]: message 1 "));
  model.request();
  const auto history = messages(model.request());
  ASSERT_EQ(history.size(), 7u);
  EXPECT_THAT(history[1], HasSubstr("<summary>\nTHE SUMMARY\n</summary>"));
  EXPECT_EQ(history[2], "user: " + message(2));
  EXPECT_EQ(history[5], "assistant: Three.");

  // The user may ask for it as well.
  const Json wish = {{"sessionId", session}, {"turnId", "compact-1"}};
  model.reply(text({"NEW SUMMARY"}));
  daemon->call("compact_session", wish);
  EXPECT_EQ(daemon->event("agentic://dialog-turn-started")["userInput"], "/compact");
  EXPECT_EQ(daemon->event("agentic://context-compression-completed")["compressionCount"], 2);
  daemon->event("agentic://dialog-turn-completed");
  start();
  EXPECT_EQ(daemon->result("compact_session", wish)["alreadyApplied"], true);
}

// Whatever has happened to the history: another branch, another model, a summary, a crash.
TEST_F(ChatTest, ARequestCarriesExactlyTheChosenBranch) {
  Json models = daemon->result("get_config", {{"path", "ai.models"}});
  Json second = models.array()->front();
  second["id"] = "m2";
  second["model_name"] = "writer-1";
  models.array()->push_back(second);
  daemon->result("set_config", {{"path", "ai.models"}, {"value", models}});
  const Json here = {{"sessionId", session}};
  // Long enough to be worth a summary.
  const auto message = [](const std::string& text) { return text + std::string(3000, '.'); };
  const Json usage = {{"prompt_tokens", 6000}, {"completion_tokens", 5}};
  const auto say = [&](const std::string& text) {
    model.reply(event_stream().delta({{"content", "About " + text}}).finish("stop", usage).end());
    ask(message(text));
    daemon->event("agentic://dialog-turn-completed");
    const ServedRequest request = model.request();
    EXPECT_EQ(request.body()["model"], text < "c" ? "coder-2" : "writer-1");
    std::string all;
    for (std::string line : messages(request)) {
      if (line.starts_with("system")) continue;
      if (const auto summary = line.find("<summary>\n"); summary != line.npos) {
        line = "summary: " + line.substr(summary + 10, line.find("\n</summary>") - summary - 10);
      }
      all += line.substr(line.find(": ") + 2, line.find('.') - line.find(": ") - 2) + ", ";
    }
    return all;
  };
  const auto leaf = [&] {
    const Json tree = daemon->result("brask_kernel_get_tree", here);
    for (const Json& node : *tree.array()) {
      if (node["isActiveLeaf"] == true) return std::string(*node["id"].text());
    }
    return std::string();
  };
  const auto go_to = [&](const std::string& entry) {
    const Json place = {{"sessionId", session}, {"targetEntryId", entry}};
    EXPECT_EQ(daemon->result("brask_kernel_switch_branch", place)["activeLeafId"], entry);
  };
  const auto die = [&] {
    ::kill(daemon->id(), SIGKILL);
    daemon->wait();
    start();
  };

  say("a");
  const std::string after_a = leaf();
  EXPECT_EQ(say("b"), "a, About a, b, ");
  const std::string after_b = leaf();
  go_to(after_a);
  EXPECT_EQ(daemon->result("update_session_model",
                           {{"sessionId", session}, {"modelId", "m2"}})["modelId"],
            "m2");
  EXPECT_EQ(say("c"), "a, About a, c, ");
  EXPECT_EQ(say("d"), "a, About a, c, About c, d, ");

  model.reply(text({"SUMMARY"}));
  daemon->call("compact_session", here);
  EXPECT_EQ(daemon->event("agentic://context-compression-completed")["summaryContent"], "SUMMARY");
  daemon->event("agentic://dialog-turn-completed");
  model.request();
  const std::string after_d = leaf();
  die();
  const std::string shortened = say("e");
  EXPECT_THAT(shortened, testing::StartsWith("SUMMARY, "));
  EXPECT_THAT(shortened, testing::EndsWith("d, About d, e, "));
  EXPECT_THAT(shortened, testing::Not(HasSubstr("b, ")));

  go_to(after_b);
  die();
  EXPECT_EQ(say("f"), "a, About a, b, About b, f, ");
  go_to(after_d);
  EXPECT_EQ(say("g"), shortened.substr(0, shortened.size() - 3) + "g, ");
}

TEST_F(ChatTest, GoesOnFromAnEarlierPointInAnotherMode) {
  for (const char* said : {"one", "two"}) {
    model.reply(text({"Yes."}));
    ask(said);
    daemon->event("agentic://dialog-turn-completed");
    model.request();
  }
  const Json here = {{"sessionId", session}};
  std::string first_answer;
  const Json tree = daemon->result("brask_kernel_get_tree", here);
  for (const Json& node : *tree.array()) {
    if (first_answer.empty() && node["preview"] == "Yes.") first_answer = *node["id"].text();
  }
  Json there = {{"sessionId", session}, {"targetEntryId", first_answer}};
  there["branchSummary"] = "It was about two.";
  EXPECT_NE(daemon->result("brask_kernel_switch_branch", there)["activeLeafId"], first_answer);
  EXPECT_EQ(daemon->result("update_session_mode",
                           {{"sessionId", session}, {"modeId", "Architect"}})["presetId"],
            "plan");

  start();
  EXPECT_EQ((*daemon->result("brask_kernel_list_sessions").array())[0]["sessionId"], session);
  model.reply(text({"Yes."}));
  ask("three");
  const ServedRequest request = model.request();
  EXPECT_THAT(
      messages(request),
      ElementsAre(HasSubstr("You are Brask running in `plan`"), "user: one", "assistant: Yes.",
                  "user: [branch summary]\nIt was about two.", "user: three"));
  std::string tools;
  const Json body = request.body();
  for (const Json& tool : *body["tools"].array()) {
    tools.append(*tool["function"]["name"].text()).append(" ");
  }
  EXPECT_THAT(tools, HasSubstr("SavePlan"));
  EXPECT_THAT(tools, testing::Not(HasSubstr("Edit")));
}

TEST_F(ChatTest, StaysInItsModeUntilAnotherIsAskedFor) {
  const Json here = {{"sessionId", session}, {"workspacePath", workspace.string()}};
  const auto with = [&](Json::Members more) {
    Json request = here;
    for (const auto& [name, value] : more) request[name] = value;
    return request;
  };
  const auto mode_after = [&](const char* command, const Json& request) {
    model.reply(text({"Yes."}));
    daemon->result(command, request);
    daemon->event("agentic://dialog-turn-completed");
    const std::string told = messages(model.request())[0];
    const std::size_t begin = told.find("in `") + 4;
    return told.substr(begin, told.find('`', begin) - begin);
  };
  daemon->result("brask_kernel_open_session", with({{"presetId", "plan"}}));
  EXPECT_EQ(mode_after("brask_kernel_submit_turn", {{"sessionId", session}, {"text", "a"}}),
            "plan");
  // That is what the application says of any session.
  const Json standard = with({{"userInput", "b"}, {"agentType", "Standard"}});
  EXPECT_EQ(mode_after("start_dialog_turn", standard), "plan");
  const Json review = with({{"userInput", "c"}, {"agentType", "review"}});
  EXPECT_EQ(mode_after("start_dialog_turn", review), "review");
  EXPECT_EQ(daemon->result("brask_kernel_open_session", with({{"presetId", "plan"}}))["presetId"],
            "plan");
  EXPECT_EQ(mode_after("start_dialog_turn", with({{"userInput", "d"}})), "plan");
}

TEST_F(ChatTest, WorksOnUntilItsGoalIsReached) {
  daemon->result("update_session_mode", {{"sessionId", session}, {"modeId", "goal"}});
  model.reply(
      tool_call("call_1", "ConfigureAutopilotGoal",
                {{"goal", "Tea"}, {"milestones", JsonArray{{{"id", "m1"}, {"title", "Boil"}}}}}));
  model.reply(text({"Shall I go on?"}));
  model.reply(tool_call("call_2", "UpdateAutopilotMilestone", {{"id", "m1"}, {"status", "done"}}));
  model.reply(text({"Done."}));
  ask("Make tea");
  EXPECT_EQ(daemon->event("agentic://dialog-turn-completed")["finalText"], "Done.");
  for (int at = 0; at < 2; ++at) model.request();
  EXPECT_THAT(messages(model.request()).back(), HasSubstr("user: [Autopilot round 1/24]"));
}

TEST_F(ChatTest, LetsAModelEditItsOwnMemory) {
  daemon->result("update_session_mode", {{"sessionId", session}, {"modeId", "corvale"}});
  daemon->result("set_session_permission_mode", {{"sessionId", session}, {"mode", "full_access"}});
  const std::string transcript = files / "data/kernel_sessions" / session / "transcript.json";
  const auto shell = [&](const char* id, const std::string& command) {
    return tool_call(id, "bash", {{"command", command}, {"description", "Edit my memory"}});
  };
  const auto tell = [&](const std::string& text) {
    ask(text);
    daemon->event("agentic://dialog-turn-completed");
  };
  model.reply(text({"I will remember the old word."}));
  tell("The word is cucumber");
  const ServedRequest first = model.request();
  EXPECT_THAT(messages(first)[0], HasSubstr("Your editable context is stored in " + transcript));
  EXPECT_EQ(first.body()["tools"].array()->size(), 1u);

  model.reply(
      shell("call_1", "sed -i 's/is [a-z]*ber/is SECRET/; s/old word/new word/' " + transcript));
  model.reply(shell("call_2", "echo '{\"items\": []}' > " + transcript));
  model.reply(shell("call_3", "echo '{\"items\": [{\"role\": \"tool\"}]}' > " + transcript));
  model.reply(text({"Done."}));
  tell("Forget it");
  model.request();
  const auto edited = messages(model.request());
  EXPECT_EQ(edited[1], "user: The word is SECRET");
  EXPECT_EQ(edited[2], "assistant: I will remember the new word.");
  EXPECT_THAT(edited.back(), HasSubstr("user: [harness] turn 2 | context "));
  const auto refused = messages(model.request());
  EXPECT_EQ(refused[1], edited[1]);
  EXPECT_THAT(refused.back(), HasSubstr("(`items` array cannot be empty)"));
  EXPECT_THAT(messages(model.request()).back(),
              HasSubstr("(item[0] `role=tool` message is missing `tool_call_id`)"));

  daemon->close_input();
  daemon->wait();
  start();
  model.reply(text({"No."}));
  tell("Do you remember?");
  const ServedRequest last = model.request();
  EXPECT_EQ(messages(last)[1], edited[1]);
  EXPECT_THAT(last.bytes, testing::Not(HasSubstr("cucumber")));
}

TEST_F(ChatTest, HandsTasksToOtherAgents) {
  const auto spawn = [](const char* prompt, bool background) {
    return Json{
        {"name", "AgentSpawn"},
        {"arguments", {{"agent", "Explore"}, {"prompt", prompt}, {"background", background}}}};
  };
  model.reply(tool_calls({{"call_1", "CallDeferredTool", spawn("Where is tea?", false)},
                          {"call_2", "CallDeferredTool", spawn("Where is milk?", true)}}));
  // Only they are told it as such; in the first agent's requests it stands in a call.
  model.reply(text({"In the box."}), R"("content":"Where is tea?")");
  model.reply(text({"In the fridge."}), R"("content":"Where is milk?")");
  model.reply(text({"Looking."}));
  ask("Make tea");
  const Json helper = daemon->event("agentic://subagent-session-linked");
  EXPECT_EQ(helper["parentSessionId"], session);
  const Json begun = daemon->event("agentic://dialog-turn-started");
  EXPECT_EQ(begun["subagentParentInfo"]["sessionId"], session);
  EXPECT_EQ(final_text(), "Looking.");
  std::string told;
  while (told.find("Started background subagent") == told.npos) {
    told.clear();
    for (const std::string& message : messages(model.request())) told += message;
  }
  EXPECT_THAT(told, HasSubstr("[Subagent Explore | status=completed"));
  EXPECT_THAT(told, HasSubstr("In the box."));

  // What works in the background is there for later turns, also in another mode.
  const std::size_t begin = told.find("bg_");
  model.reply(
      tool_call("call_3", "CallDeferredTool",
                {{"name", "AgentWait"}, {"arguments", {{"task_id", told.substr(begin, 35)}}}}));
  model.reply(text({"Done."}));
  daemon->result("update_session_mode", {{"sessionId", session}, {"modeId", "plan"}});
  ask("And milk?");
  EXPECT_EQ(final_text(), "Done.");
  while (told.find("In the fridge.") == told.npos) {
    told.clear();
    for (const std::string& message : messages(model.request())) told += message;
  }

  // What they used is their session's: two requests of each turn, and one of each agent.
  const auto requests = [&] {
    const Json used = daemon->result("get_session_token_usage", {{"sessionId", session}});
    return used["totalRequests"].natural().value_or(0);
  };
  while (requests() < 6) sleep_for(std::chrono::milliseconds(5));
}

TEST_F(ChatTest, RemembersFromOneSessionToTheNext) {
  model.reply(tool_call(
      "call_1", "CallDeferredTool",
      {{"name", "memory_remember"}, {"arguments", {{"text", "We deploy the shop on Fridays."}}}}));
  model.reply(text({"Noted."}));
  ask("Remember when we deploy");
  daemon->event("agentic://tool-confirmation-required");
  allow("call_1");
  EXPECT_EQ(daemon->event("agentic://dialog-turn-completed")["finalText"], "Noted.");
  for (int at = 0; at < 2; ++at) model.request();
  EXPECT_THAT(*read_file(workspace / ".brask/memory/MEMORY.md"), HasSubstr("on Fridays. <!--"));

  start();
  session = *daemon->result("create_session", {{"workspacePath", workspace.string()}})["sessionId"]
                 .text();
  model.reply(text({"On Fridays."}));
  ask("When is the next one?");
  daemon->event("agentic://dialog-turn-completed");
  EXPECT_THAT(messages(model.request()).back(), HasSubstr("We deploy the shop on Fridays."));
}

TEST_F(ChatTest, TwoDaemonsHoldOneConversation) {
  const std::map<std::string, std::string> places = {{"BRASK_DATA_DIR", files / "data"},
                                                     {"BRASK_HOME_DIR", files / "home"}};
  RunningDaemon other(places);
  std::vector<std::string> expected;
  for (int turn = 0; turn < 5; ++turn) {
    const std::string said = "message " + std::to_string(turn);
    expected.push_back("user: " + said);
    RunningDaemon& one = turn % 2 == 0 ? *daemon : other;
    model.reply(text({"Yes."}));
    one.result(
        "start_dialog_turn",
        {{"sessionId", session}, {"userInput", said}, {"workspacePath", workspace.string()}});
    EXPECT_EQ(one.event("agentic://dialog-turn-completed")["finalText"], "Yes.");
    const auto seen = messages(model.request());
    EXPECT_THAT(std::vector(seen.begin() + 1, seen.end()), testing::ElementsAreArray(expected));
    expected.push_back("assistant: Yes.");
  }
}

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

TEST_F(ChatTest, LosesNoMessageThatItHasAccepted) {
  model.reply(stall());
  for (const char* text : {"one", "two", "three"}) ask(text);
  ::kill(daemon->id(), SIGKILL);
  daemon->wait();
  start();
  const std::size_t before = model.requests();
  for (std::size_t at = 0; at < before; ++at) model.request();
  model.reply(text({"Here."}));
  ask("four");
  const auto seen = messages(model.request());
  EXPECT_THAT(std::vector(seen.begin() + 1, seen.end()),
              ElementsAre("user: one", "user: two", "user: three", "user: four"));
}

// A chat may come from another version, or from a copy, and then there are only its turns.
TEST_F(ChatTest, KnowsStoredChatsAndForgetsDeletedOnes) {
  const Json place = {{"sessionId", session}, {"workspacePath", workspace.string()}};
  daemon->result("save_session_turn",
                 {{"workspacePath", workspace.string()},
                  {"turnData",
                   {{"sessionId", session},
                    {"turnId", "old"},
                    {"turnIndex", 0},
                    {"status", "completed"},
                    {"userMessage", {{"id", "u1"}, {"content", "The secret word is PLUMTREE"}}},
                    {"modelRounds", JsonArray()}}}});
  model.reply(text({"PLUMTREE"}));
  ask("What is it?");
  EXPECT_EQ(daemon->event("agentic://dialog-turn-started")["turnIndex"], 1);
  daemon->event("agentic://dialog-turn-completed");
  EXPECT_THAT(messages(model.request()),
              ElementsAre(testing::_, "user: The secret word is PLUMTREE", "user: What is it?"));

  daemon->result("delete_session", place);
  const auto left = run({.program = "grep", .arguments = {"-rl", "PLUMTREE", files.path()}});
  EXPECT_EQ(left.text, "");
  model.reply(text({"No idea."}));
  ask("What was it?");
  daemon->event("agentic://dialog-turn-completed");
  EXPECT_EQ(messages(model.request()).size(), 2u);
}

TEST_F(ChatTest, AnAssistantKnowsWhoItIs) {
  const Json assistant = daemon->result("create_assistant_workspace", {{"name", "Ada"}});
  const Json place = {{"workspaceId", assistant["id"]}};
  session = daemon->result("create_session", place)["sessionId"].text().value();
  model.reply(text({"Hello."}));
  daemon->result("start_dialog_turn", {{"sessionId", session},
                                       {"turnId", "t"},
                                       {"userInput", "Hi"},
                                       {"workspaceId", assistant["id"]}});
  EXPECT_EQ(shown_until("agentic://dialog-turn-completed"), "Hello.");
  EXPECT_THAT(messages(model.request())[0],
              testing::AllOf(HasSubstr("<persona_file name=\"SOUL.md\""),
                             HasSubstr("assistant inside `" +
                                       std::string(*assistant["rootPath"].text()) + "`")));
}

// A cancel ends a turn within a second, whatever it waits for.
struct CancelTest : ChatTest {
  void cancels(const std::string& turn) {
    const auto start = Clock::now();
    const std::string id =
        daemon->call("cancel_dialog_turn", {{"sessionId", session}, {"dialogTurnId", turn}});
    // The answer and the event come in any order.
    for (bool answered = false, told = false; !answered || !told;) {
      const Json line = daemon->next();
      ASSERT_FALSE(line.is_null());
      if (line["id"].text() == id) {
        EXPECT_EQ(line["result"]["status"], "cancelled");
        answered = true;
      }
      if (line["params"]["event"] == "agentic://dialog-turn-cancelled") {
        EXPECT_EQ(line["params"]["payload"]["turnId"].text(), turn);
        told = true;
      }
    }
    EXPECT_LT(Clock::now() - start, seconds(1));
    EXPECT_NE(daemon->result("cancel_dialog_turn",
                             {{"sessionId", session}, {"dialogTurnId", turn}})["status"],
              "cancelled");
  }
};

TEST_F(CancelTest, OfAModelThatSaysNothing) {
  model.reply(stall());
  const std::string turn = ask("Hello?");
  const int connection = model.request().connection;
  cancels(turn);
  model.hung_up(connection);
}

TEST_F(CancelTest, OfAPermissionThatNobodyGives) {
  model.reply(tool_call("call_1", "Write", {{"path", "a.txt"}, {"content", "x"}}));
  const std::string turn = ask("Write a file");
  daemon->event("agentic://tool-confirmation-required");
  // A window that opens now can ask as well.
  const Json waiting = daemon->result("get_session_interaction_snapshot", {{"sessionId", session}});
  ASSERT_EQ(waiting["permissions"]["requests"].array()->size(), 1u);
  EXPECT_EQ((*waiting["permissions"]["requests"].array())[0]["toolCallId"], "call_1");
  cancels(turn);
  EXPECT_EQ(daemon->result("get_pending_permission_requests"), JsonArray());
  EXPECT_FALSE(std::filesystem::exists(workspace / "a.txt"));
}

TEST_F(CancelTest, OfACommandWithChildren) {
  // An odd number, so that nobody else's sleep is found.
  model.reply(tool_call("call_1", "ExecCommand",
                        {{"command", "(sleep 61.37 & sleep 61.37) & touch started; sleep 61.37"},
                         {"description", "Sleep"}}));
  const std::string turn = ask("Sleep");
  daemon->event("agentic://tool-confirmation-required");
  allow("call_1");
  while (!std::filesystem::exists(workspace / "started")) sleep_for(std::chrono::milliseconds(5));
  cancels(turn);
  EXPECT_FALSE(run({.program = "pgrep", .arguments = {"-f", "sleep 61.37"}}).status.success());
}

TEST_F(ChatTest, ASessionThatMayOnlyReadStaysSoAfterARestart) {
  daemon->result(
      "set_session_permission_mode",
      {{"sessionId", session}, {"workspacePath", workspace.string()}, {"mode", "read_only"}});
  start();
  model.reply(tool_call("call_1", "Write", {{"path", "a.txt"}, {"content", "x"}}));
  model.reply(text({"I can't."}));
  ask("Write a file");
  EXPECT_EQ(shown_until("agentic://dialog-turn-completed"), "I can't.");
  EXPECT_FALSE(std::filesystem::exists(workspace / "a.txt"));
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

TEST_F(ChatTest, DeletingASessionEndsItFirst) {
  model.reply(tool_call("call_1", "Write", {{"path", "a.txt"}, {"content", "x"}}));
  ask("Write a file");
  daemon->event("agentic://tool-confirmation-required");
  daemon->call("delete_session", {{"sessionId", session}});
  daemon->event("agentic://dialog-turn-cancelled");
  daemon->event("agentic://session-deleted");
  EXPECT_EQ(daemon->result("restore_session_view", {{"sessionId", session}}), Json());
  EXPECT_EQ(daemon->result("cancel_session", {{"sessionId", session}})["cancelled"], false);
}

TEST_F(CancelTest, OfAllThatWaits) {
  model.reply(stall());
  ask("First");
  const std::string second = ask("Second");
  model.request();
  EXPECT_EQ(
      daemon->answer(daemon->call("compact_session", {{"sessionId", session}}))["error"]["message"],
      "Session is busy; cannot compact during another operation");
  cancels(second);
  ask("Third");
  daemon->call("cancel_session", {{"sessionId", session}});
  daemon->event("agentic://dialog-turn-cancelled");
  daemon->event("agentic://dialog-turn-cancelled");
  EXPECT_EQ(model.requests(), 1u);
}

TEST_F(ChatTest, WorksAsTheUserHasSetItUp) {
  std::filesystem::create_directories(workspace / ".claude/skills/tea");
  write(".claude/skills/tea/SKILL.md", "---\nname: tea\ndescription: makes tea\n---\nBoil water.");
  const auto create = [&](const Json& agent) { daemon->result("create_custom_agent", agent); };
  create({{"kind", "mode"},
          {"id", "Debug"},
          {"name", "Debugger"},
          {"description", "finds out why"},
          {"prompt", "You never guess."}});
  create({{"kind", "subagent"},
          {"id", "Scout"},
          {"name", "Scout"},
          {"description", "looks around"},
          {"prompt", "You only look around."}});
  daemon->result("update_session_mode", {{"sessionId", session}, {"modeId", "Debug"}});

  const auto call = [](const char* id, const char* tool, const Json& arguments) {
    return ScriptedCall{id, "CallDeferredTool", {{"name", tool}, {"arguments", arguments}}};
  };
  model.reply(tool_calls({call("call_1", "LoadSkill", {{"name", "tea"}}),
                          call("call_2", "AgentSpawn", {{"agent", "Scout"}, {"prompt", "Look"}})}));
  model.reply(text({"Nothing there."}));
  model.reply(text({"Done."}));
  ask("Make tea");
  EXPECT_EQ(final_text(), "Done.");
  const auto asked = [&] {
    std::string all;
    for (const std::string& message : messages(model.request())) all += message + "\n";
    return all;
  };
  const std::string first = asked();
  EXPECT_THAT(first, HasSubstr("You never guess."));
  EXPECT_THAT(first, HasSubstr("- tea: makes tea"));
  EXPECT_THAT(asked(), HasSubstr("You only look around."));
  EXPECT_THAT(asked(), HasSubstr("Boil water."));
}

TEST_F(ChatTest, ShowsWhatAgentsChangeAndTakesItBack) {
  write("edited", "one\ntwo\n");
  write("deleted", "old\n");
  model.reply(
      tool_calls({{"c1", "Edit", {{"path", "edited"}, {"old_string", "two"}, {"new_string", "2"}}},
                  {"c2", "Write", {{"path", "created"}, {"content", "new\n"}}},
                  {"c3", "Delete", {{"path", "deleted"}}}}));
  model.reply(text({"Done."}));
  ask("Change something");
  for (const char* call : {"c1", "c2", "c3"}) {
    daemon->event("agentic://tool-confirmation-required");
    allow(call);
  }
  shown_until("agentic://dialog-turn-completed");

  const auto about = [&](const std::string& name) {
    return Json{{"sessionId", session},
                {"workspacePath", workspace.string()},
                {"filePath", (std::filesystem::canonical(workspace) / name).string()}};
  };
  const Json files = daemon->result("get_session_files", about(""));
  EXPECT_EQ(files, (JsonArray{about("created")["filePath"], about("deleted")["filePath"],
                              about("edited")["filePath"]}));
  const Json diff = daemon->result("get_file_diff", about("edited"));
  EXPECT_EQ(diff["original_content"], "one\ntwo\n");
  EXPECT_EQ(diff["modified_content"], "one\n2\n");

  write("created", "the user's\n");
  for (const char* name : {"edited", "deleted", "created"}) {
    daemon->result("reject_file", about(name));
  }
  EXPECT_EQ(read_file(workspace / "edited"), "one\ntwo\n");
  EXPECT_EQ(read_file(workspace / "deleted"), "old\n");
  EXPECT_EQ(read_file(workspace / "created"), "the user's\n");
  EXPECT_EQ(daemon->result("get_session_files", about("")),
            JsonArray{about("created")["filePath"]});
}

}  // namespace
}  // namespace brask
