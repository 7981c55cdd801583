// Conversations with an agent, as the application holds them.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <csignal>

#include "base/files/read_file.h"
#include "base/process/run.h"
#include "chat_fixture.h"
#include "saved_turn.h"

namespace brask {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Two lives of one daemon. The first reads and edits a file and is killed during a command; the
// second must rebuild the conversation from the turn that the application saved and from what the
// engine kept itself.
TEST_F(ChatTest, ReadsAsksEditsAndRemembers) {
  write("notes.txt", "one\ntwo\n");
  // Replies are scripted ahead and used up one for each request: this turn takes three, for the
  // Read call, the Edit call and the closing text.
  model.reply(tool_call("call_1", "Read", {{"path", "notes.txt"}}));
  model.reply(tool_call("call_2", "Edit",
                        {{"path", "notes.txt"}, {"old_string", "two"}, {"new_string", "three"}}));
  model.reply(text({"Chan", "ged."}));

  const std::string turn = ask("Change two to three");
  EXPECT_EQ(daemon->event("agentic://dialog-turn-started")["userInput"], "Change two to three");
  // The first confirmation asked for is the one for Edit, so Read has run without any. The file
  // must stay as it was until the call is allowed.
  const Json request = daemon->event("agentic://tool-confirmation-required");
  EXPECT_EQ(request["toolName"], "Edit");
  EXPECT_EQ(read_file(workspace / "notes.txt"), "one\ntwo\n");
  allow("call_2");
  // The text was sent in two pieces, "Chan" and "ged.", and is joined here from what was shown.
  EXPECT_EQ(shown_until("agentic://dialog-turn-completed"), "Changed.");
  EXPECT_EQ(read_file(workspace / "notes.txt"), "one\nthree\n");

  // The first request held only the question and is dropped. The second ends with the result of
  // Read, whose lines are numbered, so "two" stands there as "2: two".
  model.request();
  EXPECT_THAT(messages(model.request()).back(), HasSubstr("2: two"));

  // The application keeps what it has shown.
  daemon->result("save_session_turn",
                 {{"workspacePath", workspace.string()},
                  {"turnData", saved_turn(session, turn, 0, "Change two to three")}});

  // It dies while a command runs.
  model.reply(tool_call("call_3", "ExecCommand",
                        {{"command", "touch started; sleep 60"}, {"description", "Wait"}}));
  ask("Now wait");
  daemon->event("agentic://tool-confirmation-required");
  allow("call_3");
  while (!std::filesystem::exists(workspace / "started")) sleep_for(std::chrono::milliseconds(5));
  ::kill(daemon->id(), SIGKILL);
  // The killed process has to be gone before the next one starts, or two daemons would run at
  // once.
  daemon->wait();
  start();

  const Json restored = daemon->result("restore_session_with_turns", {{"sessionId", session}});
  // One turn was saved by the application and the other never was, so a count of 2 shows that both
  // sources are merged without doubling the first.
  ASSERT_EQ(restored["turns"].array()->size(), 2u);
  EXPECT_EQ((*restored["turns"].array())[0]["userMessage"]["content"], "Change two to three");
  // This one only the engine knows.
  const Json& cut = (*restored["turns"].array())[1];
  EXPECT_EQ(cut["userMessage"]["content"], "Now wait");
  // The command was cut off by the kill, so its turn must not come back as running or completed.
  EXPECT_EQ(cut["status"], "cancelled");

  model.reply(text({"Here."}));
  const std::size_t before = model.requests();
  ask("Still there?");
  EXPECT_EQ(shown_until("agentic://dialog-turn-completed"), "Here.");
  ServedRequest last = model.request();
  // Requests of the earlier turns that nobody has taken come out first. They are passed over until
  // the one that ends with the new question.
  while (model.requests() > before && messages(last).back() != "user: Still there?") {
    last = model.request();
  }
  const auto history = messages(last);
  // Eleven messages: the instructions at 0, the first question at 1, Read and its result at 2 and
  // 3, Edit and its result at 4 and 5, "Changed." at 6, "Now wait" at 7, the command and its
  // result at 8 and 9, the new question at 10.
  ASSERT_EQ(history.size(), 11u);
  EXPECT_EQ(history[1], "user: Change two to three");
  EXPECT_EQ(history[6], "assistant: Changed.");
  EXPECT_EQ(history[7], "user: Now wait");
  // The command never returned a result, yet its call stands in the history. A note takes the
  // place of the result and tells the model that the command may have had effects.
  EXPECT_THAT(history[9], HasSubstr("tool: [harness] this tool may have run"));
}

// Three attempts for one question: a refusal with status 503, a stream that breaks off after some
// text, and one that succeeds. The user sends nothing again in between.
TEST_F(ChatTest, ShowsTheTextAsItComesAndOnceAfterFailures) {
  model.reply(status(503));
  model.reply(event_stream().delta({{"content", "Half an ans"}}).reset());
  model.reply(event_stream()
                  .delta({{"content", "Whole"}})
                  .wait()
                  .delta({{"content", " answer"}})
                  .finish("stop"));
  ask("Say something");
  // Passes over chunks of the broken attempt, such as "Half an ans". The last reply is still held
  // behind "Whole", so getting this chunk now proves that text is shown before the answer is
  // complete.
  while (daemon->event("agentic://text-chunk")["text"] != "Whole") {
  }
  model.go_on();
  const Json completed = daemon->event("agentic://dialog-turn-completed");
  // The text of the broken attempt must not be left in front of the answer.
  EXPECT_EQ(completed["finalText"], "Whole answer");
}

// A window that opens while the model speaks: what has been said comes with the session,
// what it misses then is caught up with, and from there on it listens. Meanwhile the next turn
// begins, which has waited.
TEST_F(ChatTest, ASecondWindowJoinsInTheMiddleOfATurn) {
  std::string whole;
  // Scripts one reply that counts in pieces from `from` up to but not including `to`, and holds it
  // behind the piece `wait_behind` until go_on() is called. All pieces are also gathered in
  // `whole`, for comparison at the end.
  const auto count = [&](int from, int to, int wait_behind) {
    ScriptedReply reply = event_stream();
    for (int i = from; i < to; ++i) {
      const std::string piece = std::to_string(i) + " ";
      whole += piece;
      reply.delta({{"content", piece}}).pause(std::chrono::milliseconds(3));
      if (i == wait_behind) reply.wait();  // until the window has looked
    }
    model.reply(reply.finish("stop").end());
  };
  // The first reply says 0 to 59 and stops behind 40, the second says 60 to 149 and stops behind
  // 100. The stops make sure that the window looks while a turn is still running, however fast the
  // machine is.
  count(0, 60, 40);
  count(60, 150, 100);
  const std::string turn = ask("Count");
  // Sent while the first turn still runs, so it has to wait; its start then falls into the stretch
  // that the window must catch up with.
  ask("Go on");
  // At "20 " the first reply has begun but cannot be over, as it is held behind 40.
  while (daemon->event("agentic://text-chunk")["text"] != "20 ") {
  }

  std::string shown;
  // Writes down what a window would display: text as it is, "[" for the start of a turn and "]"
  // for its end. A lost, doubled or misplaced event therefore changes the string. Other events
  // leave no mark.
  const auto show = [&](const Json& name, const Json& payload) {
    if (name == "agentic://text-chunk") shown += payload["text"].text().value();
    if (name == "agentic://dialog-turn-started") shown += "[";
    if (name == "agentic://dialog-turn-completed") shown += "]";
  };
  const auto show_all = [&](const Json& events) {
    // Stored events carry their name under "eventName", while live ones carry it under "event".
    for (const Json& event : *events.array()) show(event["eventName"], event["payload"]);
  };
  const Json view = daemon->result("restore_session_view", {{"sessionId", session}});
  EXPECT_EQ(view["session"]["state"],
            "Processing { current_turn_id: \"" + turn + "\", phase: Starting }");
  const Json& running = view["runtimeEventSnapshot"];
  EXPECT_EQ(running["activeTurnId"], turn);
  show_all(running["events"]);
  // The snapshot must reach back to the start of the turn, not just to the moment when the window
  // opened.
  EXPECT_THAT(shown, testing::StartsWith("[0 1 2 "));
  model.go_on();

  // "80 " belongs to the second reply, so by now the first turn has ended and the next has begun.
  // The window has seen none of this and must get it from the backfill.
  while (daemon->event("agentic://text-chunk")["text"] != "80 ") {
  }
  // The stream and the cursor from the snapshot say where the window stopped; the answer holds
  // what came after that, with a new cursor of its own.
  const Json delta = daemon->result(
      "load_session_event_backfill",
      {{"sessionId", session}, {"streamId", running["streamId"]}, {"cursor", running["cursor"]}});
  ASSERT_EQ(delta["kind"], "delta");
  show_all(delta["events"]);
  model.go_on();

  // What came before the answer may be part of it.
  for (bool ended = false; !ended;) {
    const Json event = daemon->next_event();
    ended = event["event"] == "agentic://dialog-turn-completed";
    const Json& payload = event["payload"];
    const auto cursor = payload["__marivexRuntimeEventCursor"].natural();
    // The backfill and the live events overlap. Only events behind the cursor of the backfill are
    // shown, or their text would appear twice. An event without a cursor compares as less and is
    // left out too.
    if (cursor > delta["cursor"].natural()) show(event["event"], payload);
  }
  // The turn changes right before 60, so the string expected is "[0 1 ... 59 ][60 ... 149 ]". The
  // first "60 " found is the right one, because the count ends before 160.
  whole.insert(whole.find("60 "), "][");
  EXPECT_EQ(shown, "[" + whole + "]");
}

TEST_F(ChatTest, StaysInItsModeUntilAnotherIsAskedFor) {
  const Json here = {{"sessionId", session}, {"workspacePath", workspace.string()}};
  // Adds fields to a copy of the common request, so that no call sees the fields of another.
  const auto with = [&](Json::Members more) {
    Json request = here;
    for (const auto& [name, value] : more) request.set(name, value);
    return request;
  };
  // Runs a whole turn and reads from the first message which mode the model was told: the word
  // between "in `" and the next backtick. Each call uses up one reply and one request, which keeps
  // the next call from reading an old one.
  const auto mode_after = [&](const char* command, const Json& request) {
    model.reply(text({"Yes."}));
    daemon->result(command, request);
    daemon->event("agentic://dialog-turn-completed");
    const std::string told = messages(model.request())[0];
    const std::size_t begin = told.find("in `") + 4;
    return told.substr(begin, told.find('`', begin) - begin);
  };
  daemon->result("brask_kernel_open_session", with({{"presetId", "plan"}}));
  // The turn itself names no mode, so it must take that of the opened session.
  EXPECT_EQ(mode_after("brask_kernel_submit_turn", {{"sessionId", session}, {"text", "a"}}),
            "plan");
  // That is what the application says of any session.
  const Json standard = with({{"userInput", "b"}, {"agentType", "Standard"}});
  // "Standard" is therefore no wish to change, and the session stays in "plan"; "review" below is
  // one and does change it.
  EXPECT_EQ(mode_after("start_dialog_turn", standard), "plan");
  const Json review = with({{"userInput", "c"}, {"agentType", "review"}});
  EXPECT_EQ(mode_after("start_dialog_turn", review), "review");
  EXPECT_EQ(daemon->result("brask_kernel_open_session", with({{"presetId", "plan"}}))["presetId"],
            "plan");
  // Without any agentType the turn keeps the mode that was set last, here by opening the session
  // again.
  EXPECT_EQ(mode_after("start_dialog_turn", with({{"userInput", "d"}})), "plan");
}

TEST_F(ChatTest, WorksOnUntilItsGoalIsReached) {
  daemon->result("update_session_mode", {{"sessionId", session}, {"modeId", "goal"}});
  model.reply(
      tool_call("call_1", "ConfigureAutopilotGoal",
                {{"goal", "Tea"}, {"milestones", JsonArray{{{"id", "m1"}, {"title", "Boil"}}}}}));
  // An answer without a tool call would normally end the turn. The milestone is still open here,
  // so the engine has to ask again by itself.
  model.reply(text({"Shall I go on?"}));
  model.reply(tool_call("call_2", "UpdateAutopilotMilestone", {{"id", "m1"}, {"status", "done"}}));
  model.reply(text({"Done."}));
  ask("Make tea");
  EXPECT_EQ(daemon->event("agentic://dialog-turn-completed")["finalText"], "Done.");
  // The first two requests led to the goal and to the question. The third is the one that the
  // engine sent on its own, and it ends with the message for round 1.
  for (int at = 0; at < 2; ++at) model.request();
  EXPECT_THAT(messages(model.request()).back(), HasSubstr("user: [Autopilot round 1/24]"));
}

TEST_F(ChatTest, HandsTasksToOtherAgents) {
  // A second model that is listed but disabled. The agents below are told to use it, which forces
  // the fallback to another model.
  Json off = model.entry(128'000);
  off.set("id", "off");
  off.set("enabled", false);
  daemon->result("set_config", {{"path", "ai.models"},
                                {"value", JsonArray{model.entry(128'000), std::move(off)}}});
  const auto spawn = [](const char* prompt, bool background) {
    return Json{{"name", "AgentSpawn"},
                {"arguments",
                 {{"agent", "Explore"},
                  {"prompt", prompt},
                  {"model_id", "off"},
                  {"background", background}}}};
  };
  // The first agent is waited for, the second works in the background. Their requests and those of
  // the parent may arrive in any order, so the agents' replies are tied to their prompts instead
  // of to their place in the queue.
  model.reply(tool_calls({{"call_1", "CallDeferredTool", spawn("Where is tea?", false)},
                          {"call_2", "CallDeferredTool", spawn("Where is milk?", true)}}));
  // Only they are told it as such; in the first agent's requests it stands in a call.
  model.reply(text({"In the box."}), R"("content":"Where is tea?")");
  model.reply(text({"In the fridge."}), R"("content":"Where is milk?")");
  model.reply(text({"Looking."}));
  ask("Make tea");
  const Json helper = daemon->event("agentic://subagent-session-linked");
  EXPECT_EQ(helper["parentSessionId"], session);
  const Json told_of = daemon->event("agentic://session-model-fallback-applied");
  EXPECT_EQ(told_of["previousModelId"], "off");
  // The change of model concerns the session of the agent and must not be reported for the parent.
  EXPECT_NE(told_of["sessionId"], session);
  const Json begun = daemon->event("agentic://dialog-turn-started");
  EXPECT_EQ(begun["subagentParentInfo"]["sessionId"], session);
  EXPECT_EQ(final_text(), "Looking.");
  std::string told;
  const auto read = [&] {  // all that the model knows with its next request
    told.clear();
    for (const std::string& message : messages(model.request())) told += message + "\n";
  };
  while (told.find("Started background subagent") == told.npos) read();
  // The same request that says the background agent has started already holds the full result of
  // the other one, as that was waited for.
  EXPECT_THAT(told, HasSubstr("[Subagent Explore | status=completed"));
  EXPECT_THAT(told, HasSubstr("In the box."));

  // What comes of work in the background is told as soon as it is there: in this turn, or with the
  // next message, also in another mode.
  daemon->result("update_session_mode", {{"sessionId", session}, {"modeId", "plan"}});
  // When the background agent finishes is not fixed, so each round asks again in a new turn until
  // its result turns up in a request.
  do {
    model.reply(text({"Done."}));
    ask("And milk?");
    EXPECT_EQ(final_text(), "Done.");
    read();
  } while (told.find("status=completed | tool_calls=0]\nIn the fridge.") == told.npos);
  // Or it is waited for, which gives it only once.
  const Json wait = {{"name", "AgentWait"},
                     {"arguments", {{"task_id", told.substr(told.find("bg_"), 35)}}}};
  // The id is cut out of the text that the model was told: 35 characters, beginning with "bg_".
  // The model has no other way to learn it.
  model.reply(tool_call("call_3", "CallDeferredTool", wait));
  model.reply(text({"Done."}));
  ask("Wait for it");
  EXPECT_EQ(final_text(), "Done.");
  while (told.find("You have been told its result already") == told.npos) read();

  // What they used is their session's: two requests of some turns, and one of each agent.
  const auto requests = [&] {
    // Counted with one round of the milk question: 2 for the tea, 1 for each of the two agents, 1
    // for the milk and 2 for the waiting make 7. More rounds only add to it, and the count may lag
    // behind, so it is polled for at least 7.
    const Json used = daemon->result("get_session_token_usage", {{"sessionId", session}});
    return used["totalRequests"].natural().value_or(0);
  };
  while (requests() < 7) sleep_for(std::chrono::milliseconds(5));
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
  // Takes the two requests of the first turn away, so that the next one read belongs to the new
  // session.
  for (int at = 0; at < 2; ++at) model.request();
  // This model is on the same machine, and what it is told stays there.
  EXPECT_EQ(read_file(workspace / ".brask/memory/MEMORY.md").value_or(""), "");

  start();
  // A new session in the same workspace has no history. What it knows of the deployment can only
  // come from memory.
  session = *daemon->result("create_session", {{"workspacePath", workspace.string()}})["sessionId"]
                 .text();
  model.reply(text({"On Fridays."}));
  ask("When is the next one?");
  daemon->event("agentic://dialog-turn-completed");
  // The remembered sentence comes along with the question itself; the model has not called a tool
  // for it.
  EXPECT_THAT(messages(model.request()).back(), HasSubstr("We deploy the shop on Fridays."));
}

TEST_F(ChatTest, TwoDaemonsHoldOneConversation) {
  // Works on the same places as the first daemon, so both share one stored session.
  RunningDaemon other(places());
  std::vector<std::string> expected;
  for (int turn = 0; turn < 5; ++turn) {
    const std::string said = "message " + std::to_string(turn);
    expected.push_back("user: " + said);
    // Turns 0, 2 and 4 go to the first daemon, 1 and 3 to the other. From turn 1 on, each must
    // therefore know an answer that the other one received.
    RunningDaemon& one = turn % 2 == 0 ? *daemon : other;
    model.reply(text({"Yes."}));
    one.result(
        "start_dialog_turn",
        {{"sessionId", session}, {"userInput", said}, {"workspacePath", workspace.string()}});
    EXPECT_EQ(one.event("agentic://dialog-turn-completed")["finalText"], "Yes.");
    const auto seen = messages(model.request());
    // The first message holds the instructions and is skipped. Turn 2, for example, must show five
    // messages: two questions with their answers and the new question.
    EXPECT_THAT(std::vector(seen.begin() + 1, seen.end()), testing::ElementsAreArray(expected));
    // Added only after the check, because the request was sent before this answer existed.
    expected.push_back("assistant: Yes.");
  }
}

TEST_F(ChatTest, LosesNoMessageThatItHasAccepted) {
  // The first question never gets an answer, so the other two pile up behind it.
  model.reply(stall());
  for (const char* text : {"one", "two", "three"}) ask(text);
  // Waits until the model has the first question. Otherwise the kill might come before the turn
  // has begun, and the harder case would go untested.
  model.request();
  ::kill(daemon->id(), SIGKILL);
  daemon->wait();
  start();
  // What has got no answer begins by itself, also where the model was thinking already.
  for (const char* reply : {"1", "2", "3"}) {
    // No question is asked in this loop: each turn that completes is one that the new daemon has
    // taken up from storage.
    model.reply(text({reply}));
    daemon->event("agentic://dialog-turn-completed");
  }
  model.reply(text({"4"}));
  ask("four");
  std::vector<std::string> seen;
  while (seen.empty() || seen.back() != "user: four") seen = messages(model.request());
  // Every message appears once, in the order in which it was sent, and each with its own answer,
  // also the one that had been sent to the model before the kill.
  EXPECT_THAT(std::vector(seen.begin() + 1, seen.end()),
              ElementsAre("user: one", "assistant: 1", "user: two", "assistant: 2", "user: three",
                          "assistant: 3", "user: four"));
}

// A chat may come from another version, or from a copy, and then there are only its turns.
TEST_F(ChatTest, KnowsStoredChatsAndForgetsDeletedOnes) {
  const Json place = {{"sessionId", session}, {"workspacePath", workspace.string()}};
  // Saves a turn that the engine has never run, as a copied chat would bring it.
  daemon->result("save_session_turn",
                 {{"workspacePath", workspace.string()},
                  {"turnData", saved_turn(session, "old", 0, "The secret word is PLUMTREE")}});
  model.reply(text({"PLUMTREE"}));
  ask("What is it?");
  // The saved turn counts as number 0, so the new one is number 1.
  EXPECT_EQ(daemon->event("agentic://dialog-turn-started")["turnIndex"], 1);
  daemon->event("agentic://dialog-turn-completed");
  // The saved turn has no answer. Its question and the new one therefore go out as one user
  // message with an empty line between them, instead of two in a row.
  EXPECT_THAT(messages(model.request()),
              ElementsAre(testing::_, "user: The secret word is PLUMTREE\n\nWhat is it?"));

  daemon->result("delete_session", place);
  // Lists each file below the test's directory that still contains the word. Empty output means
  // that neither the turn, the answer nor any index has kept it.
  const auto left = run({.program = "grep", .arguments = {"-rl", "PLUMTREE", files.path()}});
  EXPECT_EQ(left.text, "");
  // Nothing that a window still says there brings it back.
  const Json refused = daemon->answer(daemon->call(
      "start_dialog_turn",
      {{"sessionId", session}, {"userInput", "Hi"}, {"workspacePath", workspace.string()}}));
  EXPECT_EQ(refused["error"]["message"], "Session not found: '" + session + "'");
  // Creating the session expressly is allowed, even under the same id, but it must start empty:
  // the request then has two messages, the instructions and the new question.
  daemon->result("create_session", place);
  model.reply(text({"No idea."}));
  ask("What was it?");
  daemon->event("agentic://dialog-turn-completed");
  EXPECT_EQ(messages(model.request()).size(), 2u);
}

TEST_F(ChatTest, AnAssistantKnowsWhoItIs) {
  const Json assistant = daemon->result("create_assistant_workspace", {{"name", "Ada"}});
  // Only the id of the workspace is given, here and with the turn, so the engine must find the
  // directory itself.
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

  // Wraps a tool in CallDeferredTool, the way in which the model reaches tools such as LoadSkill
  // and AgentSpawn here.
  const auto call = [](const char* id, const char* tool, const Json& arguments) {
    return ScriptedCall{id, "CallDeferredTool", {{"name", tool}, {"arguments", arguments}}};
  };
  // These replies are not tied to prompts, so their order counts: this one goes to the parent,
  // "Nothing there." to Scout, and "Done." to the parent again, once both calls have results.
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
  // The requests are read in the order in which they were sent: the parent with the prompt of its
  // mode and the list of skills, then Scout with its own prompt, then the parent with the text of
  // the skill.
  const std::string first = asked();
  EXPECT_THAT(first, HasSubstr("You never guess."));
  EXPECT_THAT(first, HasSubstr("- tea: makes tea"));
  EXPECT_THAT(asked(), HasSubstr("You only look around."));
  EXPECT_THAT(asked(), HasSubstr("Boil water."));

  // A rule against reading it holds for this way as well.
  daemon->result(
      "set_config",
      {{"path", "tool_permissions.policy.rules"},
       {"value", JsonArray{{{"action", "Read"}, {"resource", "*/tea/*"}, {"effect", "deny"}}}}});
  model.reply(tool_calls({call("call_3", "LoadSkill", {{"name", "tea"}})}));
  model.reply(text({"Without tea."}));
  ask("Once more");
  EXPECT_EQ(final_text(), "Without tea.");
  model.request();
  EXPECT_THAT(messages(model.request()).back(), HasSubstr("A permission rule keeps"));
}

TEST_F(ChatTest, ShowsWhatAgentsChangeAndTakesItBack) {
  write("edited", "one\ntwo\n");
  write("deleted", "old\n");
  // One change of each kind: a file edited, one created and one deleted. Each needs its own
  // confirmation.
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

  // The path is made canonical because the engine's answers are compared with it, and a workspace
  // reached through a link would otherwise have another name.
  const auto about = [&](const std::string& name) {
    return Json{{"sessionId", session},
                {"workspacePath", workspace.string()},
                {"filePath", (std::filesystem::canonical(workspace) / name).string()}};
  };
  const Json files = daemon->result("get_session_files", about(""));
  // The files come sorted by name, not in the order of the changes, which was edited, created,
  // deleted.
  EXPECT_EQ(files, (JsonArray{about("created")["filePath"], about("deleted")["filePath"],
                              about("edited")["filePath"]}));
  const Json diff = daemon->result("get_file_diff", about("edited"));
  EXPECT_EQ(diff["original_content"], "one\ntwo\n");
  EXPECT_EQ(diff["modified_content"], "one\n2\n");

  // The user now changes the created file after the agent. Taking back the agent's work would
  // destroy the user's text.
  write("created", "the user's\n");
  for (const char* name : {"edited", "deleted", "created"}) {
    daemon->result("reject_file", about(name));
  }
  EXPECT_EQ(read_file(workspace / "edited"), "one\ntwo\n");
  EXPECT_EQ(read_file(workspace / "deleted"), "old\n");
  EXPECT_EQ(read_file(workspace / "created"), "the user's\n");
  // Files that were put back leave the list. The one that the user has changed was not taken back
  // and stays in it.
  EXPECT_EQ(daemon->result("get_session_files", about("")),
            JsonArray{about("created")["filePath"]});
}

// An agent that works among the files of its own chat may wipe them.
TEST_F(ChatTest, WorksWhereItBelongsOrNowhere) {
  // Full access lets Write run without a confirmation, which nobody here would give. The raw
  // answer is returned because the first call is meant to fail.
  const auto start_in = [&](const char* id, const Json& path) {
    daemon->result("set_session_permission_mode", {{"sessionId", id}, {"mode", "full_access"}});
    return daemon->answer(daemon->call(
        "start_dialog_turn", {{"sessionId", id}, {"userInput", "Go"}, {"workspacePath", path}}));
  };
  const std::string misspelt = files / "projcet";
  // A wrong path is refused; the directory is neither created nor replaced by another.
  EXPECT_EQ(start_in("s1", misspelt)["error"]["message"], "There is no directory " + misspelt);
  // First with a workspace, then with a null path. The same relative name is written both times,
  // so only the working directory decides where it lands.
  for (const auto& [id, path] : {std::pair("s1", Json(workspace.string())), {"s2", Json()}}) {
    model.reply(tool_call("w", "Write", {{"path", "session.jsonl"}, {"content", "x"}}));
    model.reply(text({"Done"}));
    start_in(id, path);
    daemon->event("agentic://dialog-turn-completed");
    model.request();
    // This is the request after the write. If the file had replaced the stored conversation, the
    // question would be missing from it.
    EXPECT_THAT(messages(model.request()), testing::Contains("user: Go"));
  }
  EXPECT_TRUE(std::filesystem::exists(workspace / "session.jsonl"));
  // Without a workspace the agent works in a directory "files" of its own below that of the
  // session.
  EXPECT_TRUE(std::filesystem::exists(files / "data/kernel_sessions/s2/files/session.jsonl"));
}

}  // namespace
}  // namespace brask
