#include "agent/turn/kernel_session.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <ranges>

#include "base/async/task.h"
#include "base/async/wait.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/net/test_server.h"

namespace brask {
namespace {

using testing::ElementsAre;

// What the model answers to one request.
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

struct TestTool : KernelTool {
  std::string name_;
  std::function<std::string()> run;
  bool safe = true;

  std::string name() const override { return name_; }
  std::string description() const override { return "For tests."; }
  Json input_schema() const override { return {{"type", "object"}}; }
  bool concurrency_safe(const Json&, const CorvaleConfig&) const override { return safe; }
  ToolOutput execute(const Json&, const ToolCtx&) const override { return {.text = run()}; }
};

struct NoWorkspace : WorkspacePort {
  std::filesystem::path root = "/nowhere";
  [[noreturn]] static void fail() { throw WorkspaceError(WorkspaceError::Kind::io, "none"); }

  const std::filesystem::path& root_path() const override { return root; }
  std::string read_file(const std::string&) override { fail(); }
  void write_file(const std::string&, std::string_view) override { fail(); }
  void remove_file(const std::string&) override { fail(); }
  WorkspaceStat stat(const std::string&) override { fail(); }
  std::vector<WorkspaceDirEntry> read_dir(const std::string&) override { fail(); }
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
  ApprovalDecision authorize(const PermissionRequest&) override {
    return ApprovalDecision::approve();
  }
};

struct Events : EventSinkPort {
  Guarded<std::vector<std::string>> seen;
  void emit(KernelEvent event) override {
    std::string text;
    if (const auto* it = std::get_if<kernel::ToolFinished>(&event)) text = it->name + " done";
    if (const auto* it = std::get_if<kernel::SteeringInjected>(&event))
      text = "steered " + it->text;
    if (const auto* it = std::get_if<kernel::TurnFinished>(&event)) text = it->status;
    if (!text.empty()) seen.lock()->push_back(text);
  }
};

struct KernelSessionTest : testing::Test {
  TemporaryDirectory directory;
  Guarded<std::deque<Answer>> answers;
  Guarded<std::vector<Json>> requests;
  std::atomic<bool> tells_usage = true;
  TestServer server{[this](TestServer::Connection& connection) {
    for (std::string request; !(request = connection.request()).empty();) {
      const Json body = parse_json(request.substr(request.find("\r\n\r\n") + 4));
      requests.lock()->push_back(body);
      Answer answer;
      if (const auto left = answers.lock(); !left->empty()) {
        answer = std::move(left->front());
        left->pop_front();
      }
      const Json message = answer ? answer(body) : says("done");
      Json reply = {{"choices", JsonArray{{{"message", message}, {"finish_reason", "stop"}}}}};
      if (tells_usage) reply["usage"] = {{"prompt_tokens", 10}, {"completion_tokens", 1}};
      connection.answer(write_json(reply), "Content-Type: application/json\r\n");
    }
  }};
  std::vector<ToolSet::Tool> tools;
  std::shared_ptr<Events> events = std::make_shared<Events>();
  CorvaleConfig config;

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
                          .permissions = std::make_shared<AllowAll>(),
                          .events = events});
  }
  TurnOutcome run(KernelSession& session, const std::string& text) {
    return session.run({.text = text}, session.queue()->cancel_epoch());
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
    session.queue()->push_steering("also");
    session.queue()->push_follow_up("then");
    return says("first");
  });
  EXPECT_EQ(run(session, "go").text, "done");
  EXPECT_THAT(conversation(), ElementsAre("system prompt", "user go", "assistant first",
                                          "user also", "assistant done", "user then"));
  EXPECT_THAT(*events->seen.lock(), ElementsAre("steered also", "completed", "completed"));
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
      if (round == 1) session.queue()->push_steering("look again");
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

}  // namespace
}  // namespace brask
