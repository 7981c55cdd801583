#include "agent/turn/kernel_session.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <ranges>

#include "agent/working_time.h"
#include "base/async/task.h"
#include "base/async/wait.h"
#include "base/async/watched.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/net/test_server.h"
#include "models/engine_settings.h"

namespace brask {
namespace {

using testing::ElementsAre;

// What the model answers to one request: a message, or an error.
using Answer = std::function<Json(const Json& request)>;

Json says(const std::string& text) { return {{"role", "assistant"}, {"content", text}}; }
Json calls(std::vector<std::pair<std::string, std::string>> wanted) {
  JsonArray all;
  for (const auto& [name, arguments] : wanted) {
    all.push_back({{"id", "call_" + std::to_string(all.size())},
                   {"type", "function"},
                   {"function", {{"name", name}, {"arguments", arguments}}}});
  }
  return {{"role", "assistant"}, {"content", nullptr}, {"tool_calls", std::move(all)}};
}

const Json kTooLong{{"error", {{"message", "no"}, {"code", "context_length_exceeded"}}}};

struct TestTool : KernelTool {
  std::string name_;
  std::function<std::string()> run;
  bool safe = true;
  std::vector<Json> images = {};

  std::string name() const override { return name_; }
  std::string description() const override { return "For tests."; }
  Json input_schema() const override { return {{"type", "object"}}; }
  bool concurrency_safe(const Json&, const EngineSettings&) const override { return safe; }
  ToolOutput execute(const Json&, const ToolCtx&) const override {
    return {.text = run(), .images = images};
  }
};

struct NoWorkspace : WorkspacePort {
  [[noreturn]] static void fail() { throw WorkspaceError(WorkspaceError::Kind::io, "none"); }

  WorkingDirectory root() const override { return "/nowhere"; }
  std::string read_file(const std::string&) override { fail(); }
  void write_file(const std::string&, std::string_view) override { fail(); }
  void remove_file(const std::string&) override { fail(); }
  WorkspaceStat stat(const std::string&) override { fail(); }
  std::vector<WorkspaceDirEntry> read_dir(const std::string&) override { fail(); }
  std::vector<std::string> real_paths(const std::vector<std::string>&) override { fail(); }
  std::vector<std::string> glob(const std::string&, const std::optional<std::string>&, std::size_t,
                                BashPermissionPolicy) override {
    fail();
  }
  GrepResult grep(const std::string&, const std::optional<std::string>&, std::size_t) override {
    fail();
  }
  ExecResult exec_command(const ExecRequest&) override { fail(); }
};

struct AllowAll : PermissionPort {
  Guarded<std::vector<std::string>> asked;

  ApprovalDecision authorize(const PermissionRequest& request) override {
    for (const PermissionIntent& intent : request.intents) {
      const auto* network = intent.as<NetworkIntent>();
      asked.lock()->push_back(request.tool_name + " " + (network ? network->target : ""));
    }
    return ApprovalDecision::approve();
  }
};

struct Events : EventSinkPort {
  Guarded<std::vector<std::string>> seen;
  Guarded<std::vector<kernel::CompactionCompleted>> compactions;

  void emit(KernelEvent event) override {
    std::string text;
    if (const auto* it = std::get_if<kernel::CompactionStarted>(&event)) {
      text = std::string(to_word(it->trigger)) + " compaction";
    }
    if (const auto* it = std::get_if<kernel::CompactionFailed>(&event)) text = it->error;
    if (const auto* it = std::get_if<kernel::CompactionCompleted>(&event)) {
      compactions.lock()->push_back(*it);
      text = "compacted";
    }
    if (const auto* it = std::get_if<kernel::ToolFinished>(&event)) {
      text = it->name + " " + (it->effective_name ? *it->effective_name + " " : "") + "done";
    }
    if (const auto* it = std::get_if<kernel::SteeringInjected>(&event))
      text = "steered " + it->text;
    if (const auto* it = std::get_if<kernel::TurnFinished>(&event)) text = it->status;
    if (!text.empty()) seen.lock()->push_back(text);
  }
};

struct Mutations : FileMutationPort {
  Guarded<std::vector<std::string>> seen;

  void record(const TurnOfTool& by, const FileMutation& mutation) override {
    seen.lock()->push_back(by.session_id + " " + std::to_string(by.turn_number) + " " + by.tool +
                           " " + mutation.path);
    throw Failure("The disk is full");  // which is no concern of a tool
  }
};

struct KernelSessionTest : testing::Test {
  TemporaryDirectory directory;
  Guarded<std::deque<Answer>> answers;
  Guarded<std::deque<Answer>> summaries;  // answers to requests for one
  Guarded<std::vector<Json>> requests;
  std::atomic<bool> tells_usage = true;
  TestServer server{[this](TestServer::Connection& connection) {
    for (std::string request; !(request = connection.request()).empty();) {
      const Json body = parse_json(request.substr(request.find("\r\n\r\n") + 4));
      requests.lock()->push_back(body);
      const bool sums_up = is_for_summary(body);
      Answer answer;
      if (const auto left = (sums_up ? summaries : answers).lock(); !left->empty()) {
        answer = std::move(left->front());
        left->pop_front();
      }
      const Json message = answer ? answer(body) : says(sums_up ? "SUMMARY" : "done");
      if (message.find("error")) {
        const std::string text = write_json(message);
        const auto status = write_json(message.find("status") ? message["status"] : Json(400));
        connection.send("HTTP/1.1 " + status + " No\r\nContent-Length: " +
                        std::to_string(text.size()) + "\r\n\r\n" + text);
        continue;
      }
      Json reply = {{"choices", JsonArray{{{"message", message}, {"finish_reason", "stop"}}}}};
      if (tells_usage) reply.set("usage", {{"prompt_tokens", 10}, {"completion_tokens", 1}});
      connection.answer(write_json(reply), "Content-Type: application/json\r\n");
    }
  }};
  std::vector<ToolSet::Tool> tools;
  ExtensionRuntime::Extensions extensions;
  std::shared_ptr<Events> events = std::make_shared<Events>();
  std::shared_ptr<AllowAll> permissions = std::make_shared<AllowAll>();
  std::shared_ptr<Mutations> mutations = std::make_shared<Mutations>();
  std::shared_ptr<CheckpointPort> checkpoints;
  std::optional<std::uint64_t> tool_seconds;
  EngineSettings config;

  KernelSessionTest() {
    config.provider = ProviderKind::openai_chat;
    config.api_base = server.url("/v1");
    config.api_key = "key";
    config.stream = false;
  }

  void answer(Json message) {
    answers.lock()->push_back([message = std::move(message)](const Json&) { return message; });
  }
  void tool(const std::string& name, std::function<std::string()> run, bool safe = true) {
    auto made = std::make_shared<TestTool>();
    made->name_ = name;
    made->run = std::move(run);
    made->safe = safe;
    tools.push_back(std::move(made));
  }
  KernelSession open() {
    return KernelSession(directory / "s", "s", {"standard", "prompt", tools}, config,
                         {.workspace = std::make_shared<NoWorkspace>(),
                          .permissions = permissions,
                          .events = events,
                          .checkpoints = checkpoints,
                          .mutations = mutations,
                          .tool_seconds = [this] { return tool_seconds; }},
                         extensions);
  }
  TurnOutcome run(KernelSession& session, const std::string& text) {
    return session.run({.text = text}, session.queue()->cancel_epoch());
  }
  static bool is_for_summary(const Json& request) {
    const auto prompt = (*request["messages"].array())[0]["content"].text();
    return prompt.value_or("").starts_with("You are a context summarization assistant.");
  }
  // The messages of the last request, each as its role and text.
  std::vector<std::string> conversation() {
    std::vector<std::string> all;
    const auto seen = requests.lock();
    for (const Json& message : *seen->back()["messages"].array()) {
      all.push_back(std::string(message["role"].text().value_or("")) + " " +
                    std::string(message["content"].text().value_or("")));
    }
    return all;
  }
  std::string history() { return read_file(directory / "s" / "session.jsonl").value(); }
};

TEST_F(KernelSessionTest, KeepsResultsInTheOrderOfTheCalls) {
  Watched<int> running;
  const auto together = [&] {
    running.update([](int& count) { ++count; });
    wait_for(running.until([](int count) { return count >= 2; }));
    return std::string("together");
  };
  tool("Slow", [&] {
    together();
    sleep_for(std::chrono::milliseconds(30));
    return std::string("slow");
  });
  tool("Fast", together);
  tool(
      "Alone", [&] { return std::to_string(running.get()); }, false);
  answer(calls({{"Slow", "{}"}, {"Fast", "{}"}, {"Alone", "{}"}, {"Gone", "{}"}, {"Fast", "{"}}));
  auto session = open();
  const TurnOutcome outcome = run(session, "go");
  EXPECT_EQ(outcome.status, TerminalStatus::completed);
  EXPECT_EQ(outcome.text, "done");
  const auto messages = conversation();
  ASSERT_EQ(messages.size(), 8u);
  EXPECT_EQ(messages[3], "tool slow");
  EXPECT_EQ(messages[4], "tool together");
  EXPECT_EQ(messages[5], "tool 2");
  EXPECT_EQ(messages[6], "tool [harness] unknown tool: Gone");
  EXPECT_NE(messages[7].find("[harness] "), std::string::npos);
  EXPECT_EQ(session.counters().tool_calls, 5u);
  EXPECT_EQ(session.counters().tool_errors, 2u);
}

TEST_F(KernelSessionTest, StopsToolsAfterTheTimeThatTheUserGivesThem) {
  tool("Slow", [] {
    sleep_for(std::chrono::minutes(1));
    return std::string();
  });
  tool("Ask", [] {
    const WaitingForUser waiting;
    sleep_for(std::chrono::milliseconds(1200));
    return std::string("yes");
  });
  tool_seconds = 1;
  answer(calls({{"Slow", "{}"}, {"Ask", "{}"}}));
  auto session = open();
  EXPECT_EQ(run(session, "go").text, "done");
  const auto messages = conversation();
  ASSERT_EQ(messages.size(), 5u);
  EXPECT_THAT(messages[3], testing::HasSubstr("stopped after 1 s"));
  EXPECT_EQ(messages[4], "tool yes");
}

// In a large workspace that takes a while.
TEST_F(KernelSessionTest, MakesItsFirstCheckpointWhileTheModelThinks) {
  struct Slow : CheckpointPort {
    Watched<bool> model_asked;
    std::atomic<bool> made = false;
    std::optional<std::string> capture_boundary(const std::string&, const std::string&,
                                                std::uint64_t, Boundary) override {
      wait_any(model_asked.until(true), at(after(std::chrono::seconds(20))));
      sleep_for(std::chrono::milliseconds(20));
      made = model_asked.get();
      return "c";
    }
  };
  const auto slow = std::make_shared<Slow>();
  checkpoints = slow;
  answers.lock()->push_back([&](const Json&) {
    slow->model_asked.set(true);
    return calls({{"Change", "{}"}});
  });
  bool was_made = false;
  tool("Change", [&] {
    was_made = slow->made;
    return std::string("changed");
  });
  auto session = open();
  run(session, "go");
  EXPECT_TRUE(was_made);
}

TEST_F(KernelSessionTest, AsksAnotherModelWhereTheFirstCannotBeAsked) {
  const std::string address = config.api_base;
  config.api_base = "http://127.0.0.1:1/v1";
  config.request_max_retries = 0;
  config.stand_ins = {[](EngineSettings& it) { it.model = "also gone"; },
                      [&](EngineSettings& it) { it.api_base = address, it.model = "third"; }};
  auto session = open();
  EXPECT_EQ(run(session, "Well?").text, "done");
  EXPECT_EQ(session.config().model, "third");
  EXPECT_THAT(history(), testing::HasSubstr("third"));
}

TEST_F(KernelSessionTest, ShowsWhatAServiceHasSealedToThatServiceOnly) {
  // Each seals its thoughts with a word of its own, and notes the seals that it gets to see.
  struct Service {
    std::string word;
    Guarded<std::string> seen;
    std::atomic<bool> refuses = false;
    TestServer server{[this](TestServer::Connection& connection) {
      for (std::string request; !(request = connection.request()).empty();) {
        const Json body = parse_json(request.substr(request.find("\r\n\r\n") + 4));
        seen.lock()->clear();
        for (const Json& item : *body["input"].array()) {
          *seen.lock() += item["encrypted_content"].text().value_or("");
        }
        if (refuses && !seen.lock()->empty()) {
          connection.send("HTTP/1.1 400 No\r\nContent-Length: 0\r\n\r\n");
          continue;
        }
        const Json thought = {
            {"type", "reasoning"}, {"summary", JsonArray()}, {"encrypted_content", word}};
        const Json message = {{"type", "message"},
                              {"role", "assistant"},
                              {"content", JsonArray{{{"type", "output_text"}, {"text", "Yes"}}}}};
        connection.answer(
            write_json({{"status", "completed"}, {"output", JsonArray{thought, message}}}),
            "Content-Type: application/json\r\n");
      }
    }};
  };
  Service first{.word = "A"};
  Service second{.word = "B"};
  config.provider = ProviderKind::openai_responses;
  auto session = open();
  std::string seen;
  for (Service* service : {&first, &first, &second, &first, &second}) {
    config.api_base = service->server.url("/v1");
    session.set_config(config);
    EXPECT_EQ(run(session, "Well?").status, TerminalStatus::completed);
    seen += *service->seen.lock() + " ";
  }
  EXPECT_EQ(seen, " A  AA B ");
  // It may have changed its mind about its own.
  second.refuses = true;
  EXPECT_EQ(run(session, "Well?").status, TerminalStatus::completed);
  second.refuses = false;
  EXPECT_EQ(run(session, "Well?").status, TerminalStatus::completed);
  EXPECT_EQ(*second.seen.lock(), "B");
}

TEST_F(KernelSessionTest, LetsTheModelLookUpAndCallDeferredTools) {
  struct DeferredTool : TestTool {
    bool is_deferred() const override { return true; }
    std::vector<PermissionIntent> permission_intents(const Json& arguments,
                                                     const EngineSettings&) const override {
      return {NetworkIntent{write_json(arguments)}};
    }
    ToolOutput execute(const Json& arguments, const ToolCtx&) const override {
      return {.text = "got " + write_json(arguments)};
    }
  };
  struct Box : KernelExtension {
    std::vector<ToolSet::Tool> tools;
    std::string_view id() const override { return "box"; }
    void before_turn(BeforeTurnCtx& turn) override { turn.tools = tools; }
  };
  const auto made = std::make_shared<DeferredTool>();
  made->name_ = "box_get";
  const auto box = std::make_shared<Box>();
  box->tools = {made};
  extensions = {box};
  auto session = open();
  answer(calls({{"GetToolSpec", R"({"names":["box_get"]})"}}));
  answer(calls({{"CallDeferredTool", R"({"name":"box_get","arguments":{"a":1}})"},
                {"CallDeferredTool", R"({"name":"box_get"})"},
                {"CallDeferredTool", R"({"name":"gone"})"},
                // Nobody could say of these what they ask permission for.
                {"CallDeferredTool", R"({"name":"box_get","arguments":["a",1]})"}}));
  run(session, "go");
  const auto messages = conversation();
  ASSERT_EQ(messages.size(), 9u);
  EXPECT_THAT(messages[3], testing::HasSubstr(R"("description": "For tests.")"));
  EXPECT_EQ(messages[5], R"(tool got {"a":1})");
  EXPECT_EQ(messages[6], "tool got {}");
  EXPECT_EQ(messages[7], "tool [harness] unknown tool: gone");
  EXPECT_EQ(messages[8], "tool [harness] invalid tool call: `arguments` must be an object");
  EXPECT_THAT(*permissions->asked.lock(),
              testing::UnorderedElementsAre(R"(box_get {"a":1})", "box_get {}"));
  EXPECT_THAT(*events->seen.lock(), ElementsAre("GetToolSpec done", "CallDeferredTool box_get done",
                                                "CallDeferredTool box_get done", "completed"));
  const auto tools_told = [&] {
    const auto seen = requests.lock();
    const JsonArray* told = seen->back()["tools"].array();
    return told ? told->size() : 0;
  };
  EXPECT_EQ(tools_told(), 2u);

  box->tools = {};
  run(session, "go on");
  EXPECT_EQ(tools_told(), 0u);
}

TEST_F(KernelSessionTest, AnswersEveryCallOfACancelledTurn) {
  Watched<bool> sleeping;
  tool(
      "Sleep",
      [&] {
        sleeping.set(true);
        sleep_for(std::chrono::hours(1));
        return std::string();
      },
      false);
  answer(calls({{"Sleep", "{}"}, {"Sleep", "{}"}}));
  auto session = open();
  auto turn = spawn([&] { return run(session, "go"); });
  wait_for(sleeping.until(true));
  session.queue()->cancel();
  EXPECT_EQ(turn.join().status, TerminalStatus::cancelled);

  run(session, "again");
  EXPECT_THAT(conversation(),
              ElementsAre("system prompt", "user go", "assistant ", "tool tool execution cancelled",
                          "tool [interrupted by the user before this finished]", "user again"));
  EXPECT_THAT(*events->seen.lock(), ElementsAre("Sleep done", "cancelled", "completed"));
}

TEST_F(KernelSessionTest, GoesOnAfterACrash) {
  tool("Read", [] { return std::string("text"); });
  answer(calls({{"Read", "{}"}}));
  {
    auto session = open();
    run(session, "go");
  }
  // Cut the file behind the call, as if the process had died then.
  const auto path = directory / "s" / "session.jsonl";
  std::string history = read_file(path).value();
  history.resize(history.find("\"toolName\":\"Read\""));
  std::ofstream(path) << history;

  auto session = open();
  run(session, "go on");
  const auto messages = conversation();
  ASSERT_EQ(messages.size(), 5u);
  EXPECT_NE(messages[3].find("tool [harness] this tool may have run"), std::string::npos);
  EXPECT_EQ(messages[4], "user go on");
}

TEST_F(KernelSessionTest, TakesInputWhileItWorks) {
  auto session = open();
  answers.lock()->push_back([&](const Json&) {
    session.queue()->try_push_steering("also");
    session.queue()->try_push_follow_up("then");
    return says("first");
  });
  EXPECT_EQ(run(session, "go").text, "done");
  EXPECT_THAT(conversation(), ElementsAre("system prompt", "user go", "assistant first",
                                          "user also", "assistant done", "user then"));
  EXPECT_THAT(*events->seen.lock(), ElementsAre("steered also", "completed", "completed"));
}

TEST_F(KernelSessionTest, KeepsWhatWasSaidToATurnThatFails) {
  auto session = open();
  answers.lock()->push_back([&](const Json&) -> Json {
    session.queue()->try_push_steering("also");
    return {{"error", {{"message", "no such model"}}}};
  });
  run(session, "go");
  run(session, "again");
  EXPECT_THAT(conversation(), ElementsAre("system prompt", "user go", "user also", "user again"));
  EXPECT_THAT(*events->seen.lock(), ElementsAre("steered also", "error", "completed"));
}

TEST_F(KernelSessionTest, TellsAModelThatRepeatsItself) {
  tool("Read", [] { return std::string("text"); });
  auto session = open();
  for (int round = 0; round < 3; ++round) answer(calls({{"Read", "{}"}}));
  run(session, "go");
  EXPECT_TRUE(conversation().back().starts_with("user Recent read-only tool calls returned"));

  // What the user says is a new beginning, and so is a turn.
  for (int round = 0; round < 4; ++round) {
    answers.lock()->push_back([&, round](const Json&) {
      if (round == 1) session.queue()->try_push_steering("look again");
      return calls({{"Read", "{}"}});
    });
  }
  run(session, "go on");
  EXPECT_EQ(conversation().back(), "tool text");
  const Json meta = parse_json(read_file(directory / "s" / ".state" / "meta.json").value());
  EXPECT_EQ(meta["loop_interventions"], 1);
}

TEST_F(KernelSessionTest, FoldsOldOutputsWhenTheContextIsNearlyFull) {
  int reads = 0;
  tool("Read", [&] { return std::to_string(++reads) + std::string(5000, 'x'); });
  config.compaction.threshold_tokens = 1;
  for (int round = 0; round < 5; ++round) answer(calls({{"Read", "{}"}}));
  {
    auto session = open();
    run(session, "go");
  }
  const std::string folded = conversation()[3];
  EXPECT_TRUE(folded.starts_with("tool [epistemic-decay: ")) << folded;
  EXPECT_TRUE(conversation()[5].starts_with("tool 2xxx"));

  // Else the cache of the service would be of no use.
  config.compaction.threshold_tokens.reset();
  auto session = open();
  run(session, "go on");
  EXPECT_EQ(conversation()[3], folded);
  EXPECT_TRUE(conversation()[5].starts_with("tool 2xxx"));
}

TEST_F(KernelSessionTest, SendsImagesInTheirOwnTurnOnly) {
  tool("Read", [] { return std::string("text"); });
  answer(calls({{"Read", "{}"}}));
  const Json image{{"type", "input_image"}, {"image_url", "data:image/png;base64,AAAA"}};
  auto session = open();
  session.run({.text = "look", .images = std::vector<Json>(21, image)},
              session.queue()->cancel_epoch());
  answer(calls({{"Read", "{}"}}));
  run(session, "again");

  const std::vector<Json> seen = *requests.lock();
  ASSERT_EQ(seen.size(), 4u);
  std::vector<std::ptrdiff_t> images;
  for (const Json& request : seen) {
    const JsonArray& parts = *request["messages"].array()->at(1)["content"].array();
    images.push_back(
        std::ranges::count_if(parts, [](const Json& it) { return it["type"] == "image_url"; }));
  }
  EXPECT_THAT(images, ElementsAre(20, 20, 0, 0));
  // Else the cache of the service would be of no use.
  const JsonArray& before = *seen[2]["messages"].array();
  EXPECT_TRUE(
      std::ranges::equal(before, *seen[3]["messages"].array() | std::views::take(before.size())));
}

TEST_F(KernelSessionTest, SaysWhichImagesTheModelDoesntSee) {
  struct PictureTool : TestTool {
    ToolOutput execute(const Json&, const ToolCtx&) const override {
      const Json image{{"type", "input_image"}, {"image_url", "data:image/png;base64,AAAA"}};
      return {.text = "a picture", .images = {image, image}};
    }
  };
  const auto made = std::make_shared<PictureTool>();
  made->name_ = "Look";
  tools.push_back(made);
  answer(calls(std::vector<std::pair<std::string, std::string>>(11, {"Look", "{}"})));
  auto session = open();
  run(session, "go");
  const auto messages = conversation();
  EXPECT_EQ(messages.at(12), "tool a picture");
  EXPECT_THAT(messages.at(13), testing::HasSubstr("0 of 2 image(s) shown"));
}

// Unless the service won't have it: then it would refuse all that comes later as well.
TEST_F(KernelSessionTest, ShowsAnImageUntilTheModelHasAnsweredIt) {
  const Json image{{"type", "input_image"}, {"image_url", "data:image/png;base64,AAAA"}};
  const auto shows_it = [&] {
    return write_json(requests.lock()->back()).find("base64,AAAA") != std::string::npos;
  };
  for (const int status : {401, 400}) {
    auto session = open();
    answer({{"error", {{"message", "no"}}}, {"status", status}});
    session.run({.text = "look", .images = {image}}, session.queue()->cancel_epoch());
    EXPECT_TRUE(shows_it());
    run(session, "try again");
    EXPECT_EQ(shows_it(), status == 401);
    run(session, "go on");
    EXPECT_FALSE(shows_it());
  }
}

// Else one look at a picture would end the turn of a model that sees none.
TEST_F(KernelSessionTest, GoesOnWithoutImagesOfToolsThatTheServiceRefuses) {
  auto look = std::make_shared<TestTool>();
  look->name_ = "Look";
  look->run = [] { return std::string("Attached."); };
  look->images = {{{"type", "input_image"}, {"image_url", "data:image/png;base64,AAAA"}}};
  tools.push_back(look);
  answer(calls({{"Look", "{}"}}));
  answer({{"error", {{"message", "This model takes text only"}}}});
  auto session = open();
  EXPECT_EQ(run(session, "look").status, TerminalStatus::completed);
  const std::vector<Json> seen = *requests.lock();
  ASSERT_EQ(seen.size(), 3u);
  EXPECT_NE(write_json(seen[1]).find("base64,AAAA"), std::string::npos);
  EXPECT_EQ(write_json(seen[2]).find("base64,AAAA"), std::string::npos);
  EXPECT_NE(write_json(seen[2]).find("has refused the images"), std::string::npos);
}

TEST_F(KernelSessionTest, StopsAtItsLimits) {
  tool("Read", [] { return std::string("text"); });
  config.max_turns = 2;
  for (int round = 0; round < 3; ++round) answer(calls({{"Read", "{}"}}));
  auto session = open();
  const TurnOutcome outcome = run(session, "go");
  EXPECT_EQ(outcome.status, TerminalStatus::stopped_max_turns);
  EXPECT_EQ(outcome.text, "reached max rounds (2)");

  const Json meta = parse_json(read_file(directory / "s" / ".state" / "meta.json").value());
  EXPECT_EQ(meta["model_calls"], 2);
  EXPECT_EQ(meta["input_tokens"], 20);
  EXPECT_EQ(meta["status"], "stopped_max_turns");
}

TEST_F(KernelSessionTest, EstimatesTheContextWhenAServiceDoesNotTellIt) {
  auto session = open();
  run(session, "go");
  tells_usage = false;
  run(session, "go on");
  const Json meta = parse_json(read_file(directory / "s" / ".state" / "meta.json").value());
  EXPECT_EQ(meta["model_calls"], 2);
  EXPECT_GT(meta["last_context_tokens"].natural(), 10u);
  EXPECT_EQ(meta["last_model_usage"]["estimated"], true);
}

// Two processes have the session open.
TEST_F(KernelSessionTest, GoesOnWithWhatAnotherHasSaid) {
  auto one = open();
  auto other = open();
  std::vector<std::string> expected = {"system prompt"};
  for (int turn = 0; turn < 4; ++turn) {
    const std::string text = std::to_string(turn);
    expected.push_back("user " + text);
    run(turn % 2 == 0 ? one : other, text);
    EXPECT_EQ(conversation(), expected);
    expected.push_back("assistant done");
  }
  EXPECT_EQ(parse_json(read_file(directory / "s" / ".state" / "meta.json").value())["turn"], 4);

  // Their turns wait for each other, since services want a result right behind its call.
  Watched<bool> reading;
  tool("Read", [&] {
    reading.set(true);
    sleep_for(std::chrono::milliseconds(50));
    return std::string("text");
  });
  auto third = open();
  answer(calls({{"Read", "{}"}}));
  auto slow = spawn([&] { return run(third, "slow"); });
  wait_for(reading.until(true));
  run(one, "late");
  slow.join();
  const auto last = conversation();
  EXPECT_THAT(std::vector(last.end() - 5, last.end()),
              ElementsAre("user slow", "assistant ", "tool text", "assistant done", "user late"));
}

// It may have many of its own to run.
TEST_F(KernelSessionTest, LetsTheTurnOfAnotherProcessGoFirstThatWaitsForIt) {
  auto one = open();
  auto other = open();
  std::optional busy = KernelSession::try_lock(directory / "s");  // the turn of "one"
  auto waiting = spawn([&] { return run(other, "first"); });
  const auto place = directory / "s" / ".state" / "turn.next.lock";
  ASSERT_TRUE(within(std::chrono::seconds(60), [&] {
    while (FileLock::try_acquire(place)) sleep_for(std::chrono::milliseconds(1));
  }));
  busy.reset();
  run(one, "second");
  waiting.join();
  EXPECT_THAT(conversation(),
              ElementsAre("system prompt", "user first", "assistant done", "user second"));
}

TEST_F(KernelSessionTest, LosesNothingThatItHasAccepted) {
  auto session = open();
  const auto waiting = [&] {
    const auto folder = directory / "s" / ".state" / "accepted";
    std::string all;
    for (const auto& file : std::filesystem::directory_iterator(folder)) {
      all += read_file(file.path()).value();
    }
    return all;
  };
  for (const char* text : {"first", "second", "third"}) {
    session.accepted().add({.text = text, .turn_id = text});
  }
  session.accepted().remove("third");
  const std::string left = waiting();

  // What another process waits for is none of ours.
  auto other = open();
  run(other, "hello");
  EXPECT_THAT(conversation(), ElementsAre("system prompt", "user hello"));

  // It died, after a turn of its own had written the first, and as the second began.
  session.run({.text = "first", .turn_id = "first"}, 0);
  SessionTree::open(directory / "s" / "session.jsonl", {}).append(CheckpointRef{}, "second");
  std::ofstream(directory / "s" / ".state" / "accepted" / "dead.jsonl") << left << R"({"turn":"fo)";
  run(other, "again");
  EXPECT_THAT(conversation(),
              ElementsAre("system prompt", "user hello", "assistant done", "user first",
                          "assistant done", "user second", "user again"));
  session.accepted().remove("second");
  EXPECT_EQ(waiting(), "");
}

TEST_F(KernelSessionTest, LetsExtensionsHaveTheirSay) {
  struct Extension : KernelExtension {
    ToolSet::Tool brought;
    std::vector<std::string> heard;
    int ends = 0;

    std::string_view id() const override { return "test"; }
    void on_mount(ExtensionMountCtx& session) override {
      session.append_system_prompt("Be kind.");
      session.append_system_prompt(" ");
      session.tools = {brought};
    }
    void before_turn(BeforeTurnCtx& turn) override {
      if (turn.input == "stop") turn.abort_reason = "not today";
      turn.extra_context = {" ", "It rains."};
    }
    void transform_context(TransformContextCtx& request) override {
      if (request.round == 2) request.items.push_back(says("edited"));
    }
    ToolCallDecision before_tool_call(std::string_view tool, std::string_view,
                                      const Json& arguments) override {
      if (arguments["forbidden"].boolean()) return {.blocked = "no " + std::string(tool)};
      return {.rewritten_arguments = Json{{"rewritten", true}}};
    }
    void after_tool_execution(std::string_view tool, std::string_view, const Json& arguments, bool,
                              const ToolOutput& output) override {
      heard.push_back(std::string(tool) + write_json(arguments) + output.text);
    }
    SettlementDecision after_turn(const AfterTurnContext& turn) override {
      if (++ends == 1) return {SettlementDecision::Kind::go_on, "Check it."};
      heard.push_back(turn.reply);
      return {};
    }
    std::optional<std::string> validate_settlement() override {
      return ends == 3 ? std::optional<std::string>("unchecked") : std::nullopt;
    }
  };
  tool("Read", [] { return std::string("text"); });
  auto extension = std::make_shared<Extension>();
  extension->brought = std::exchange(tools, {}).front();
  extensions = {extension};
  auto session = open();
  answer(calls({{"Read", "{}"}, {"Read", R"({"forbidden":true})"}}));
  answer({{"error", {{"message", "no such role"}}}});
  EXPECT_EQ(run(session, "go").status, TerminalStatus::completed);
  EXPECT_EQ(conversation()[0], "system prompt\n\nBe kind.");
  EXPECT_THAT(write_json((*requests.lock()->back()["messages"].array())[1]),
              testing::HasSubstr("It rains."));
  const auto messages = conversation();
  EXPECT_EQ(messages[3], "tool text");
  EXPECT_EQ(messages[4], "tool [blocked by hook] no Read");
  EXPECT_THAT(messages[5], testing::HasSubstr("the API rejected your edited transcript (HTTP 400"));
  EXPECT_EQ(messages.back(), "user Check it.");
  EXPECT_THAT(extension->heard, ElementsAre(R"(Read{"rewritten":true}text)", "done"));

  EXPECT_EQ(run(session, "stop").text, "not today");
  EXPECT_EQ(run(session, "go").text, "unchecked");

  // Another mode may lack what this one has, and a mode that can't be had changes nothing.
  struct Broken : KernelExtension {
    std::string_view id() const override { return "broken"; }
    void on_mount(ExtensionMountCtx&) override { throw Failure("no"); }
  };
  EXPECT_THROW(session.set_mode({"plan", "other", {}, {std::make_shared<Broken>()}}), Failure);
  EXPECT_EQ(session.mode().id, "standard");
  session.set_mode({"plan", "other", {}, {std::make_shared<Extension>(*extension)}});
  run(session, "go");
  EXPECT_EQ(conversation()[0], "system other\n\nBe kind.\n\nBe kind.");
  EXPECT_THAT(history(), testing::HasSubstr(R"("from_preset":"standard","to_preset":"plan")"));
}

// A model with so small a context that a few long messages fill it.
struct CompactionTest : KernelSessionTest {
  CompactionTest() {
    config.compaction.enabled = true;
    config.context_window = 8000;  // some 3,300 for a request
    tells_usage = false;
  }

  // 1,000 tokens.
  static std::string long_text(const std::string& begin) {
    return begin + std::string(4000 - begin.size(), 'Z');
  }
  // The conversation as the model saw it last, without what fills it.
  std::vector<std::string> outline() {
    auto all = conversation();
    for (std::string& it : all) {
      it = it.substr(0, it.find('Z'));
      if (it.starts_with("user The conversation history before this point was compacted")) {
        it = "summary" + it.substr(it.find("<summary>") + 9);
        it = it.substr(0, it.find("\n</summary>"));
      }
    }
    return all;
  }
  // What the model was given to sum up.
  std::vector<std::string> summed_up() {
    std::vector<std::string> all;
    for (const auto now = requests.lock(); const Json& request : *now) {
      if (!is_for_summary(request)) continue;
      all.emplace_back((*request["messages"].array())[1]["content"].text().value());
    }
    return all;
  }
  std::vector<std::string> events_seen() { return *events->seen.lock(); }
};

TEST_F(CompactionTest, GoesOnWithASummaryAndTheRecentTurns) {
  {
    auto session = open();
    for (const char* text : {"one", "two", "three", "four"}) run(session, long_text(text));
  }
  EXPECT_THAT(outline(), ElementsAre("system prompt", "summary\nSUMMARY", "user three",
                                     "assistant done", "user four"));
  ASSERT_EQ(summed_up().size(), 1u);
  EXPECT_THAT(summed_up()[0], testing::HasSubstr("[User]: one"));
  EXPECT_THAT(summed_up()[0], testing::HasSubstr("[User]: two"));
  EXPECT_THAT(summed_up()[0], testing::Not(testing::HasSubstr("three")));
  EXPECT_THAT(history(), testing::HasSubstr("\"oneZZ"));
  const auto compaction = events->compactions.lock()->at(0);
  EXPECT_EQ(compaction.count, 1u);
  EXPECT_GT(compaction.tokens_before, 3300u);
  EXPECT_LT(compaction.receipt.tokens_after, 2500u);

  // Opened again, and compacted again.
  auto session = open();
  run(session, "five");
  EXPECT_EQ(outline().size(), 7u);
  EXPECT_EQ(outline()[1], "summary\nSUMMARY");
  summaries.lock()->push_back([](const Json&) { return says("NEWER"); });
  run(session, long_text("six"));
  run(session, long_text("seven"));
  ASSERT_EQ(summed_up().size(), 2u);
  EXPECT_THAT(summed_up()[1],
              testing::HasSubstr("<previous-summary>\nSUMMARY\n</previous-summary>"));
  EXPECT_EQ(outline()[1], "summary\nNEWER");
  EXPECT_EQ(outline().back(), "user seven");
}

TEST_F(CompactionTest, HasHappenedOrHasNotWhenTheProcessDies) {
  {
    auto session = open();
    for (const char* text : {"one", "two", "three"}) run(session, long_text(text));
    EXPECT_EQ(session.compact("c", 0).status, TerminalStatus::completed);
  }
  const std::string whole = history();
  const auto reopened = [&](const std::string& history) {
    std::ofstream(directory / "s" / "session.jsonl") << history;
    config.compaction.enabled = false;
    auto session = open();
    run(session, "on");
    return outline();
  };
  EXPECT_THAT(reopened(whole.substr(0, whole.size() - 10)),
              ElementsAre("system prompt", "user one", "assistant done", "user two",
                          "assistant done", "user three", "assistant done", "user on"));
  EXPECT_THAT(reopened(whole),
              ElementsAre("system prompt", "summary\nSUMMARY", "user two", "assistant done",
                          "user three", "assistant done", "user on"));
}

TEST_F(CompactionTest, HappensBetweenTheRoundsOfATurn) {
  int reads = 0;
  tool("Read", [&] { return long_text("text " + std::to_string(++reads)); });
  for (int round = 0; round < 5; ++round) answer(calls({{"Read", "{}"}}));
  auto session = open();
  EXPECT_EQ(run(session, "go").text, "done");
  EXPECT_EQ(events->compactions.lock()->size(), 1u);
  EXPECT_THAT(summed_up()[0], testing::HasSubstr("[User]: go\n\n[Assistant tool call]: Read({})"));
  EXPECT_THAT(outline(),
              ElementsAre("system prompt", "summary\nSUMMARY", "assistant ", "tool text 5"));
}

// Requests carry old outputs shortened; whole ones would make several requests of a summary.
TEST_F(CompactionTest, TakesOneRequestForWhatFitsIntoOne) {
  config.context_window = 40'000;
  int reads = 0;
  tool("Read", [&] { return "text " + std::to_string(++reads) + std::string(9000, 'Z'); });
  for (int round = 0; round < 30; ++round) answer(calls({{"Read", "{}"}}));
  auto session = open();
  EXPECT_EQ(run(session, "go").text, "done");
  run(session, "on");
  EXPECT_EQ(session.compact("c", 0).status, TerminalStatus::completed);
  EXPECT_EQ(summed_up().size(), events->compactions.lock()->size());
}

TEST_F(CompactionTest, TellsWordForWordWhatMustNotGetLost) {
  struct EditTool : TestTool {
    ToolOutput execute(const Json&, const ToolCtx& context) const override {
      context.changed_file({"a.c", {}, {.exists = true, .content = "x"}});
      return {.text = long_text("edited")};
    }
  };
  auto edit = std::make_shared<EditTool>();
  edit->name_ = "Edit";
  tools.push_back(edit);
  auto session = open();
  answer(calls({{"Edit", "{}"}}));
  run(session, "Never push.");
  EXPECT_THAT(*mutations->seen.lock(), ElementsAre("s 1 Edit a.c"));
  for (const char* text : {"[urgent] Only test.", "two", "three"}) run(session, long_text(text));
  session.compact("c", 0);
  run(session, "go on");
  const std::string seen = conversation()[1];
  EXPECT_THAT(seen, testing::HasSubstr(R"("hard_constraints":{"Never push.":"e_)"));
  EXPECT_THAT(seen, testing::HasSubstr(R"("[urgent] Only test.ZZ)"));
  EXPECT_THAT(seen, testing::HasSubstr(R"("value":{"before_sha":null,"after_sha":"2d711642b726)"));
  EXPECT_EQ(events->compactions.lock()->size(), 2u);
}

// However many there are: the model is told that these count, and not what the summary says.
TEST_F(CompactionTest, KeepsEveryRuleOfTheUser) {
  std::string rules = "Rules:";
  for (int at = 0; at < 160; ++at)
    rules += "\n- keep file" + std::to_string(at) + ".txt as it is, with all its lines";
  config.context_window = 40'000;
  auto session = open();
  run(session, rules);
  for (const char* text : {"one", "two", "three"}) run(session, long_text(text));
  session.compact("c", 0);
  run(session, "go on");
  EXPECT_THAT(conversation()[1],
              testing::HasSubstr("keep file159.txt as it is, with all its lines"));
}

TEST_F(CompactionTest, IsTheAnswerToAModelThatTakesLess) {
  config.context_window.reset();
  config.compaction.enabled = false;  // that is only for what we do before we have to
  auto session = open();
  for (const char* text : {"one", "two", "three"}) run(session, long_text(text));
  answer(kTooLong);
  EXPECT_EQ(run(session, "four").status, TerminalStatus::completed);
  EXPECT_THAT(outline(),
              ElementsAre("system prompt", "summary\nSUMMARY", "user two", "assistant done",
                          "user three", "assistant done", "user four"));

  answer(kTooLong);
  answer(kTooLong);
  EXPECT_EQ(run(session, "five").status, TerminalStatus::context_full);
  EXPECT_EQ(events_seen().back(), "context_full");
  EXPECT_EQ(run(session, "six").status, TerminalStatus::completed);
}

TEST_F(CompactionTest, MakesRoomForWordsBehindAMessageThatIsTooLong) {
  const Answer kSmall = [](const Json& request) {
    return write_json(request["messages"]).size() > 24'000 ? kTooLong : says("done");
  };
  for (const bool is_automatic : {true, false}) {
    config.compaction.enabled = is_automatic;
    answers.lock()->assign(9, kSmall);
    auto session = open();
    run(session, "hello");
    std::string rules;
    for (int at = 0; at < 1000; ++at)
      rules += "Line " + std::to_string(at) + " must stay as it is.\n";
    EXPECT_EQ(run(session, rules).status, TerminalStatus::completed);
    EXPECT_EQ(run(session, "go on").status, TerminalStatus::completed);
    EXPECT_EQ(outline().back(), "user go on");
  }
}

TEST_F(CompactionTest, LosesNothingWhenItFailsAndIsNotTriedAgainAtOnce) {
  auto session = open();
  for (const char* text : {"one", "two", "three"}) run(session, long_text(text));
  summaries.lock()->push_back([](const Json&) { return says(" "); });
  run(session, long_text("four"));
  run(session, "five");
  EXPECT_EQ(summed_up().size(), 1u);
  EXPECT_EQ(outline().size(), 10u);
  EXPECT_THAT(
      events_seen(),
      ElementsAre("completed", "completed", "completed", "threshold compaction",
                  "Compaction summarizer returned no usable summary", "completed", "completed"));
}

// Else a model that is given too little would be asked for a summary in every round.
TEST_F(CompactionTest, IsNotRepeatedWhenItDoesNotHelp) {
  tool("Read", [&] { return long_text("text"); });
  for (int round = 0; round < 4; ++round) answer(calls({{"Read", "{}"}}));
  config.compaction.threshold_tokens = 10;
  auto session = open();
  run(session, "go");
  EXPECT_EQ(summed_up().size(), 1u);
}

TEST_F(CompactionTest, SumsUpInPartsWhatIsTooLongForOneRequest) {
  auto session = open();
  config.compaction.enabled = false;
  session.set_config(config);
  for (const char* text : {"one", "two", "three", "four"}) run(session, long_text(text));
  for (const char* text : {"FIRST", "SECOND"}) {
    summaries.lock()->push_back([=](const Json&) { return says(text); });
  }
  // The model takes even less than we think.
  summaries.lock()->push_front([](const Json&) { return kTooLong; });
  EXPECT_EQ(session.compact("c", 0).status, TerminalStatus::completed);
  const auto parts = summed_up();
  ASSERT_EQ(parts.size(), 3u);
  EXPECT_LT(parts[1].size(), parts[0].size());
  EXPECT_THAT(parts[2], testing::HasSubstr("<previous-summary>\nFIRST\n"));
  run(session, "five");
  EXPECT_EQ(outline()[1], "summary\nSECOND");
}

TEST_F(CompactionTest, EndsInOrderWhenItIsCancelledOrPointless) {
  auto session = open();
  EXPECT_EQ(session.compact("c", 0).text, "Not enough compressible history");
  for (const char* text : {"one", "two"}) run(session, long_text(text));
  const std::string before = history();
  summaries.lock()->push_back([&](const Json&) {
    session.queue()->cancel();
    return says("late");
  });
  EXPECT_EQ(session.compact("c", 0).status, TerminalStatus::cancelled);
  EXPECT_EQ(history(), before);
  summaries.lock()->push_back([&](const Json&) { return says(std::string(20000, 'x')); });
  EXPECT_EQ(session.compact("c", 1).text,
            "Summary would not reduce context; original history preserved");
  EXPECT_EQ(history(), before);
}

}  // namespace
}  // namespace brask
