#include "external_agents/corvale/corvale_server.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <fstream>

#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/test_file.h"
#include "external_agents/corvale/session_config.h"
#include "memory/memory_extension.h"
#include "models/engine_settings.h"
#include "models/wire/test_model.h"

namespace brask {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

TestModel::Answer runs(const std::string& command) {
  const Json arguments = {{"command", command}, {"description", "Look"}};
  const Json call = {{"index", 0},
                     {"id", "call_1"},
                     {"type", "function"},
                     {"function", {{"name", "bash"}, {"arguments", write_json(arguments)}}}};
  return TestModel::streams(TestModel::delta({{"tool_calls", JsonArray{call}}}) +
                            TestModel::end("tool_calls"));
}

// An update in a few words.
std::string told(const Json& params) {
  const auto read = acp::read_session_update(params);
  const auto& update = read->update;
  const auto text = [](const acp::ContentBlock& block) {
    return block.as<acp::TextContent>()->text;
  };
  if (const auto* it = update.as<acp::UserChunk>()) return "hears " + text(it->content);
  if (const auto* it = update.as<acp::MessageChunk>()) return "says " + text(it->content);
  if (const auto* it = update.as<acp::ThoughtChunk>()) return "thinks " + text(it->content);
  if (const auto* it = update.as<acp::ToolCall>()) {
    return "calls " + std::string((*it->raw_input)["command"].text().value()) +
           (it->status == acp::ToolStatus::completed ? ", completed" : "");
  }
  if (const auto* it = update.as<acp::ToolCallUpdate>())
    return "" + std::string(to_word(*it->status));
  return "";
}

struct CorvaleServerTest : testing::Test {
  const TemporaryDirectory files;
  const EventBus events{64};
  ConfigStore settings{files / "app.json"};
  PublicCatalogService known{files / "catalog.json"};
  DaemonModelCatalog models{settings, known};
  const StoredRules rules{StorageRoots::from_user_root(files.path()), settings};
  MemoryEngine memory{StorageRoots::from_user_root(files.path())};
  const CorvaleHost host{models, settings, rules.all, memory, files / "sessions"};
  const std::string workdir = [this] {
    std::filesystem::create_directory(files / "work");
    return (files / "work").string();
  }();
  std::function<acp::PermissionOutcome(const acp::PermissionRequest&)> decide;
  Guarded<std::vector<std::string>> asked;

  void use(const TestModel& model) {
    const EngineSettings config = model.config();
    settings.update(
        "ai.models",
        [&](const Json*) {
          return JsonArray{{{"id", "m"},
                            {"name", "Test"},
                            {"provider", "openai"},
                            {"model_name", config.model},
                            {"base_url", config.api_base},
                            {"api_key", *config.api_key},
                            {"enabled", true}}};
        },
        events);
  }

  AgentConnection connect() {
    return AgentConnection("corvale", corvale_in_process(host),
                           {.permit = [this](const acp::PermissionRequest& request) {
                             asked.lock()->push_back(std::string(
                                 (*request.tool_call.raw_input)["command"].text().value()));
                             return acp::PermissionResponse{decide(request)};
                           }});
  }

  static Json prompt(const std::string& session, const std::string& text) {
    return to_json(acp::PromptRequest{session, {acp::TextContent{text}}});
  }
  static acp::StopReason say(AgentConnection& agent, const std::string& session,
                             const std::string& text) {
    return from_json<acp::PromptResponse>(
               agent.request("session/prompt", prompt(session, text), 60s))
        .stop_reason;
  }
  static std::vector<std::string> heard(SessionUpdates& updates) {
    std::vector<std::string> all;
    while (updates.size() > 0) {
      std::string words = told(**updates.try_take());
      if (!words.empty()) all.push_back(std::move(words));
    }
    return all;
  }
};

acp::PermissionOutcome allow(const acp::PermissionRequest&) {
  return acp::PermissionSelected{"allow_once"};
}

TEST_F(CorvaleServerTest, AsksBeforeItChangesAnything) {
  const TestModel model({runs("cat here"), runs("echo new > here"), runs("rm here"),
                         TestModel::says({"All ", "done"})});
  use(model);
  std::ofstream(files / "work/here") << "old";
  decide = [](const acp::PermissionRequest& request) -> acp::PermissionOutcome {
    const auto command = (*request.tool_call.raw_input)["command"].text();
    return acp::PermissionSelected{command->starts_with("rm") ? "reject_once" : "allow_once"};
  };
  AgentConnection agent = connect();
  agent.initialize(60s);
  const auto opened = agent.new_session({.cwd = workdir}, 60s);
  const std::string session = *opened.answer.session_id;
  const auto answer = from_json<acp::PromptResponse>(
      agent.request("session/prompt", prompt(session, "Renew it"), 60s));
  EXPECT_EQ(answer.stop_reason, acp::StopReason::end_turn);
  EXPECT_THAT(heard(*opened.updates),
              ElementsAre("calls cat here", "completed", "calls echo new > here", "completed",
                          "calls rm here", "failed", "says All ", "says done"));
  EXPECT_THAT(*asked.lock(), ElementsAre("echo new > here", "rm here"));
  EXPECT_EQ(read_file(files / "work/here"), "new\n");
  const std::string first = write_json(model.asked(0)["messages"]);
  EXPECT_THAT(first, HasSubstr("Workdir: " + workdir));
  EXPECT_THAT(first, HasSubstr("Renew it"));
}

// The application tells it before the first prompt what is remembered.
TEST_F(CorvaleServerTest, HearsWhatHoldsNoLonger) {
  const TestModel model(std::vector(3, TestModel::says({"Noted"})));
  use(model);
  const MemoryView here =
      memory.view(memory.roots_for({.workspace = workdir}), Hearers::as_chosen());
  const std::string server = here.remember({.text = "The test server is alpha"}).id;
  const std::string tom = here.remember({.text = "Tom leaves in March"}).id;
  AgentConnection agent = connect();
  agent.initialize(60s);
  const std::string session = *agent.new_session({.cwd = workdir}, 60s).answer.session_id;
  const std::string known =
      introduce_memories(here, here.snapshot(), "", {.hears_of_tools = true}).text;
  say(agent, session, "<brask_session_context>\n" + known + "</brask_session_context>\nHello");
  here.update(server, {.text = "The test server is beta"});
  here.forget(tom);
  for (const bool is_told : {true, false}) {
    say(agent, session, "Go on");
    const Json said = model.asked(is_told ? 1 : 2)["messages"];
    const std::string last = write_json(said.array()->back());
    EXPECT_EQ(last.find("The test server is beta") != last.npos, is_told) << last;
    EXPECT_EQ(last.find("Tom leaves in March") != last.npos, is_told);
  }
}

TEST_F(CorvaleServerTest, KeepsNothingOfADeletedChat) {
  const TestModel model(std::vector(4, TestModel::says({"Noted"})));
  use(model);
  std::vector<std::string> kept;
  for (const char* chat : {"", "gone", "gone", "other"}) {  // a chat has several after going back
    AgentConnection agent("corvale", corvale_in_process(host, {}, chat), {});
    agent.initialize(60s);
    const std::string session = *agent.new_session({.cwd = workdir}, 60s).answer.session_id;
    say(agent, session, "My password is HORSE99");
    if (std::string_view(chat) != "gone") kept.push_back(session);
  }
  for (const StoredSession& it : stored_sessions(host.sessions)) {
    if (it.chat == "gone") delete_stored_session(it.directory);
  }
  std::vector<std::string> left;
  for (const auto& session : std::filesystem::directory_iterator(host.sessions)) {
    left.push_back(session.path().filename());
  }
  EXPECT_THAT(left, testing::UnorderedElementsAreArray(kept));
}

TEST_F(CorvaleServerTest, ObeysTheHooksOfTheUser) {
  const TestModel model({runs("touch never"), TestModel::says({"I may not"})});
  use(model);
  decide = allow;
  AgentConnection agent = connect();
  agent.initialize(60s);
  const auto opened = agent.new_session({.cwd = workdir}, 60s);
  // Also those that he has set since the session was opened.
  settings.edit([](Json& document) {
    document.member("ai").set("shell_hooks",
                              {{"pre_bash", JsonArray{"echo not today >&2; exit 1"}}});
  });
  EXPECT_EQ(say(agent, *opened.answer.session_id, "Touch it"), acp::StopReason::end_turn);
  EXPECT_FALSE(std::filesystem::exists(files / "work/never"));
  EXPECT_THAT(write_json(model.asked(1)["messages"]), HasSubstr("not today"));
}

TEST_F(CorvaleServerTest, TellsHooksHowEachTurnHasEnded) {
  const TestModel model({TestModel::says({"Hi"}), TestModel::fails(400, "No such model")});
  use(model);
  settings.edit([](Json& document) {
    document.member("ai").set("shell_hooks", {{"on_session_start", JsonArray{"cat >> told"}},
                                              {"post_turn", JsonArray{"cat >> told"}}});
  });
  AgentConnection agent = connect();
  const std::string session = *agent.new_session({.cwd = workdir}, 60s).answer.session_id;
  // There is nothing to sum up yet, and that is no turn.
  EXPECT_EQ(say(agent, session, "/compact"), acp::StopReason::end_turn);
  EXPECT_EQ(say(agent, session, "Hello"), acp::StopReason::end_turn);
  EXPECT_THROW(say(agent, session, "Again"), JsonRpcError);
  const std::string of_session = R"("session":")" + session + R"(")";
  EXPECT_EQ(read_file(files / "work/told"),
            R"({"event":"on_session_start",)" + of_session + "}\n" + R"({"event":"post_turn",)" +
                of_session + R"(,"status":"replied","turn":1})" + "\n" +
                R"({"event":"post_turn",)" + of_session + R"(,"status":"error","turn":2})" + "\n");
}

TEST_F(CorvaleServerTest, EndsATurnThatIsCancelledAtAnyMoment) {
  const std::vector<TestModel::Answer> answers = {
      [](auto& connection) { TestModel::begin_stream(connection, ""); }, runs("touch never"),
      runs("touch busy; sleep 600"), TestModel::says({"Here"})};
  std::atomic<std::size_t> prompts = 0;  // a cancelled one may have come to the model or not
  const TestModel model({[&](auto& connection) { answers[prompts](connection); }});
  use(model);
  AgentConnection agent = connect();
  const auto opened = agent.new_session({.cwd = workdir}, 60s);
  const std::string session = *opened.answer.session_id;
  const auto cancel = [&] {
    agent.notify("session/cancel", to_json(acp::SessionRequest{session}));
  };
  const auto reason = [](JsonRpcPeer::Request& request) {
    return from_json<acp::PromptResponse>(wait_for(request)).stop_reason;
  };

  // At once: most often before anybody has looked at it.
  auto unseen = agent.start("session/prompt", prompt(session, "Wait"));
  cancel();
  EXPECT_EQ(reason(unseen), acp::StopReason::cancelled);

  // While it asks.
  Watched<bool> asking;
  decide = [&](const acp::PermissionRequest&) -> acp::PermissionOutcome {
    asking.set(true);
    wait_for(asking.until(false));
    return acp::PermissionCancelled();
  };
  prompts = 1;
  auto question = agent.start("session/prompt", prompt(session, "Ask"));
  wait_for(asking.until(true));
  cancel();
  EXPECT_EQ(reason(question), acp::StopReason::cancelled);
  asking.set(false);

  // While a command runs.
  decide = allow;
  prompts = 2;
  auto running = agent.start("session/prompt", prompt(session, "Run"));
  while (asked.lock()->size() < 2) sleep_for(1ms);
  cancel();
  EXPECT_EQ(reason(running), acp::StopReason::cancelled);

  prompts = 3;
  EXPECT_EQ(say(agent, session, "Still there?"), acp::StopReason::end_turn);
  EXPECT_FALSE(std::filesystem::exists(files / "work/never"));
}

TEST_F(CorvaleServerTest, TakesWordsIntoARunningTurn) {
  const TestModel model({runs("touch it"), TestModel::says({"Done"})});
  use(model);
  AgentConnection agent = connect();
  const std::string session = *agent.new_session({.cwd = workdir}, 60s).answer.session_id;
  const auto steer = [&] {
    return agent.request("_session/steering", prompt(session, "Call it that"), 60s)["outcome"];
  };
  EXPECT_EQ(steer(), "promptRequired");
  decide = [&](const acp::PermissionRequest& request) {
    EXPECT_EQ(steer(), "injected");
    return allow(request);
  };
  EXPECT_EQ(say(agent, session, "Make a file"), acp::StopReason::end_turn);
  EXPECT_THAT(write_json(model.asked(1)), HasSubstr("Call it that"));
}

TEST_F(CorvaleServerTest, GoesOnWithWhatHasBecomeOfItsTranscript) {
  const TestModel model({TestModel::says({"I will remember the cucumber"})});
  use(model);
  std::string session;
  {
    AgentConnection agent = connect();
    session = *agent.new_session({.cwd = workdir}, 60s).answer.session_id;
    say(agent, session, "The word is cucumber");
    say(agent, session, "Which word?");
  }
  const auto file = host.sessions / session / "transcript.json";
  std::string text = read_file(file).value();
  for (std::size_t at; (at = text.find("cucumber")) != text.npos;) text.replace(at, 8, "tomato");
  std::ofstream(file) << text;

  AgentConnection agent = connect();
  const auto load = [&](const std::string& id) {
    return agent.request("session/load", to_json(acp::OpenRequest{id, workdir}), 60s);
  };
  load(session);
  const auto updates = agent.hear(session);
  say(agent, session, "And now?");
  const std::string sent = write_json(model.asked(2)["messages"]);
  EXPECT_THAT(sent, HasSubstr("The word is tomato"));
  EXPECT_THAT(sent, HasSubstr("And now?"));
  EXPECT_THAT(sent, Not(HasSubstr("cucumber")));
  say(agent, session, "/CONTEXT");
  EXPECT_THAT(heard(*updates).back(), HasSubstr("- Model edits adopted: 1"));
  for (const char* id : {"", "..", "a/b"}) EXPECT_THROW(load(id), JsonRpcError) << id;
}

TEST_F(CorvaleServerTest, ShowsAnotherDayWhatWasSaid) {
  const TestModel model({runs("cat here"), TestModel::says({"It's empty"})});
  use(model);
  std::ofstream(files / "work/here") << "";
  decide = allow;
  std::string session;
  {
    AgentConnection agent = connect();
    agent.new_session({.cwd = workdir}, 60s);  // nothing is said there
    session = *agent.new_session({.cwd = workdir}, 60s).answer.session_id;
    say(agent, session, "What is in it?\nLook.");
    AgentConnection application("corvale", corvale_in_process(host, {}, "chat"), {.permit = {}});
    say(application, *application.new_session({.cwd = workdir}, 60s).answer.session_id, "Secret");
  }
  AgentConnection agent = connect();
  const Json listed = agent.request("session/list", {{"cwd", workdir}}, 60s)["sessions"];
  ASSERT_EQ(listed.array()->size(), 1u) << write_json(listed);
  EXPECT_EQ(listed.array()->front()["sessionId"], session);
  EXPECT_EQ(listed.array()->front()["title"], "What is in it?");
  EXPECT_TRUE(agent.request("session/list", {{"cwd", "/"}}, 60s)["sessions"].array()->empty());

  const auto updates = agent.hear(session);
  agent.request("session/load", to_json(acp::OpenRequest{session, workdir}), 60s);
  EXPECT_THAT(heard(*updates), ElementsAre("hears What is in it?\nLook.",
                                           "calls cat here, completed", "says It's empty"));
}

TEST_F(CorvaleServerTest, FollowsACorrectedAddress) {
  const TestModel before({TestModel::says({"Old"})}), after({TestModel::says({"New"})});
  use(before);
  AgentConnection agent = connect();
  const auto opened = agent.new_session({.cwd = workdir}, 60s);
  say(agent, *opened.answer.session_id, "One");
  use(after);
  say(agent, *opened.answer.session_id, "Two");
  EXPECT_THAT(heard(*opened.updates), ElementsAre("says Old", "says New"));
}

TEST_F(CorvaleServerTest, GoesBackToItsModelOnceThatIsOnAgain) {
  const TestModel mine({TestModel::says({"Mine"}), TestModel::says({"Mine again"})}),
      other({TestModel::says({"Other"})});
  use(mine);
  std::string session;
  {
    AgentConnection agent = connect();
    session = *agent.new_session({.cwd = workdir}, 60s).answer.session_id;
    say(agent, session, "One");
  }
  const auto switch_mine = [&](bool on) {
    settings.update(
        "ai.models",
        [&](const Json* now) {
          Json its = (*now->array())[0], others = its;
          its.set("enabled", on);
          others.set("id", "other");
          others.set("enabled", true);
          others.set("base_url", other.config().api_base);
          return JsonArray{its, others};
        },
        events);
  };
  switch_mine(false);
  AgentConnection agent = connect();
  const auto updates = agent.hear(session);
  agent.request("session/load", to_json(acp::OpenRequest{session, workdir}), 60s);
  heard(*updates);
  say(agent, session, "Two");
  switch_mine(true);
  say(agent, session, "Three");
  EXPECT_THAT(heard(*updates), ElementsAre("says Other", "says Mine again"));
}

TEST_F(CorvaleServerTest, ObeysANewPolicyInTheMiddleOfATurn) {
  const TestModel model({runs("touch a"), runs("touch b"), TestModel::says({"Done"})});
  use(model);
  AgentConnection agent = connect();
  const std::string session = *agent.new_session({.cwd = workdir}, 60s).answer.session_id;
  const auto policy = [&](const char* value) {
    return write_json(agent.request(
        "session/set_config_option",
        to_json(acp::SetConfigOptionRequest{session, "permission_policy", value}), 60s));
  };
  decide = [&](const acp::PermissionRequest& request) {
    EXPECT_THAT(policy("auto_approve"), HasSubstr(R"("currentValue":"auto_approve")"));
    return allow(request);
  };
  say(agent, session, "Make them");
  EXPECT_THAT(*asked.lock(), ElementsAre("touch a"));
  EXPECT_TRUE(std::filesystem::exists(files / "work/b"));
  EXPECT_THAT(read_file(host.sessions / session / "config.json").value(),
              HasSubstr("auto_approve"));
}

TEST_F(CorvaleServerTest, NotesWhatThePromptCacheHasLost) {
  const auto reads = [](std::uint64_t cached) {
    const Json usage = {{"prompt_tokens", 9000},
                        {"completion_tokens", 1},
                        {"prompt_tokens_details", {{"cached_tokens", cached}}}};
    return TestModel::streams(
        TestModel::delta({{"content", "Yes"}}) +
        TestModel::event(write_json({{"choices", JsonArray()}, {"usage", usage}})) +
        TestModel::end());
  };
  const TestModel model({reads(8000), reads(3000)});
  use(model);
  AgentConnection agent = connect();
  const std::string session = *agent.new_session({.cwd = workdir}, 60s).answer.session_id;
  say(agent, session, "One");
  say(agent, session, "Two");
  EXPECT_THAT(read_file(host.sessions / session / "log/journal.jsonl").value(),
              HasSubstr(R"("drop_tokens":5000)"));
}

TEST_F(CorvaleServerTest, HasTheServersOfItsClientInItsShell) {
  const TestModel model(
      {runs(R"(brask-mcp call stub echo '{"text": "hello"}')"), TestModel::says({"Done"})});
  use(model);
  decide = allow;
  AgentConnection agent = connect();
  const auto opened = agent.new_session(
      {.cwd = workdir,
       .mcp_servers = {{.name = "stub",
                        .command = "python3",
                        .arguments = {test_file("stand_ins/mcp_server/mcp_server.py")}}}},
      60s);
  say(agent, *opened.answer.session_id, "Greet");
  EXPECT_THAT(write_json(model.asked(0)), HasSubstr("</mcp_servers>"));
  EXPECT_THAT(write_json(model.asked(1)), HasSubstr("hello\\n[exit 0"));
}

// The model may read all files of its session.
TEST_F(CorvaleServerTest, LetsEditorsChooseTheModelAndKeepsItsKeys) {
  const TestModel model({TestModel::says({"Hello"})});
  use(model);
  settings.update(
      "ai.models",
      [](const Json* now) {
        Json all = *now;
        Json other = (*all.array())[0];
        other.set("id", "other");
        other.set("name", "Other");
        other.set("base_url", "https://me:PASSWORD@example.org/v1?api-key=KEY");
        all.array()->push_back(std::move(other));
        return all;
      },
      events);
  AgentConnection agent = connect();
  const auto opened = agent.new_session({.cwd = workdir}, 60s).answer;
  const auto choice = [](const std::vector<acp::ConfigOption>& options) {
    return *std::ranges::find(options, "model", &acp::ConfigOption::category);
  };
  EXPECT_EQ(choice(opened.config_options).current, "m");
  EXPECT_EQ(choice(opened.config_options).options.size(), 2u);
  const auto chosen = from_json<acp::SetConfigOptionResponse>(agent.request(
      "session/set_config_option",
      to_json(acp::SetConfigOptionRequest{*opened.session_id, "model", "other"}), 60s));
  EXPECT_EQ(choice(chosen.config_options).current, "other");
  const auto kept = read_file(host.sessions / *opened.session_id / "config.json").value();
  EXPECT_THAT(
      kept, testing::AllOf(HasSubstr("other"), Not(HasSubstr("PASSWORD")), Not(HasSubstr("KEY"))));
  // The same choice, by the way that others know.
  agent.request("session/set_model", to_json(acp::SetModelRequest{*opened.session_id, "m"}), 60s);
  AgentConnection later = connect();
  const auto loaded = from_json<acp::OpenResponse>(
      later.request("session/load", to_json(acp::OpenRequest{*opened.session_id, workdir}), 60s));
  EXPECT_EQ(choice(loaded.config_options).current, "m");
  EXPECT_EQ(say(later, *opened.session_id, "Hi"), acp::StopReason::end_turn);
}

TEST_F(CorvaleServerTest, RefusesWhatCantBeChosen) {
  AgentConnection agent = connect();
  EXPECT_THROW(agent.new_session({.cwd = workdir}, 60s), JsonRpcError);  // there is no model
  EXPECT_TRUE(std::filesystem::is_empty(files / "work"));
  EXPECT_FALSE(std::filesystem::exists(host.sessions));

  const TestModel model({TestModel::says({"Hello"})});
  use(model);
  const std::string session = *agent.new_session({.cwd = workdir}, 60s).answer.session_id;
  const struct {
    const char* option;
    Json value;
    const char* fault;
  } cases[] = {
      {"permission_policy", "always_ask", nullptr},
      {"permission_policy", true, "permission_policy requires a string value"},
      {"permission_policy", "never", "unsupported permission_policy 'never'"},
      {"auto_compaction", " TRUE ", nullptr},
      {"auto_compaction", "enabled", "invalid boolean 'enabled'"},
      {"thinking", "no such", "unsupported thinking effort 'no such' for this model"},
      {"colour", "red", "unknown config option 'colour'"},
  };
  for (const auto& it : cases) {
    std::string fault;
    try {
      agent.request("session/set_config_option",
                    to_json(acp::SetConfigOptionRequest{session, it.option, it.value}), 60s);
    } catch (const JsonRpcError& error) {
      fault = error.data->text().value_or("");
    }
    EXPECT_EQ(fault, it.fault ? it.fault : "") << it.option;
  }
  // They hold in the next process too.
  AgentConnection later = connect();
  const auto loaded = from_json<acp::OpenResponse>(
      later.request("session/load", to_json(acp::OpenRequest{session, workdir}), 60s));
  for (const acp::ConfigOption& option : loaded.config_options) {
    if (option.id == "permission_policy") EXPECT_EQ(option.current, "always_ask");
    if (option.id == "auto_compaction") EXPECT_EQ(option.current, true);
  }
}

}  // namespace
}  // namespace brask
