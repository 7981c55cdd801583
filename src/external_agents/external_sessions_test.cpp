#include "external_agents/external_sessions.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <csignal>
#include <fstream>

#include "agent/workspace/local_workspace.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "external_agents/external_conversation.h"
#include "sessions/store/session_write_lock.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

struct RecordedChanges : FileMutationPort {
  void record(const TurnOfTool& by, const FileMutation& mutation) override {
    all.push_back(by.tool + ' ' + fs::path(mutation.path).filename().string() + ": " +
                  mutation.before.content.value_or("-") + " > " +
                  mutation.after.content.value_or("-"));
    if (next) std::exchange(next, nullptr)();
  }
  std::vector<std::string> all;
  std::function<void()> next;  // called once
};

class ExternalSessionsTest : public testing::Test {
 protected:
  ExternalSessionsTest() {
    ::signal(SIGPIPE, SIG_IGN);  // as the program does
    fs::create_directories(scope.workspace_path.value());
    fs::create_directories(files / "agent");
    start();
    sessions->create({.client_id = "stub", .scope = scope, .id = "chat", .name = "Chat"});
  }

  // Again, as after a restart.
  void start() {
    sessions.reset();
    store.emplace(workspaces);
    sessions.emplace(parts());
  }
  ExternalParts parts() {
    return {
        .store = *store,
        .journals = journals,
        .idle = idle,
        .permissions = permissions,
        .questions = questions,
        .usage = usage,
        .events = events,
        .place = [this](const auto&, const auto&,
                        const auto&) { return WorkPlace{.root = *scope.workspace_path}; },
        .launch = [this](const AgentLaunch&) { return launch(); },
        .account =
            [this](const AgentLaunch&) {
              sleep_for(0ms);  // accounts are in a file, which others may have locked
              return account;
            },
        .rules =
            [this](const auto&, const auto&) {
              return OutsideRules({rules},
                                  std::make_shared<LocalWorkspacePort>(*scope.workspace_path));
            },
        .changes =
            [this](const auto&, const auto&) {
              if (before_prompt) std::exchange(before_prompt, nullptr)();
              return changes;
            },
        .context = {[this](const auto&, const auto&, const auto&) -> std::optional<std::string> {
          if (before_sending) std::exchange(before_sending, nullptr)();
          return std::nullopt;
        }}};
  }

  AgentTransport launch() {
    std::vector<std::string> all{STAND_INS "/agent/agent.py", "--sessions", files / "agent",
                                 "--diary", files / "diary"};
    all.insert(all.end(), options.begin(), options.end());
    Child child({.program = "python3",
                 .arguments = std::move(all),
                 .pipe_input = true,
                 .pipe_output = true,
                 .pipe_errors = true});
    agent = child.id();
    Descriptor input = std::move(child.output);
    Descriptor output = std::move(child.input);
    return {.input = std::move(input),
            .output = std::move(output),
            .program = std::move(child),
            .server = {},
            .is_antigravity = is_antigravity,
            .account = account};
  }

  std::shared_ptr<WatchedTurn> begin(const std::string& turn, const std::string& text) {
    return begin(*sessions, turn, text);
  }
  std::shared_ptr<WatchedTurn> begin(ExternalSessions& there, const std::string& turn,
                                     const std::string& text) {
    const auto result = std::make_shared<WatchedTurn>();
    AgentPrompt prompt{.turn_id = turn,
                       .text = text,
                       .shown = text,
                       .blocks = {acp::TextContent{text}},
                       .result = result};
    EXPECT_TRUE(there.start(session, client, scope, std::move(prompt)));
    return result;
  }
  static std::string end(const std::shared_ptr<WatchedTurn>& turn) {
    const auto is_over = [](const auto& result) { return result.has_value(); };
    const TurnResult result = *wait_for(turn->until(is_over));
    constexpr std::array kEnds{"completed", "failed", "cancelled"};
    return std::string(kEnds[static_cast<std::size_t>(result.end)]) + ": " + result.text;
  }
  std::string ask(const std::string& text) {
    return end(begin("t" + std::to_string(++turns), text));
  }

  // Each stored turn as "what was said > status: answer".
  std::vector<std::string> history() {
    std::vector<std::string> all;
    for (const DialogTurnData& turn : store->load_whole_turns("chat", scope)) {
      std::string answer;
      for (const auto& round : turn.model_rounds) {
        for (const auto& item : round.text_items) answer += item.content;
      }
      all.push_back(turn.user_message.content + " > " + std::string(to_word(turn.status)) + ": " +
                    answer);
    }
    return all;
  }
  SessionMetadata metadata() { return store->find_metadata("chat", scope).value(); }
  std::string asked_of_agent() { return read_file(files / "diary").value_or(""); }
  void forget_diary() { fs::remove(files / "diary"); }
  void wait_until_asked(const std::string& method) {
    while (asked_of_agent().find(method) == std::string::npos) sleep_for(5ms);
  }

  const TemporaryDirectory files;
  const SessionScope scope{.workspace_id = "w1", .workspace_path = files / "project"};
  const EventBus events{4096};
  WorkspaceStore workspaces{StorageRoots::from_user_root(files.path())};
  KernelJournalDirectory journals;
  Channel<std::string> idle;
  DaemonPermissionBroker permissions;
  std::vector<PermissionRule> rules;
  UserQuestions questions;
  TokenUsage usage{StorageRoots::from_user_root(files.path())};
  const std::shared_ptr<RecordedChanges> changes = std::make_shared<RecordedChanges>();
  std::function<void()> before_prompt;   // called once, when the agent's session is open
  std::function<void()> before_sending;  // once, before a prompt that has to tell what was said
  std::vector<std::string> options;
  std::string session = "chat";
  std::string client = "stub";
  bool is_antigravity = false;
  std::optional<std::string> account;
  pid_t agent = 0;
  int turns = 0;
  std::optional<SessionStore> store;
  std::optional<ExternalSessions> sessions;
};

TEST_F(ExternalSessionsTest, RunsTurnsAndKeepsThem) {
  auto heard = events.subscribe();
  EXPECT_EQ(ask("think hm\nsay Hello\nwrite a.txt one\nsay Done"), "completed: Done");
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
    if (event.payload["turnId"].text() == "t1" && event.name.starts_with(kArea)) {
      names.push_back(event.name.substr(kArea.size()));
    }
  }
  EXPECT_THAT(names, ElementsAre("dialog-turn-started", "model-round-started", "text-chunk",
                                 "text-chunk", "tool-event", "tool-event", "tool-event",
                                 "model-round-completed", "model-round-started", "text-chunk",
                                 "model-round-completed", "dialog-turn-completed"));
}

TEST_F(ExternalSessionsTest, TakesEachTurnOnce) {
  const auto first = begin("t1", "sleep 60");
  AgentPrompt again{.turn_id = "t1", .text = "sleep 60", .shown = "sleep 60"};
  EXPECT_FALSE(sessions->start("chat", "stub", scope, again));
  again.turn_id = "t2";
  EXPECT_THROW(sessions->start("chat", "stub", scope, again), AgentFailure);
  EXPECT_FALSE(sessions->hold("chat"));
  EXPECT_EQ(sessions->cancel("chat", "t9"), DialogCancelStatus::stale_turn);
  EXPECT_EQ(sessions->cancel("chat", "t1"), DialogCancelStatus::cancelled);
  EXPECT_EQ(end(first), "cancelled: ");
  again.turn_id = "t1";
  EXPECT_FALSE(sessions->start("chat", "stub", scope, again));
  again.shown = "other";
  EXPECT_THROW(sessions->start("chat", "stub", scope, again), AgentFailure);
  EXPECT_TRUE(sessions->has_taken("chat", "t1"));
  EXPECT_FALSE(sessions->has_taken("chat", "t2"));
}

// What the agent knows comes before it in the history, and has yet to be heard.
TEST_F(ExternalSessionsTest, TakesATurnOnceThatWaitsForItsPlace) {
  EXPECT_EQ(ask("say one"), "completed: one");
  EXPECT_THAT(ask("die"), HasSubstr("Operation outcome is unknown"));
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

TEST_F(ExternalSessionsTest, StopsATurnWhereverItIs) {
  // Before the agent has a session, at work, and while it waits for an answer.
  options = {"--mute", "session/new"};
  auto turn = begin("a", "say never");
  wait_until_asked("session/new");
  sessions->cancel("chat", {});
  EXPECT_EQ(end(turn), "cancelled: ");
  options = {};

  for (const char* work : {"sleep 60", "late rm"}) {
    forget_diary();
    turn = begin(work, work);
    wait_until_asked("session/prompt");
    sessions->cancel("chat", {});
    EXPECT_EQ(end(turn), "cancelled: ");
  }

  auto heard = events.subscribe();
  turn = begin("c", "ask rm");
  for (;;) {
    const auto event = std::get<0>(wait_for(heard));
    if (event->name == "backend-event-acppermissionrequest") break;
  }
  sessions->cancel("chat", {});
  EXPECT_EQ(end(turn), "cancelled: ");
  EXPECT_EQ(ask("say there"), "completed: there");
  EXPECT_EQ(history().size(), 5u);
}

TEST_F(ExternalSessionsTest, LetsAntigravityAskTheUser) {
  session = "quiz";
  client = "agy-at-work";  // whatever the user calls it
  is_antigravity = true;
  sessions->create({.client_id = client, .scope = scope, .id = session, .name = "Quiz"});
  const std::string form =
      R"(form {"required": ["ok"], "properties": {"ok": {"type": "boolean"}}})";
  std::shared_ptr<WatchedTurn> turn;
  // Gives the question's name, once its card has been told and then itself.
  const auto hear_question = [&](const std::string& text) {
    auto heard = events.subscribe();
    turn = begin("t" + std::to_string(++turns), text);
    std::string card;
    for (;;) {
      const auto event = std::get<0>(wait_for(heard));
      if (event->name == "agentic://tool-event") {
        EXPECT_EQ(event->payload["toolEvent"]["tool_name"], "AskUserQuestion");
        card = event->payload["toolEvent"]["tool_id"].text().value_or("");
      } else if (event->name == "agentic://user-question-required") {
        EXPECT_EQ(event->payload["toolId"], card);
        return card;
      }
    }
  };
  questions.answer({hear_question(form)}, {{"0", "Yes"}});
  EXPECT_EQ(end(turn), R"(completed: {"action": "accept", "content": {"ok": true}})");
  questions.answer({hear_question(form)}, {{"0", "Perhaps"}});
  EXPECT_THAT(end(turn), HasSubstr("Answer does not match"));
  questions.answer({hear_question("ask Run interaction_choice")}, {{"0", "Reject"}});
  EXPECT_EQ(end(turn), "completed: no");
  hear_question(form);
  sessions->cancel(session, {});
  EXPECT_EQ(end(turn), "cancelled: ");
  EXPECT_TRUE(questions.pending(session).empty());

  std::string cards;
  for (const DialogTurnData& it : store->load_whole_turns(session, scope)) {
    for (const auto& round : it.model_rounds) {
      for (const auto& tool : round.tool_items) {
        cards += tool.tool_name + ' ' + tool.status.value() + '\n';
      }
    }
  }
  EXPECT_EQ(cards,
            "AskUserQuestion completed\nAskUserQuestion error\nAskUserQuestion completed\n"
            "AskUserQuestion cancelled\n");
}

// The agent has left its conversation with the account before.
TEST_F(ExternalSessionsTest, GoesOnWithAnotherAccount) {
  is_antigravity = true;
  account = "ann";
  EXPECT_EQ(ask("say one"), "completed: one");
  EXPECT_THAT(ask("die"), StartsWith("failed"));  // only its own session would do now
  const auto agent = sessions->agent("chat", "stub", scope, true);
  for (const char* next : {"bob", "ann"}) {
    account = next;
    EXPECT_FALSE(agent->is_up_to_date());
    forget_diary();
    EXPECT_THAT(ask("context"), HasSubstr("prior_conversation_history"));
    EXPECT_THAT(asked_of_agent(), Not(HasSubstr("session/load")));
    EXPECT_EQ(metadata().custom("acpAntigravityAccountId"), next);
    EXPECT_TRUE(agent->is_up_to_date());
  }
  forget_diary();
  EXPECT_EQ(ask("say on"), "completed: on");
  EXPECT_EQ(asked_of_agent(), "session/prompt\n");
}

// Nothing was said yet, so the model is all that the chat has of the account before.
TEST_F(ExternalSessionsTest, TakesTheModelsOfAnotherAccount) {
  is_antigravity = true;
  account = "ann";
  {
    const auto agent = sessions->agent("chat", "stub", scope, true);
    const auto alone = agent->talking().lock();
    const AgentPlace place = sessions->place_of("chat", scope);
    agent->choose_model(place, "vendor/big", {});
    EXPECT_THROW(agent->choose_model(place, "vendor/none", {}), AgentFailure);
  }
  account = "bob";
  options = {"--only", "small"};
  EXPECT_EQ(ask("say one"), "completed: one");
  EXPECT_EQ(metadata().model_name, "small");
}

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

TEST_F(ExternalSessionsTest, GoesOnAfterEitherSideHasDied) {
  EXPECT_EQ(ask("say one"), "completed: one");
  EXPECT_THAT(ask("say two\ndie"), HasSubstr("Operation outcome is unknown"));
  EXPECT_EQ(history().back(), "say two\ndie > error: two");
  EXPECT_TRUE(AgentFields(metadata()).binding().restore_required);
  forget_diary();
  EXPECT_EQ(ask("history"), "completed: say one | say two\ndie");
  EXPECT_THAT(asked_of_agent(), HasSubstr("session/load"));
  EXPECT_FALSE(AgentFields(metadata()).binding().restore_required);

  const auto lost = begin("last", "say three\nsleep 60");
  wait_until_asked("session/prompt\nsession/prompt");
  start();
  EXPECT_EQ(end(lost), "cancelled: ");
  EXPECT_EQ(ask("say four"), "completed: four");
  EXPECT_THAT(history(), testing::Contains(HasSubstr("say three\nsleep 60 > cancelled")));
}

// Also with the daemon's own tools, and whatever else is allowed.
TEST_F(ExternalSessionsTest, DoesNothingThatTheUserForbids) {
  EXPECT_EQ(ask("say here"), "completed: here");
  permissions.set_session_mode("chat", DaemonPermissionMode::full_access);
  std::ofstream(*scope.workspace_path + "/secret.txt") << "x";
  rules = {{"ExecCommand", "rm *", PermissionEffect::deny},
           {"Read", "secret.txt", PermissionEffect::deny}};
  for (const auto& [command, is_allowed] : std::initializer_list<std::pair<const char*, bool>>{
           {"touch x", true}, {"rm x", false}, {"cat secret.txt", false}}) {
    EXPECT_EQ(sessions->may_call("chat", "job_start", "Start", {{"command", command}}), is_allowed)
        << command;
    EXPECT_EQ(ask(std::string("ask ") + command), is_allowed ? "completed: yes" : "completed: no");
  }
}

TEST_F(ExternalSessionsTest, KnowsWhatWasSaidInAnotherWindow) {
  EXPECT_EQ(ask("say one"), "completed: one");
  ExternalSessions other(parts());
  EXPECT_EQ(end(begin(other, "there", "say two")), "completed: two");
  forget_diary();
  EXPECT_EQ(ask("history"), "completed: say one | say two");
  EXPECT_EQ(ask("say on"), "completed: on");
  EXPECT_EQ(asked_of_agent(), "initialize\nsession/resume\nsession/prompt\nsession/prompt\n");
}

TEST_F(ExternalSessionsTest, StoresWhatWasSaidBeforeALongSilence) {
  const auto turn = begin("t1", "say half\nsleep 600");
  while (!history().back().ends_with("inprogress: half")) sleep_for(50ms);
  sessions->cancel("chat", "t1");
  EXPECT_EQ(end(turn), "cancelled: ");
}

TEST_F(ExternalSessionsTest, PassesOverWhatNobodyUnderstands) {
  EXPECT_EQ(ask("babble\nsay on"), "completed: on");
}

// The stop may overtake the start, as both are requests.
TEST_F(ExternalSessionsTest, StopsATurnThatIsAboutToBegin) {
  sessions->cancel("chat", "t9");
  EXPECT_EQ(end(begin("t9", "say never")), "cancelled: ");
  // The agent has never heard of it, so it gets to know all that belongs to the beginning.
  bool was_told = false;
  before_sending = [&] { was_told = true; };
  EXPECT_EQ(ask("say there"), "completed: there");
  EXPECT_TRUE(was_told);
}

TEST_F(ExternalSessionsTest, DeletesAChatAsATurnBegins) {
  for (int round = 0; round < 10; ++round) {
    session = "chat" + std::to_string(round);
    sessions->create({.client_id = "stub", .scope = scope, .id = session});
    AgentPrompt prompt{.turn_id = "t", .text = "x", .shown = "x"};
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
  for (const Case& it : {Case{"whole", {}, "no"}, Case{"curt", {"--curt"}, "no"},
                         // It begins anew, and is told what was said.
                         Case{"forgetful", {"--without", "load", "--without", "resume"}, "yes"}}) {
    SCOPED_TRACE(it.name);
    options = it.options;
    session = it.name;
    sessions->create({.client_id = "stub", .scope = scope, .id = session});
    {
      const auto chosen = sessions->agent(session, "stub", scope, true);
      const auto alone = chosen->talking().lock();
      const AgentPlace place = sessions->place_of(session, scope);
      chosen->choose_model(place, "vendor/big", {});
      chosen->choose_option(place, "effort", "high", {});
    }
    EXPECT_EQ(ask("say The word is plum"), "completed: The word is plum");
    sessions->stop_agents({}, "test");
    const bool is_told = ask("context").find("prior_conversation_history") != std::string::npos;
    EXPECT_EQ(is_told ? "yes" : "no", std::string(it.told));
    const auto now = sessions->agent(session, "stub", scope, true)->options().get();
    EXPECT_EQ(now->current_model_id, "vendor/big");
    EXPECT_EQ(confirmed_thought(*now), "high");
  }
}

TEST_F(ExternalSessionsTest, BeginsWithWhatTheUserWantsOrNotAtAll) {
  session = "wish";
  sessions->create({.client_id = "stub",
                    .scope = scope,
                    .id = session,
                    .overrides = {.model_id = "nope", .thought_level = "high"}});
  for (int tries = 0; tries < 2; ++tries) {
    EXPECT_THAT(ask("say one"), HasSubstr("No such model"));
  }
  {
    const auto wished = sessions->agent(session, "stub", scope, true);
    const auto alone = wished->talking().lock();
    const AgentPlace place = sessions->place_of(session, scope);
    wished->open_to_choose(place);
    EXPECT_EQ(wished->choose_model(place, "vendor/big", {}).current_model_id, "vendor/big");
  }
  EXPECT_EQ(ask("say one"), "completed: one");
  EXPECT_EQ(store->find_metadata(session, scope)->model_name, "vendor/big");
}

TEST_F(ExternalSessionsTest, KeepsItsModelWhenTheAgentRefusesAnother) {
  options = {"--refuse", "session/set_model", "--refuse", "session/set_config_option"};
  const auto agent = sessions->agent("chat", "stub", scope, true);
  const AgentPlace place = sessions->place_of("chat", scope);
  {
    const auto alone = agent->talking().lock();
    EXPECT_THROW(agent->choose_model(place, "vendor/big", {}), AgentFailure);
    EXPECT_THROW(agent->choose_option(place, "effort", "high", {}), AgentFailure);
  }
  EXPECT_EQ(ask("say one"), "completed: one");
  EXPECT_EQ(metadata().model_name, "small");
}

TEST_F(ExternalSessionsTest, KnowsCommandsThatAnAgentTellsEarly) {
  options = {"--early"};
  EXPECT_EQ(ask("say one"), "completed: one");
  const auto known = AgentFields(metadata()).options();
  EXPECT_EQ(known->available_commands->size(), 1u);
}

TEST_F(ExternalSessionsTest, DropsANoteOfATurnThatHasEnded) {
  EXPECT_EQ(ask("say one"), "completed: one");
  Json ended = to_json(store->load_whole_turns("chat", scope).back());
  ended.set("status", "inprogress");
  for (const Json& note : {ended, Json{{"x", 1}}}) {
    change_custom(*store, "chat", scope,
                  [&](JsonObject& custom) { custom.set(kPendingTurn, note); });
    EXPECT_EQ(ask("say two"), "completed: two");
    EXPECT_EQ(history().front(), "say one > completed: one");
  }
}

TEST_F(ExternalSessionsTest, GoesOnAfterAnAgentHasDiedBeforeItWasAsked) {
  EXPECT_EQ(ask("say one"), "completed: one");
  before_prompt = [this] { sessions->agent("chat", "stub", scope, true)->stop("test"); };
  EXPECT_THAT(ask("say two"), StartsWith("failed: "));
  EXPECT_EQ(ask("history"), "completed: say one");
}

TEST_F(ExternalSessionsTest, TakesTheAnswerOfAnAgentThatHasLeftSince) {
  changes->next = [this] {
    const auto agent = sessions->agent("chat", "stub", scope, true);
    while (agent->is_running()) sleep_for(5ms);
    sleep_for(50ms);  // until all that it has said is closed
  };
  EXPECT_EQ(ask("write a.txt one\nsay Done\nleave"), "completed: Done");
}

TEST_F(ExternalSessionsTest, TellsANewSessionWhatTheLostOneKnew) {
  EXPECT_EQ(ask("say The word is plum"), "completed: The word is plum");
  start();
  fs::remove_all(files / "agent");
  fs::create_directories(files / "agent");
  EXPECT_THAT(ask("context"), HasSubstr("<brask_prior_conversation_history>"));
  EXPECT_THAT(ask("context"), Not(HasSubstr("history>")));
}

// Somebody else writes to the session for longer than anybody waits.
TEST_F(ExternalSessionsTest, KeepsTheEndOfATurnUntilItIsStored) {
  const auto turn = begin("t1", "steer 60");
  wait_until_asked("session/prompt");
  const auto directory = store->find_directory("chat", scope).value();
  std::optional<FileLock> lock;
  while (!(lock = try_lock_session(directory, "chat"))) sleep_for(5ms);
  while (!sessions->steer("chat", "on")) sleep_for(5ms);
  EXPECT_EQ(end(turn), "completed: [on]");
  EXPECT_THROW(begin("t2", "say two"), Failure);
  lock.reset();
  start();
  EXPECT_THAT(history(), ElementsAre("steer 60 > completed: [on]"));
}

// As when the disk fails, or the daemon has too many files open.
TEST_F(ExternalSessionsTest, HearsTheAgentOutWhenNothingCanBeStored) {
  EXPECT_EQ(ask("say one"), "completed: one");
  change_custom(*store, "chat", scope, [](JsonObject& custom) { custom.set(kSeedPending, true); });
  const fs::path record = store->find_directory("chat", scope).value() / "chat/metadata.json";
  const fs::path aside = files / "aside";
  before_sending = [&] {
    fs::rename(record, aside);
    fs::create_directory(record);
  };
  EXPECT_EQ(ask("say two"), "completed: two");
  fs::remove(record);
  fs::rename(aside, record);
  EXPECT_EQ(ask("say three"), "completed: three");
  EXPECT_THAT(history(), ElementsAre(HasSubstr("completed: one"), HasSubstr("completed: two"),
                                     HasSubstr("completed: three")));
}

TEST_F(ExternalSessionsTest, SpeaksToARunningTurn) {
  EXPECT_FALSE(sessions->steer("chat", "early"));
  const auto turn = begin("t1", "steer 60");
  wait_until_asked("session/prompt");
  while (!sessions->steer("chat", "faster")) sleep_for(5ms);
  EXPECT_EQ(end(turn), "completed: [faster]");
  EXPECT_FALSE(sessions->steer("chat", "late"));
}

TEST_F(ExternalSessionsTest, LetsTheUserChooseHowTheAgentWorks) {
  const auto agent = sessions->agent("chat", "stub", scope, true);
  const AgentPlace place = sessions->place_of("chat", scope);
  {
    const auto alone = agent->talking().lock();
    EXPECT_EQ(agent->choose_model(place, "vendor/big", "small").current_model_id, "vendor/big");
    EXPECT_THROW(agent->choose_option(place, "effort", "max", "small"), AgentFailure);
    EXPECT_EQ(confirmed_thought(agent->choose_option(place, "effort", "high", {})), "high");
    EXPECT_THROW(agent->choose_option(place, "effort", "none", {}), AgentFailure);
  }
  EXPECT_FALSE(AgentFields(metadata()).is(kSelectionUnconfirmed));
  // A new session of the agent gets the same.
  start();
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
    const auto alone = agent->talking().lock();
    EXPECT_EQ(agent->choose_model(place, "vendor/big", "small").current_model_id, "vendor/big");
    EXPECT_EQ(agent->choose_option(place, "model", "small", {}).current_model_id, "small");
    EXPECT_EQ(agent->choose_option(place, "model", "vendor/big", {}).current_model_id,
              "vendor/big");
  }
  EXPECT_TRUE(agent->is_up_to_date());
  agent->stop("test");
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
    forget_diary();
    begin(id, "sleep 60");
    wait_until_asked("session/prompt");
  }
  for (const char* id : {"c", "d", "e"}) {
    add(id);
    const auto alone = agents.back()->talking().lock();
    agents.back()->start(sessions->place_of(id, scope));
  }
  sessions->stop_idle_agents();
  std::vector<std::string> running;
  for (const auto& agent : agents) {
    if (agent->is_running()) running.push_back(agent->id);
  }
  EXPECT_THAT(running, ElementsAre("a", "b", "e"));
}

TEST_F(ExternalSessionsTest, LeavesNoAgentBehind) {
  options = {"--deaf"};
  std::vector<pid_t> agents;
  for (int number = 0; number < 10; ++number) {
    const std::string id = "chat" + std::to_string(number);
    sessions->create({.client_id = "stub", .scope = scope, .id = id});
    const auto chat = sessions->agent(id, "stub", scope, true);
    const auto alone = chat->talking().lock();
    chat->start(sessions->place_of(id, scope));
    agents.push_back(agent);
  }
  sessions.reset();
  for (const pid_t id : agents) EXPECT_EQ(kill(id, 0), -1);
}

TEST_F(ExternalSessionsTest, EndsWhatRunsInADeletedSession) {
  store->add_closer([&](const std::string& session) { return sessions->close(session); });
  const auto turn = begin("t1", "stubborn 60");
  wait_until_asked("session/prompt");
  store->delete_session("chat", scope, events);
  EXPECT_THAT(end(turn), HasSubstr("failed"));
  EXPECT_EQ(kill(agent, 0), -1);
  EXPECT_FALSE(store->find_metadata("chat", scope));
}

}  // namespace
}  // namespace brask
