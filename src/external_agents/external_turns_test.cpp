/*
 * Runs whole turns through ExternalSessions against a scripted agent and checks the answer, the
 * stored history, the events and the methods that the agent was asked for. The text of a prompt is
 * the script: each line is a command, such as "say Hello" or "sleep 60". ask() sees a turn through
 * to its end, while begin() with wait_until_asked() leaves it at a known point, where a test can
 * stop it, speak to it or restart the sessions with start(). New options count from the next
 * launch of an agent.
 */
#include <fstream>

#include "external_agents/external_sessions_test.h"
#include "sessions/store/session_write_lock.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

using ExternalTurnsTest = ExternalSessionsTest;

// The result has only the text after the last tool, "Done", while the stored turn has the texts of
// both rounds, "HelloDone".
TEST_F(ExternalTurnsTest, RunsTurnsAndKeepsThem) {
  auto heard = events.subscribe();
  EXPECT_EQ(ask("think hm\nsay Hello\nwrite a.txt one\nsay Done"), "completed: Done");
  // The agent answers with the earlier prompts that it knows, without the one that asks.
  EXPECT_EQ(ask("history"), "completed: think hm\nsay Hello\nwrite a.txt one\nsay Done");
  EXPECT_THAT(history(), ElementsAre(HasSubstr("> completed: HelloDone"), HasSubstr("history >")));
  EXPECT_THAT(changes->all, ElementsAre("Write a.txt: - > one"));
  EXPECT_EQ(idle.take(), "chat");
  EXPECT_EQ(usage.records()->all().size(), 2u);
  EXPECT_EQ(metadata().model_name, "small");

  std::vector<std::string> names;
  while (const auto received = heard.try_take()) {
    const HostEvent& event = *std::get<0>(*received);
    constexpr std::string_view kArea = "agentic://";
    // Events that carry no turnId, such as the change of the session's state, are left out by
    // this.
    if (event.payload["turnId"].text() == "t1" && event.name.starts_with(kArea)) {
      names.push_back(event.name.substr(kArea.size()));
    }
  }
  // The tool ends the first round of the model, so "Done" comes in a round of its own.
  EXPECT_THAT(
      names, ElementsAre("dialog-turn-started", "model-round-started", "text-chunk", "text-chunk",
                         "tool-event", "tool-event", "model-round-completed", "model-round-started",
                         "text-chunk", "model-round-completed", "dialog-turn-completed"));
}

TEST_F(ExternalTurnsTest, TakesEachTurnOnce) {
  // Sleeps far longer than the test takes, so the turn is surely at work for the checks below.
  const auto first = begin("t1", "sleep 60");
  AgentPrompt again{.turn_id = "t1", .text = "sleep 60", .shown = "sleep 60"};
  // The same id with the same words is a repetition: nothing is started, and nothing is wrong.
  EXPECT_FALSE(sessions->start("chat", "stub", scope, again));
  again.turn_id = "t2";
  EXPECT_THROW(sessions->start("chat", "stub", scope, again), AgentFailure);
  // The running turn has the session to itself, so nobody else can hold it.
  EXPECT_FALSE(sessions->hold("chat"));
  EXPECT_EQ(sessions->cancel("chat", "t9"), DialogCancelStatus::stale_turn);
  EXPECT_EQ(sessions->cancel("chat", "t1"), DialogCancelStatus::cancelled);
  EXPECT_EQ(end(first), "cancelled: ");
  again.turn_id = "t1";
  // The id stays taken after the end of the turn, when only the stored history knows of it.
  EXPECT_FALSE(sessions->start("chat", "stub", scope, again));
  again.shown = "other";
  // The same id with other words can't be a repetition, so it is refused and not quietly passed
  // over.
  EXPECT_THROW(sessions->start("chat", "stub", scope, again), AgentFailure);
  EXPECT_TRUE(sessions->has_taken("chat", "t1"));
  EXPECT_FALSE(sessions->has_taken("chat", "t2"));
}

// What the agent knows comes before it in the history, and has yet to be heard.
TEST_F(ExternalTurnsTest, TakesATurnOnceThatWaitsForItsPlace) {
  EXPECT_EQ(ask("say one"), "completed: one");
  // With its agent dead, the next turn has to load the session anew.
  EXPECT_THAT(ask("die"), HasSubstr("Operation outcome is unknown"));
  // An agent that doesn't answer session/load keeps t9 where it has no place in the history yet. A
  // repetition must be recognized even there.
  options = {"--mute", "session/load"};
  forget_diary();
  const auto first = begin("t9", "say more");
  wait_until_asked("session/load");
  AgentPrompt again{.turn_id = "t9", .text = "say more", .shown = "say more"};
  EXPECT_FALSE(sessions->start("chat", "stub", scope, again));
  again.shown = "other";
  EXPECT_THROW(sessions->start("chat", "stub", scope, again), AgentFailure);
  EXPECT_EQ(sessions->cancel("chat", "t9"), DialogCancelStatus::cancelled);
  EXPECT_EQ(end(first), "cancelled: ");
}

TEST_F(ExternalTurnsTest, StopsATurnWhereverItIs) {
  // Before the agent has a session, at work, and while it waits for an answer.
  options = {"--mute", "session/new"};
  auto turn = begin("a", "say never");
  wait_until_asked("session/new");
  // Without a turn id the stop is for whatever turn is running.
  sessions->cancel("chat", {});
  EXPECT_EQ(end(turn), "cancelled: ");
  options = {};

  for (const char* work : {"sleep 60", "late rm"}) {
    // Without this, wait_until_asked() would find the prompt of the turn before and return too
    // early.
    forget_diary();
    turn = begin(work, work);
    wait_until_asked("session/prompt");
    sessions->cancel("chat", {});
    EXPECT_EQ(end(turn), "cancelled: ");
  }

  // Subscribed before the turn begins, so that the request can't be missed.
  auto heard = events.subscribe();
  turn = begin("c", "ask rm");
  for (;;) {
    const auto event = std::get<0>(wait_for(heard));
    if (event->name == "backend-event-acppermissionrequest") break;
  }
  sessions->cancel("chat", {});
  EXPECT_EQ(end(turn), "cancelled: ");
  EXPECT_EQ(ask("say there"), "completed: there");
  // One turn without a session, two at work, one that waited for an answer, and the last that went
  // through: 1 + 2 + 1 + 1 = 5.
  EXPECT_EQ(history().size(), 5u);
}

// As of one by our own agents.
TEST_F(ExternalTurnsTest, TellsTheUserAllThatACommandDoes) {
  ask("write a.txt one");
  ask("write .env KEY=1");
  // Makes the file 2 GiB long without writing that much. It is too big to be kept, so the user has
  // to be warned that removing it is final. The wide type is needed because 2 << 30 doesn't fit an
  // int.
  std::filesystem::resize_file(files / "project/a.txt", std::uintmax_t{2} << 30);  // no room
  auto heard = events.subscribe();
  // The commit message holds U+202E, which turns the direction of the text after it, and then 60
  // blanks that could push the rm out of sight. The user must be shown both in plain characters.
  const auto turn = begin("c", "ask git init && git add .env && git commit -m x\u202ey" +
                                   std::string(60, ' ') + "; rm a.txt");
  for (;;) {
    const auto event = std::get<0>(wait_for(heard));
    if (event->name != "backend-event-acppermissionrequest") continue;
    const std::string told = write_json(event->payload);
    // The words on others' edits come from said_of_commit in the fixture. The backslash of the
    // escape is doubled once by JSON and once more by C++.
    for (const char* part :
         {"commits .env, which may hold keys or passwords; others have edits; ",
          "what it does to a.txt can't be undone", "\\\\u{202e}", "[60 blanks]"}) {
      EXPECT_THAT(told, HasSubstr(part));
    }
    break;
  }
  // Nobody answers the request, so the turn would wait on.
  sessions->cancel("chat", {});
  end(turn);
}

TEST_F(ExternalTurnsTest, LetsAntigravityAskTheUser) {
  // begin() takes the session and the client from these fields, so they are set before the first
  // turn.
  session = "quiz";
  client = "agy-at-work";  // whatever the user calls it
  is_antigravity = true;
  sessions->create({.client_id = client, .scope = scope, .id = session, .name = "Quiz"});
  const std::string form =
      R"(form {"required": ["ok"], "properties": {"ok": {"type": "boolean"}}})";
  std::shared_ptr<WatchedTurn> turn;
  // Gives the question's name, once its card has been told and then itself.
  const auto hear_question = [&](const std::string& text) {
    // A new subscription for each turn, made before it begins, so no card of an earlier turn is
    // heard here.
    auto heard = events.subscribe();
    turn = begin("t" + std::to_string(++turns), text);
    std::string card;
    for (;;) {
      const auto event = std::get<0>(wait_for(heard));
      if (event->name == "agentic://tool-event") {
        EXPECT_EQ(event->payload["toolEvent"]["tool_name"], "AskUserQuestion");
        card = event->payload["toolEvent"]["tool_id"].text().value_or("");
      } else if (event->name == "agentic://user-question-required") {
        // The question points to its card by the tool's id. If it came before the card, card would
        // still be empty and this would fail.
        EXPECT_EQ(event->payload["toolId"], card);
        return card;
      }
    }
  };
  // The key is the number of the question. "Yes" turns into true, as the form wants a boolean.
  questions.answer({hear_question(form)}, {{"0", "Yes"}});
  EXPECT_EQ(end(turn), R"(completed: {"action": "accept", "content": {"ok": true}})");
  // A boolean has no such choice, so the answer is refused and the agent isn't sent a made-up
  // value.
  questions.answer({hear_question(form)}, {{"0", "Perhaps"}});
  EXPECT_THAT(end(turn), HasSubstr("Answer does not match"));
  // A request for permission can come to the user as such a question too, and "Reject" reaches the
  // agent as a no.
  questions.answer({hear_question("ask Run interaction_choice")}, {{"0", "Reject"}});
  EXPECT_EQ(end(turn), "completed: no");
  hear_question(form);
  sessions->cancel(session, {});
  EXPECT_EQ(end(turn), "cancelled: ");
  // The stop takes the open question back, so no card is left that could still be answered.
  EXPECT_TRUE(questions.pending(session).empty());

  std::string cards;
  for (const DialogTurnData& it : stored_turns->load_whole(session, scope)) {
    for (const auto& round : it.model_rounds) {
      for (const auto& tool : round.tool_items) {
        cards += tool.tool_name + ' ' + tool.status.value() + '\n';
      }
    }
  }
  // One card for each of the four turns, with the status that its answer led to.
  EXPECT_EQ(cards,
            "AskUserQuestion completed\nAskUserQuestion error\nAskUserQuestion completed\n"
            "AskUserQuestion cancelled\n");
}

TEST_F(ExternalTurnsTest, GoesOnAfterEitherSideHasDied) {
  EXPECT_EQ(ask("say one"), "completed: one");
  // The agent may have done its work before it died, so the failure says that the outcome is
  // unknown, and adds how the process ended.
  EXPECT_THAT(ask("say two\ndie"), testing::AllOf(HasSubstr("Operation outcome is unknown"),
                                                  HasSubstr("exit status: 3")));
  EXPECT_EQ(sessions->fate("stub"), "failed");
  // What was said before the death is kept, together with the error.
  EXPECT_EQ(history().back(), "say two\ndie > error: two");
  // Set by the death of the agent and cleared by the turn that loads the session again.
  EXPECT_TRUE(AgentFields(metadata()).binding().restore_required);
  forget_diary();
  // The new agent knows even the prompt at which the old one died.
  EXPECT_EQ(ask("history"), "completed: say one | say two\ndie");
  EXPECT_THAT(asked_of_agent(), HasSubstr("session/load"));
  EXPECT_FALSE(AgentFields(metadata()).binding().restore_required);
  EXPECT_EQ(sessions->fate("stub"), std::nullopt);

  const auto lost = begin("last", "say three\nsleep 60");
  // The diary already has the prompt of "history", so the second one in a row is that of the lost
  // turn.
  wait_until_asked("session/prompt\nsession/prompt");
  // Ends the sessions while the turn is at work. Its result comes as cancelled, and the next turn
  // settles what was stored.
  start();
  EXPECT_EQ(end(lost), "cancelled: ");
  EXPECT_EQ(ask("say four"), "completed: four");
  EXPECT_THAT(history(), testing::Contains(HasSubstr("say three\nsleep 60 > cancelled")));
}

// A window that got no answer asks for the same turn once more.
TEST_F(ExternalTurnsTest, BeginsATurnAgainThatACrashHasCutShort) {
  EXPECT_EQ(ask("say one"), "completed: one");
  // Progress is stored only after some seconds. The restart has to wait until the half turn is in
  // the history, or there would be nothing to find again.
  const auto lost = begin("lost", "say half\nsleep 60");
  while (!history().back().ends_with("inprogress: half")) sleep_for(50ms);
  start();
  EXPECT_EQ(end(lost), "cancelled: ");
  forget_diary();
  // begin() expects true: a turn that was cut short may run again under its id, unlike one that
  // has ended.
  const auto again = begin("lost", "say half\nsleep 60");
  wait_until_asked("session/prompt");
  sessions->cancel("chat", "lost");
  EXPECT_EQ(end(again), "cancelled: ");
  // Two turns and not three, as the second run takes the place of the first.
  EXPECT_THAT(history(), ElementsAre(HasSubstr("one"), HasSubstr("sleep 60 > cancelled")));
}

TEST_F(ExternalTurnsTest, GoesOnWithACrashedAgentThatCantFindItsSession) {
  // Such an agent can't get back to an old session, so after its death the conversation has to go
  // on in a new one.
  options = {"--without", "load", "--without", "resume"};
  EXPECT_EQ(ask("say The word is plum"), "completed: The word is plum");
  EXPECT_THAT(ask("die"), HasSubstr("Operation outcome is unknown"));
  // The new session knows nothing, so the first prompt carries the earlier conversation with it.
  EXPECT_THAT(ask("context"), HasSubstr("<brask_prior_conversation_history>"));
  EXPECT_THAT(history().back(), HasSubstr("completed: The last turn was cut short"));
  // Told once only: the mark for it is cleared when the prompt has been sent.
  EXPECT_THAT(ask("context"), Not(HasSubstr("history>")));
}

// Also with the daemon's own tools, and whatever else is allowed.
TEST_F(ExternalTurnsTest, DoesNothingThatTheUserForbids) {
  EXPECT_EQ(ask("say here"), "completed: here");
  // In this mode a user isn't asked, so each no below comes from the rules.
  permissions.set_session_mode("chat", DaemonPermissionMode::full_access);
  std::ofstream(*scope.workspace_path + "/secret.txt") << "x";
  rules = {{"ExecCommand", "rm *", PermissionEffect::deny},
           {"Read", "secret.txt", PermissionEffect::deny},
           {"Delete", "secret.txt", PermissionEffect::deny},
           {"mcp__ssh__exec", "*", PermissionEffect::deny}};
  // No rule names cat. That command is refused because of the Read rule for the file that it would
  // read.
  for (const auto& [command, is_allowed] : std::initializer_list<std::pair<const char*, bool>>{
           {"touch x", true}, {"rm x", false}, {"cat secret.txt", false}}) {
    EXPECT_EQ(sessions
                  ->may_call("chat", {.tool = "job_start",
                                      .title = "Start",
                                      .arguments = {{"command", command}},
                                      .intents = {ExecShellIntent{command, ""}}})
                  .approved(),
              is_allowed)
        << command;
    // The same commands, this time with the agent asking for permission, must get the same
    // verdict.
    EXPECT_EQ(ask(std::string("ask ") + command), is_allowed ? "completed: yes" : "completed: no");
  }

  // Many ask with no more than the id of a call that they have told of.
  const std::string rm = R"({"title":"Tidy","kind":"execute","rawInput":{"command":"rm x"}})";
  const std::string touch = R"({"title":"Go","kind":"execute","rawInput":{"command":"touch y"}})";
  const std::string unlink = R"({"title":"Tidy","kind":"delete","content":)"
                             R"([{"type":"diff","path":"secret.txt","newText":null}]})";
  const std::string remote = R"({"title":"mcp__ssh__exec","rawInput":{"command":"ls"}})";
  const std::string deploy = R"({"title":"Deploy"})";
  // Some say it in a title alone.
  const std::string title = R"({"title":"rm x [current working directory /w]","kind":"execute",)"
                            R"("locations":[{"path":"/w"}]})";
  const std::string words = R"({"title":"Tidy up secret.txt","kind":"execute"})";
  // The last entry is what the agent asks with, and those before it are what it told of the call.
  // "{}" adds nothing, so the earlier command counts. "Deploy" as a new title doesn't hide the rm
  // told before. The title in plain words is allowed, as it names a file but is no command.
  for (const auto& [calls, is_allowed] :
       std::initializer_list<std::pair<std::string, bool>>{{rm + ",{}", false},
                                                           {title + ",{}", false},
                                                           {words + ",{}", true},
                                                           {rm + "," + deploy, false},
                                                           {unlink + ",{}", false},
                                                           {remote + ",{}", false},
                                                           {remote + "," + deploy, false},
                                                           {touch + ",{}", true}}) {
    EXPECT_EQ(ask("tell [" + calls + "]"), is_allowed ? "completed: yes" : "completed: no")
        << calls;
  }
  // Only the title is told in this turn. The "touch y" of the turn before must not count against
  // it.
  rules.push_back({"ExecCommand", "touch y", PermissionEffect::deny});
  EXPECT_EQ(ask("tell [" + deploy + "]"), "completed: yes");
  rules.pop_back();

  // A yes to what was asked before comes too late.
  permissions.set_session_mode("chat", DaemonPermissionMode::ask);
  // The order matters: the question has to be open before the rule comes, and the rule has to be
  // there before the yes. So the rules must be looked at again after the answer.
  const auto forbid_and_agree = [&](const std::string& command) {
    while (sessions->questions().told("chat").empty()) sleep_for(std::chrono::milliseconds(5));
    rules.push_back({"ExecCommand", command, PermissionEffect::deny});
    const Json question = sessions->questions().told("chat")[0].payload;
    sessions->questions().answer(std::string(*question["permissionId"].text()), true, {});
    return std::string(*question["toolCall"]["title"].text());
  };
  // The user should see what he agrees to. An empty request keeps the title "Go", a new title gets
  // the command told before added to it, and a bare command is its own title.
  for (const auto& [asked, title] :
       {std::pair{std::string("{}"), "Go"}, std::pair{deploy, "Deploy; touch y"},
        std::pair{std::string(R"({"rawInput":{"command":"touch y"}})"), "touch y"}}) {
    const auto turn = begin(title, "tell [" + touch + "," + asked + "]");
    EXPECT_EQ(forbid_and_agree("touch y"), title);
    EXPECT_EQ(end(turn), "completed: no");
    rules.pop_back();
  }
  // may_call() waits for the user's answer, so it runs in a task while the test gives that answer.
  auto call = spawn([&] {
    return sessions->may_call("chat", {.tool = "job_start",
                                       .title = "Start",
                                       .arguments = {{"command", "touch z"}},
                                       .intents = {ExecShellIntent{"touch z", ""}}});
  });
  forbid_and_agree("touch z");
  EXPECT_FALSE(call.join().approved());
}

// What he has allowed for good, in his rules or with "Always", is no yes to what he is warned of.
TEST_F(ExternalTurnsTest, AsksAboutNothingThatTheUserAlwaysAllows) {
  EXPECT_EQ(ask("say here"), "completed: here");
  // Gives the title of the question that was asked, or nothing if the call went through without
  // one. Each question is answered with "always".
  const auto call = [&](const std::string& command) {
    std::string title;
    auto task = spawn([&] {
      return sessions
          ->may_call("chat", {.tool = "job_start",
                              .title = "Start",
                              .arguments = {{"command", command}},
                              .intents = {ExecShellIntent{command, ""}}})
          .approved();
    });
    // There may be no question at all, so it looks for one until the call is over and doesn't wait
    // for it.
    while (!task.finished()) {
      for (const auto& question : sessions->questions().told("chat")) {
        title = *question.payload["toolCall"]["title"].text();
        sessions->questions().answer(std::string(*question.payload["permissionId"].text()), true,
                                     "always");
      }
      sleep_for(5ms);
    }
    EXPECT_TRUE(task.join()) << command;
    return title;
  };
  EXPECT_EQ(call("touch x"), "Start");
  // The first "always" covers the same command from now on.
  EXPECT_EQ(call("touch x"), "");
  // The second push must ask again, although the first was answered with "always".
  for (int time = 0; time < 2; ++time) {
    EXPECT_THAT(call("git push --force"), StartsWith("[HIGH RISK: force-pushing")) << time;
  }
}

TEST_F(ExternalTurnsTest, KnowsWhatWasSaidInAnotherWindow) {
  EXPECT_EQ(ask("say one"), "completed: one");
  // A second set of sessions over the same files, as another window would have.
  ExternalSessions other(parts());
  EXPECT_EQ(end(begin(other, "there", "say two")), "completed: two");
  forget_diary();
  EXPECT_EQ(ask("history"), "completed: say one | say two");
  EXPECT_EQ(ask("say on"), "completed: on");
  // Our agent didn't hear what was said in the other window, so it is replaced by one that resumes
  // the session. The turn after that needs no new agent, hence two prompts in a row.
  EXPECT_EQ(asked_of_agent(), "initialize\nsession/resume\nsession/prompt\nsession/prompt\n");
}

TEST_F(ExternalTurnsTest, StoresWhatWasSaidBeforeALongSilence) {
  // After "half" the agent says nothing for ten minutes, so no further word can set off the save.
  // The loop below ends only if the save comes by time.
  const auto turn = begin("t1", "say half\nsleep 600");
  while (!history().back().ends_with("inprogress: half")) sleep_for(50ms);
  sessions->cancel("chat", "t1");
  EXPECT_EQ(end(turn), "cancelled: ");
}

// The agent also sends things that the client has no meaning for. They must not disturb the
// answer.
TEST_F(ExternalTurnsTest, PassesOverWhatNobodyUnderstands) {
  EXPECT_EQ(ask("babble\nsay on"), "completed: on");
}

TEST_F(ExternalTurnsTest, StopsATurnThatIsAboutToBegin) {
  auto held_up = sessions->hold("chat");
  // In a task of its own, as the test has to stop the turn while it is still beginning.
  auto beginning = spawn([&] { return begin("t9", "say never"); });
  while (sessions->cancel("chat", "t9") != DialogCancelStatus::cancelled) sleep_for(1ms);
  held_up.reset();
  EXPECT_EQ(end(beginning.join()), "cancelled: ");
  // The agent has never heard of it, so it gets to know all that belongs to the beginning.
  bool was_told = false;
  // The hook runs only for a first turn or one with a seed. That it runs again shows that the
  // stopped turn didn't use up the beginning.
  before_sending = [&] { was_told = true; };
  EXPECT_EQ(ask("say there"), "completed: there");
  EXPECT_TRUE(was_told);
  // The user's next words may mean those that he has stopped.
  EXPECT_EQ(ask("told say never"), "completed: yes");
  // The stopped words were passed on with an earlier prompt and must not be repeated with each
  // one.
  EXPECT_THAT(ask("context"), Not(HasSubstr("say never")));

  // So may they when the program has ended before the agent was there.
  start();
  forget_diary();
  // The agent never gets past its greeting, so the prompt can't have reached it when the sessions
  // end.
  options = {"--mute", "initialize"};
  const auto lost = begin("lost", "say green");
  wait_until_asked("initialize");
  start();
  EXPECT_EQ(end(lost), "cancelled: ");
  options = {};
  EXPECT_EQ(ask("say on"), "completed: on");
  EXPECT_EQ(ask("told say green"), "completed: yes");
}

TEST_F(ExternalTurnsTest, DropsANoteOfATurnThatHasEnded) {
  EXPECT_EQ(ask("say one"), "completed: one");
  // The note says that the turn is in progress while the history has it as completed, as if the
  // program had ended between storing the turn and dropping its note.
  Json ended = to_json(stored_turns->load_whole("chat", scope).back());
  ended.set("status", "inprogress");
  // The second note is no turn at all. Neither may change the history or keep the next turn from
  // running.
  for (const Json& note : {ended, Json{{"x", 1}}}) {
    change_custom(*store, "chat", scope,
                  [&](JsonObject& custom) { custom.set(kPendingTurn, note); });
    EXPECT_EQ(ask("say two"), "completed: two");
    EXPECT_EQ(history().front(), "say one > completed: one");
  }
}

TEST_F(ExternalTurnsTest, GoesOnAfterAnAgentHasDiedBeforeItWasAsked) {
  EXPECT_EQ(ask("say one"), "completed: one");
  // Stops the agent when its session is open but the prompt hasn't gone out.
  before_prompt = [this] { sessions->agent("chat", "stub", scope, true)->stop("test"); };
  EXPECT_THAT(ask("say two"), StartsWith("failed: "));
  // The agent doesn't have "say two", since that turn failed before it was sent.
  EXPECT_EQ(ask("history"), "completed: say one");
}

TEST_F(ExternalTurnsTest, TakesTheAnswerOfAnAgentThatHasLeftSince) {
  // Runs while the end of the write is being handled and holds the turn up until the agent's
  // process is gone. So its answer is read from an agent that has already left, and must still
  // count.
  changes->next = [this] {
    const auto agent = sessions->agent("chat", "stub", scope, true);
    while (agent->is_running()) sleep_for(5ms);
    sleep_for(50ms);  // until all that it has said is closed
  };
  EXPECT_EQ(ask("write a.txt one\nsay Done\nleave"), "completed: Done");
}

TEST_F(ExternalTurnsTest, TellsANewSessionWhatTheLostOneKnew) {
  EXPECT_EQ(ask("say The word is plum"), "completed: The word is plum");
  start();
  // Takes away the agent's own sessions but not our history, so the agent can't load the old one
  // and has to be told.
  fs::remove_all(files / "agent");
  fs::create_directories(files / "agent");
  EXPECT_THAT(ask("context"), HasSubstr("<brask_prior_conversation_history>"));
  EXPECT_THAT(ask("context"), Not(HasSubstr("history>")));
}

// Somebody else writes to the session for longer than anybody waits.
TEST_F(ExternalTurnsTest, KeepsTheEndOfATurnUntilItIsStored) {
  // Waits to be spoken to, so the test decides when the turn ends.
  const auto turn = begin("t1", "steer 60");
  wait_until_asked("session/prompt");
  // The lock is tried until it is got, since the turn may be storing its progress. From then on
  // nothing can be saved for this session.
  const auto directory = store->find_directory("chat", scope).value();
  std::optional<FileLock> lock;
  while (!(lock = try_lock_session(directory, "chat"))) sleep_for(5ms);
  while (!sessions->steer("chat", "on")) sleep_for(5ms);
  // The caller gets the answer although the turn couldn't be stored.
  EXPECT_EQ(end(turn), "completed: [on]");
  // The next turn must first store the end of this one. That still fails, so it isn't started.
  EXPECT_THROW(begin("t2", "say two"), Failure);
  lock.reset();
  // The lock is free again, and ending the old sessions is the last chance to store what they
  // kept. The refused turn has left nothing behind.
  start();
  EXPECT_THAT(history(), ElementsAre("steer 60 > completed: [on]"));
}

// As when the disk fails, or the daemon has too many files open.
TEST_F(ExternalTurnsTest, HearsTheAgentOutWhenNothingCanBeStored) {
  EXPECT_EQ(ask("say one"), "completed: one");
  // With this mark the turn calls before_sending, and after the prompt is sent the mark has to be
  // cleared, which fails too.
  change_custom(*store, "chat", scope, [](JsonObject& custom) { custom.set(kSeedPending, true); });
  const fs::path record = store->find_directory("chat", scope).value() / "chat/metadata.json";
  const fs::path aside = files / "aside";
  // A directory in place of the metadata file makes reading and writing it fail until the test
  // puts the file back.
  before_sending = [&] {
    fs::rename(record, aside);
    fs::create_directory(record);
  };
  EXPECT_EQ(ask("say two"), "completed: two");
  fs::remove(record);
  fs::rename(aside, record);
  // The start of this turn first stores the one that was kept, so the history has all three in
  // their order.
  EXPECT_EQ(ask("say three"), "completed: three");
  EXPECT_THAT(history(), ElementsAre(HasSubstr("completed: one"), HasSubstr("completed: two"),
                                     HasSubstr("completed: three")));
}

TEST_F(ExternalTurnsTest, LetsTheUserChooseWhileTheAgentWorks) {
  options = {"--modes"};
  // Ten minutes of work, so the choices below can't have waited for the turn to end.
  const auto turn = begin("long", "sleep 600");
  wait_until_asked("session/prompt");
  const auto agent = sessions->agent("chat", "stub", scope, true);
  const AgentPlace place = sessions->place_of("chat", scope);
  EXPECT_EQ(agent->choose_model(place, "vendor/big", "small").current_model_id, "vendor/big");
  agent->choose_option(place, "mode", "ask", {});
  // The turn goes on after both choices.
  EXPECT_EQ(sessions->active_turn("chat"), "long");
  sessions->cancel("chat", "long");
  EXPECT_EQ(end(turn), "cancelled: ");

  EXPECT_EQ(ask("say on"), "completed: on");
  // What was chosen during the cancelled turn also holds for those after it.
  const auto now = agent->options().get();
  EXPECT_EQ(now->current_model_id, "vendor/big");
  const auto& all = now->config_options;
  EXPECT_EQ(std::ranges::find(all, "mode", &AcpSessionConfigOption::id)->current, Json("ask"));
}

TEST_F(ExternalTurnsTest, SpeaksToARunningTurn) {
  // No turn is running that could hear it, so the words aren't taken.
  EXPECT_FALSE(sessions->steer("chat", "early"));
  const auto turn = begin("t1", "steer 60");
  // The prompt having arrived doesn't mean that the agent can be steered yet, so the loop below
  // tries until it is.
  wait_until_asked("session/prompt");
  while (!sessions->steer("chat", "faster")) sleep_for(5ms);
  EXPECT_EQ(end(turn), "completed: [faster]");
  EXPECT_FALSE(sessions->steer("chat", "late"));
}

}  // namespace
}  // namespace brask
