/*
 * Runs whole turns of ExternalSessions against a stub agent and checks what the user, the agent
 * and the stored record see of them. The words of a prompt tell the stub what to do, and `options`
 * are the arguments that give it its quirks; ask() returns how the turn ended, followed by what
 * was said. Tests set the fixture's fields, such as `session`, `client`, `account` and `options`,
 * before the call that is to use them. To make a chat go on with a new agent they stop the old
 * one, and to make it forget they empty its directory.
 */
#include "external_agents/external_sessions_test.h"

#include <signal.h>

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// The agent has left its conversation with the account before.
TEST_F(ExternalSessionsTest, GoesOnWithAnotherAccount) {
  is_antigravity = true;
  account = "ann";
  EXPECT_EQ(ask("say one"), "completed: one");
  EXPECT_THAT(ask("die"), StartsWith("failed"));  // only its own session would do now
  const auto agent = sessions->agent("chat", "stub", scope, true);
  // Going back to "ann" counts as a change like going to "bob": by then the record names "bob", so
  // the agent is out of date once more and a new conversation has to be told the history.
  for (const char* next : {"bob", "ann"}) {
    account = next;
    EXPECT_FALSE(agent->is_up_to_date());
    // The diary is emptied first, so that the check for session/load sees only what this turn has
    // asked of the agent.
    forget_diary();
    EXPECT_THAT(ask("context"), HasSubstr("prior_conversation_history"));
    EXPECT_THAT(asked_of_agent(), Not(HasSubstr("session/load")));
    EXPECT_EQ(metadata().custom("acpAntigravityAccountId"), next);
    EXPECT_TRUE(agent->is_up_to_date());
  }
  forget_diary();
  EXPECT_EQ(ask("say on"), "completed: on");
  // With the same account the open session is simply used again: the prompt is the only request,
  // with no new session and no loading.
  EXPECT_EQ(asked_of_agent(), "session/prompt\n");
}

// Nothing was said yet, so the model is all that the chat has of the account before.
TEST_F(ExternalSessionsTest, TakesTheModelsOfAnotherAccount) {
  is_antigravity = true;
  account = "ann";
  {
    // The block gives back the lock on `talk` before ask() begins a turn, which has to speak with
    // the same agent.
    const auto agent = sessions->agent("chat", "stub", scope, true);
    const auto talk = agent->talk.lock();
    const AgentPlace place = sessions->place_of("chat", scope);
    talk->choose_model(place, "vendor/big", {});
    // A model that isn't on offer throws, and the choice made before it still stands.
    EXPECT_THROW(talk->choose_model(place, "vendor/none", {}), AgentFailure);
  }
  account = "bob";
  // The agent of the second account has no "vendor/big". The turn must fall back to what there is,
  // and the record must name that model, instead of failing over a choice that can't be met.
  options = {"--only", "small"};
  EXPECT_EQ(ask("say one"), "completed: one");
  EXPECT_EQ(metadata().model_name, "small");
}

// The engine's own files of the chat lie beside it.
TEST_F(ExternalSessionsTest, GivesAgentsWithoutAProjectADirectoryOfTheirOwn) {
  has_project = false;
  EXPECT_EQ(ask("say one"), "completed: one");
  // is_empty() throws when there is no such directory, so this also checks that it was made.
  EXPECT_TRUE(fs::is_empty(sessions->place_of("chat", scope).at.root.text));
}

// It would make the folder anew on another disk, where nobody finds what it has written.
TEST_F(ExternalSessionsTest, StartsNoTurnWhileTheDiskOfTheProjectIsOut) {
  const fs::path project = *scope.workspace_path;
  fs::rename(project, files / "out");
  EXPECT_THROW(ask("write new text"), Failure);
  EXPECT_FALSE(fs::exists(project));
  // The refusal must leave nothing behind that hinders the chat once the project is there again.
  fs::rename(files / "out", project);
  EXPECT_EQ(ask("say one"), "completed: one");
}

// The waiting has an end: with 2 the turn still completes, with 3 it fails and says why. The
// second half uses a new chat, which has no model from an earlier turn.
TEST_F(ExternalSessionsTest, WaitsForAnAgentThatHasNoModelsYet) {
  is_antigravity = true;
  options = {"--modelless", "2"};
  EXPECT_EQ(ask("say one"), "completed: one");
  sessions->stop_agents({}, "test");
  options = {"--modelless", "3"};
  sessions->create({.client_id = "stub", .scope = scope, .id = "late", .name = "Late"});
  session = "late";
  EXPECT_THAT(ask("say one"), HasSubstr("Antigravity did not report a model"));
}

// start() and close() run side by side, so either may come first; ten rounds give several orders a
// chance. No outcome is expected of the turn, only that neither call hangs or crashes.
TEST_F(ExternalSessionsTest, DeletesAChatAsATurnBegins) {
  for (int round = 0; round < 10; ++round) {
    session = "chat" + std::to_string(round);
    sessions->create({.client_id = "stub", .scope = scope, .id = session});
    AgentPrompt prompt{.turn_id = "t", .text = "x", .shown = "x"};
    // The task uses `session` and `prompt` by reference, so each round has to wait for its end
    // before they change or go away.
    const Task<> start = spawn([&] { sessions->start(session, "stub", scope, prompt); });
    sessions->close(session);
    wait_for(start.end());
  }
}

TEST_F(ExternalSessionsTest, GoesOnWithEveryAgentThatHasRested) {
  struct Case {
    const char* name;
    std::vector<std::string> options;
    const char* told;
  };
  // The last column says whether the agent has to be told the earlier conversation. Only
  // "forgetful" can neither load nor resume a session, so it alone expects "yes".
  for (const Case& it : {Case{"whole", {}, "no"}, Case{"curt", {"--curt"}, "no"},
                         // It begins anew, and is told what was said.
                         Case{"forgetful", {"--without", "load", "--without", "resume"}, "yes"}}) {
    SCOPED_TRACE(it.name);
    options = it.options;
    session = it.name;
    sessions->create({.client_id = "stub", .scope = scope, .id = session});
    {
      const auto chosen = sessions->agent(session, "stub", scope, true);
      const auto talk = chosen->talk.lock();
      const AgentPlace place = sessions->place_of(session, scope);
      talk->choose_model(place, "vendor/big", {});
      talk->choose_option(place, "effort", "high", {});
    }
    EXPECT_EQ(ask("say The word is plum"), "completed: The word is plum");
    // This ends the agent that has heard the word, so the next turn needs a new one.
    sessions->stop_agents({}, "test");
    const bool is_told = ask("context").find("prior_conversation_history") != std::string::npos;
    EXPECT_EQ(is_told ? "yes" : "no", std::string(it.told));
    const auto now = sessions->agent(session, "stub", scope, true)->options().get();
    // Model and effort have to be there in all three cases, also where the agent's session is a
    // new one that knows nothing of the choice.
    EXPECT_EQ(now->current_model_id, "vendor/big");
    EXPECT_EQ(confirmed_thought(*now), "high");
  }
}

TEST_F(ExternalSessionsTest, KeepsTheSessionOfAChatThatOthersLookAt) {
  ExternalSessions other(parts());
  // Opens a session of the agent without a turn, as a window does that only shows what can be
  // chosen.
  const auto look = [&](ExternalSessions& window) {
    const auto seen = window.agent("chat", "stub", scope, true);
    seen->talk.lock()->open_to_choose(window.place_of("chat", scope));
  };
  look(*sessions);
  fs::remove_all(files / "agent");  // nothing was said, so other agents can't load it
  fs::create_directories(files / "agent");
  // This window can't load the first one's session and has to open another. If that took the first
  // one's place in the record, the chat would later go on in a session where nothing was said.
  look(other);
  EXPECT_EQ(ask("say The word is plum"), "completed: The word is plum");
  look(other);
  start();
  // The history holds the one thing that was said, so the recorded session is the one in which the
  // turn ran.
  EXPECT_EQ(ask("history"), "completed: say The word is plum");
  // The other window has one of its own, and learns that the chat goes on elsewhere.
  EXPECT_EQ(end(begin(other, "there", "history")), "completed: say The word is plum | history");
}

TEST_F(ExternalSessionsTest, BelongsToWhomItsRecordNames) {
  const auto look = [&](const char* client) {
    // The session needn't exist here, so "other" gets an agent for an id that has no record yet.
    sessions->agent("new", client, scope, false)
        ->talk.lock()
        ->open_to_choose(sessions->place_of("new", scope));
  };
  look("other");
  sessions->create({.client_id = "stub", .scope = scope, .id = "new"});
  // Having been there first gives no claim: once the record names "stub", the other client is
  // turned away, both when it looks and when it asks.
  EXPECT_THROW(look("other"), AgentFailure);
  session = "new";
  client = "other";
  EXPECT_THROW(ask("say one"), AgentFailure);
  client = "stub";
  EXPECT_EQ(ask("say one"), "completed: one");
  // Without an id create() makes one itself. The client's name has a slash and must come back
  // whole.
  const std::string id = sessions->create({.client_id = "team/robin", .scope = scope}).session_id;
  EXPECT_EQ(AgentFields(store->find_metadata(id, scope).value()).client_id(), "team/robin");
}

TEST_F(ExternalSessionsTest, TouchesNothingForAnIdThatIsAPath) {
  for (const fs::path& path : {files / "elsewhere", fs::path("../../up")}) {
    session = path;
    EXPECT_THROW(ask("say one"), Failure);
    // Joining an absolute path gives that path alone, so the first round looks at files /
    // "elsewhere" itself; the second looks two levels above the store's directory.
    EXPECT_FALSE(fs::exists(store->engine_sessions().directory / path));
  }
}

// Its agent has forgotten the session, or won't open it.
TEST_F(ExternalSessionsTest, EndsNoChatThatItsAgentRefuses) {
  struct Case {
    const char* words;
    bool first, second;  // whether that message gets through
  };
  // For the first three the session is gone, so the same turn goes on in a new one with the
  // history. Broken JSON fails one turn, and the next gets through. The last two would fail in any
  // session, so both turns fail, even though one of them also says "Session not found".
  for (const Case& it :
       {Case{"No conversation found with session ID 401", true, true},
        Case{"unknown session", true, true},
        Case{"ENOENT: no such file or directory, open '/x/sessions/1.jsonl'", true, true},
        Case{"Unexpected end of JSON input", false, true},
        Case{"Session not found. Please log in", false, false},
        Case{"You've hit your limit", false, false}}) {
    SCOPED_TRACE(it.words);
    session = "chat" + std::to_string(turns);
    sessions->create({.client_id = "stub", .scope = scope, .id = session});
    EXPECT_EQ(ask("say one"), "completed: one");
    // The options are set before the agent is stopped, so that the one started for the next turn
    // has them.
    options = {"--lost", it.words};
    sessions->stop_agents({}, "test");
    const std::string first = ask("context");
    const std::string second = ask("say on");
    EXPECT_THAT(first, StartsWith(it.first ? "completed: <brask_prior_conversation" : "failed"));
    EXPECT_THAT(second, StartsWith(it.second ? "completed" : "failed"));
    // The next case begins with a turn that has to succeed, so its agent must not refuse anything
    // yet.
    options = {};
  }
}

// Agents begin each session that they open with their own defaults.
TEST_F(ExternalSessionsTest, WorksInTheModeThatTheUserHasChosen) {
  const auto choose_in = [&](ExternalSessions& window, const char* mode) {
    const auto agent = window.agent(session, "stub", scope, true);
    agent->talk.lock()->choose_option(window.place_of(session, scope), "mode", mode, {});
  };
  const auto choose = [&](const char* mode) { choose_in(*sessions, mode); };
  const auto mode = [&] {
    const auto now = sessions->agent(session, "stub", scope, true)->options().get();
    return std::ranges::find(now->config_options, "mode", &AcpSessionConfigOption::id)->current;
  };
  // The mode has to survive a new agent whether that loads the session, is curt, or has to begin
  // anew.
  for (const std::vector<std::string>& kind :
       {std::vector<std::string>{"--modes"},
        {"--modes", "--curt"},
        {"--modes", "--without", "load", "--without", "resume"}}) {
    options = kind;
    session = "chat" + std::to_string(turns);
    SCOPED_TRACE(session);
    sessions->create({.client_id = "stub", .scope = scope, .id = session});
    choose("ask");
    EXPECT_EQ(ask("say one"), "completed: one");
    sessions->stop_agents({}, "test");
    EXPECT_THAT(ask("say two"), StartsWith("completed"));
    EXPECT_EQ(mode(), Json("ask"));

    sessions->stop_agents({}, "test");
    options.insert(options.end(), {"--refuse", "session/set_config_option"});
    // A turn must not run in another mode than the chosen one, so it fails when the agent won't
    // take "ask". The second try shows that the first failure hasn't dropped the choice.
    for (int tries = 0; tries < 2; ++tries) {
      EXPECT_THAT(ask("say three"), HasSubstr("refuses the mode \"ask\""));
    }
    options = kind;
    sessions->stop_agents({}, "test");
    choose("code");
    EXPECT_THAT(ask("say four"), StartsWith("completed"));
    EXPECT_EQ(mode(), Json("code"));
  }
  ExternalSessions other(parts());
  // The choice is made through another window while this one's agent runs. That agent has to take
  // it over before the next turn, first the mode and then the model.
  choose_in(other, "ask");
  EXPECT_THAT(ask("say five"), StartsWith("completed"));
  EXPECT_EQ(mode(), Json("ask"));
  const auto there = other.agent(session, "stub", scope, true);
  there->talk.lock()->choose_model(other.place_of(session, scope), "vendor/big", {});
  EXPECT_THAT(ask("say six"), StartsWith("completed"));
  EXPECT_EQ(sessions->agent(session, "stub", scope, true)->options().get()->current_model_id,
            "vendor/big");
}

// Antigravity is allowed everything as long as the user has chosen that.
TEST_F(ExternalSessionsTest, AsksAgainAfterAnotherModeWasChosenInAnotherWindow) {
  is_antigravity = true;
  options = {"--modes"};
  const auto choose = [&](ExternalSessions& window, const char* mode) {
    auto agent = window.agent("chat", "stub", scope, true);
    agent->choose_option(window.place_of("chat", scope), "mode", mode, {});
    return agent;
  };
  const auto agent = choose(*sessions, "auto");
  EXPECT_EQ(ask("say one"), "completed: one");
  EXPECT_TRUE(agent->is_on_auto());
  ExternalSessions other(parts());
  choose(other, "ask");
  EXPECT_EQ(ask("say two"), "completed: two");
  // It's the same object that was on auto before. The second turn has to notice the choice of the
  // other window, or the agent would go on being allowed everything.
  EXPECT_FALSE(agent->is_on_auto());
}

TEST_F(ExternalSessionsTest, BeginsWithWhatTheUserWantsOrNotAtAll) {
  session = "wish";
  sessions->create({.client_id = "stub",
                    .scope = scope,
                    .id = session,
                    .overrides = {.model_id = "nope", .thought_level = "high"}});
  // The unknown model fails the second turn too: the wish stays until the user chooses something
  // else, and isn't quietly replaced by a default.
  for (int tries = 0; tries < 2; ++tries) {
    EXPECT_THAT(ask("say one"), HasSubstr("No such model"));
  }
  {
    const auto wished = sessions->agent(session, "stub", scope, true);
    const auto talk = wished->talk.lock();
    const AgentPlace place = sessions->place_of(session, scope);
    // Opening only to choose works in spite of the wish that can't be met; otherwise the user
    // could never get out of this.
    talk->open_to_choose(place);
    EXPECT_EQ(talk->choose_model(place, "vendor/big", {}).current_model_id, "vendor/big");
  }
  EXPECT_EQ(ask("say one"), "completed: one");
  EXPECT_EQ(store->find_metadata(session, scope)->model_name, "vendor/big");
}

TEST_F(ExternalSessionsTest, KeepsItsModelWhenTheAgentRefusesAnother) {
  options = {"--refuse", "session/set_model", "--refuse", "session/set_config_option"};
  const auto agent = sessions->agent("chat", "stub", scope, true);
  const AgentPlace place = sessions->place_of("chat", scope);
  {
    const auto talk = agent->talk.lock();
    EXPECT_THROW(talk->choose_model(place, "vendor/big", {}), AgentFailure);
    EXPECT_THROW(talk->choose_option(place, "effort", "high", {}), AgentFailure);
  }
  // A refused choice must not be kept as a wish, or this turn would fail for it, as one does that
  // wishes for an unknown model.
  EXPECT_EQ(ask("say one"), "completed: one");
  EXPECT_EQ(metadata().model_name, "small");
}

TEST_F(ExternalSessionsTest, KnowsCommandsThatAnAgentTellsEarly) {
  options = {"--early"};
  EXPECT_EQ(ask("say one"), "completed: one");
  // Read from the stored record, so the commands were kept and not only heard by the running
  // agent.
  const auto known = AgentFields(metadata()).options();
  EXPECT_EQ(known->available_commands->array()->size(), 1u);
}

TEST_F(ExternalSessionsTest, LetsTheUserChooseHowTheAgentWorks) {
  const auto agent = sessions->agent("chat", "stub", scope, true);
  const AgentPlace place = sessions->place_of("chat", scope);
  {
    const auto talk = agent->talk.lock();
    EXPECT_EQ(talk->choose_model(place, "vendor/big", "small").current_model_id, "vendor/big");
    EXPECT_THROW(talk->choose_option(place, "effort", "max", "small"), AgentFailure);
    EXPECT_EQ(confirmed_thought(talk->choose_option(place, "effort", "high", {})), "high");
    EXPECT_THROW(talk->choose_option(place, "effort", "none", {}), AgentFailure);
  }
  // Two of the choices above were refused, and that must not leave the selection marked as
  // unconfirmed.
  EXPECT_FALSE(AgentFields(metadata()).is(kSelectionUnconfirmed));
  // A new session of the agent gets the same.
  start();
  // Without its files the agent can't load the old session, so model and effort can only come from
  // what the chat has stored.
  fs::remove_all(files / "agent");
  fs::create_directories(files / "agent");
  EXPECT_EQ(ask("say x"), "completed: x");
  const auto now = sessions->agent("chat", "stub", scope, true)->options().get();
  EXPECT_EQ(now->current_model_id, "vendor/big");
  EXPECT_EQ(confirmed_thought(*now), "high");
}

// Such an agent lists its models, but takes another one by an option only.
TEST_F(ExternalSessionsTest, KnowsTheModelThatAnOptionChooses) {
  options = {"--refuse", "session/set_model"};
  const auto agent = sessions->agent("chat", "stub", scope, true);
  const AgentPlace place = sessions->place_of("chat", scope);
  {
    const auto talk = agent->talk.lock();
    EXPECT_EQ(talk->choose_model(place, "vendor/big", "small").current_model_id, "vendor/big");
    // The current model has to follow the option in both directions, there and back, since
    // session/set_model is refused throughout.
    EXPECT_EQ(talk->choose_option(place, "model", "small", {}).current_model_id, "small");
    EXPECT_EQ(talk->choose_option(place, "model", "vendor/big", {}).current_model_id, "vendor/big");
  }
  EXPECT_TRUE(agent->is_up_to_date());
  agent->stop("test");
  // A stopped agent counts as out of date, although the choice itself hasn't changed. The same
  // object then starts another one for the next turn.
  EXPECT_FALSE(agent->is_up_to_date());
  fs::remove_all(files / "agent");  // so that it begins anew
  fs::create_directories(files / "agent");
  EXPECT_EQ(ask("say x"), "completed: x");
  EXPECT_EQ(agent->options().get()->current_model_id, "vendor/big");
}

TEST_F(ExternalSessionsTest, KeepsFewAgentsThatNobodySpeaksWith) {
  std::vector<std::shared_ptr<AgentSession>> agents;
  const auto add = [&](const std::string& id) {
    sessions->create({.client_id = "stub", .scope = scope, .id = id});
    agents.push_back(sessions->agent(id, "stub", scope, true));
  };
  for (const char* id : {"a", "b"}) {
    add(session = id);
    // Otherwise wait_until_asked() could find the prompt of the round before and return too early.
    forget_diary();
    begin(id, "sleep 60");
    wait_until_asked("session/prompt");
  }
  for (const char* id : {"c", "d", "e"}) {
    add(id);
    const auto talk = agents.back()->talk.lock();
    talk->start(sessions->place_of(id, scope));
  }
  sessions->stop_idle_agents();
  std::vector<std::string> running;
  for (const auto& agent : agents) {
    if (agent->is_running()) running.push_back(agent->id);
  }
  // "a" and "b" are in the middle of a turn and must stay. Of the idle ones "c" and "d" go, and
  // "e", started last, may remain. The names come in the order in which they were added.
  EXPECT_THAT(running, ElementsAre("a", "b", "e"));
}

// On another machine that may take minutes.
TEST_F(ExternalSessionsTest, StopsAnAgentThatIsBeingStarted) {
  Watched<bool> is_starting;
  before_launch = [&] {
    is_starting.set(true);
    // Far longer than any test waits, so the turn can end in time only if stop_agents() interrupts
    // the start.
    sleep_for(std::chrono::hours(1));
  };
  const auto turn = begin("early", "say never");
  wait_for(is_starting.until(true));
  sessions->stop_agents("stub", "test");
  EXPECT_THAT(end(turn), HasSubstr("stopped before it had started"));
  // The stop was for that one start; the chat itself can go on.
  EXPECT_EQ(ask("say there"), "completed: there");
}

TEST_F(ExternalSessionsTest, LeavesNoAgentBehind) {
  options = {"--deaf"};
  std::vector<pid_t> agents;
  for (int number = 0; number < 10; ++number) {
    const std::string id = "chat" + std::to_string(number);
    sessions->create({.client_id = "stub", .scope = scope, .id = id});
    const auto chat = sessions->agent(id, "stub", scope, true);
    const auto talk = chat->talk.lock();
    talk->start(sessions->place_of(id, scope));
    agents.push_back(agent);
  }
  // The destructor calls end(), which has to be done with all ten agents when it returns.
  sessions.reset();
  // Signal 0 is never delivered; kill() only tells whether there is such a process. One that has
  // ended but wasn't waited for would still count, so -1 means that it was also collected.
  for (const pid_t id : agents) EXPECT_EQ(kill(id, 0), -1);
}

TEST_F(ExternalSessionsTest, EndsWhatRunsInADeletedSession) {
  // The store calls this when it deletes a session. The result of close() keeps new turns out for
  // as long as the store holds it.
  store->add_closer([&](const std::string& session) { return sessions->close(session); });
  const auto turn = begin("t1", "stubborn 60");
  // The prompt has to have reached the agent, so that the deletion meets a turn that really runs.
  wait_until_asked("session/prompt");
  store->delete_session("chat", scope, events);
  EXPECT_THAT(end(turn), HasSubstr("failed"));
  EXPECT_EQ(kill(agent, 0), -1);
  // Checked after the turn's end: storing the turn that was cut off must not bring the record
  // back.
  EXPECT_FALSE(store->find_metadata("chat", scope));
}

}  // namespace
}  // namespace brask
