// KernelSessionTest: sessions of the engine with a model that answers what the test tells it to.
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "agent/turn/kernel_session.h"
#include "base/async/guarded.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/net/test_server.h"
#include "models/engine_settings.h"

namespace brask {

// What the model answers to one request: a message, or an error.
using Answer = std::function<Json(const Json& request)>;

inline Json says(const std::string& text) { return {{"role", "assistant"}, {"content", text}}; }
// Each pair is a tool's name and its arguments, as JSON text. The ids count from call_0 in each
// message, so two messages of one conversation can have the same ids.
inline Json calls(std::vector<std::pair<std::string, std::string>> wanted) {
  JsonArray all;
  for (const auto& [name, arguments] : wanted) {
    all.push_back({{"id", "call_" + std::to_string(all.size())},
                   {"type", "function"},
                   {"function", {{"name", name}, {"arguments", arguments}}}});
  }
  return {{"role", "assistant"}, {"content", nullptr}, {"tool_calls", std::move(all)}};
}

// A tool whose behavior is a function of the test. What that returns is the output's text, and
// what it throws goes on to the engine. The input is ignored.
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

// Any use of files or commands throws an io error; only root() answers. A test whose tools need
// files puts another workspace in its place before open().
struct NoWorkspace : WorkspacePort {
  [[noreturn]] static void fail() { throw WorkspaceError(WorkspaceError::Kind::io, "none"); }

  WorkingDirectory root() const override { return "/nowhere"; }
  std::string read_file(const std::string&) override { fail(); }
  void write_file(const std::string&, std::string_view) override { fail(); }
  void remove_file(const std::string&) override { fail(); }
  WorkspaceStat stat(const std::string&) override { fail(); }
  std::vector<WorkspaceDirEntry> read_dir(const std::string&) override { fail(); }
  std::vector<std::string> real_paths(const std::vector<std::string>&) override { fail(); }
  GlobResult glob(const std::string&, const std::optional<std::string>&, std::size_t,
                  BashPermissionPolicy) override {
    fail();
  }
  GrepResult grep(const std::string&, const std::optional<std::string>&, std::size_t) override {
    fail();
  }
  ExecResult exec_command(const ExecRequest&) override { fail(); }
};

// Approves everything and notes one entry for each intent, not for each request: the tool's name,
// a space and the network target. Other intents leave the part after the space empty, and a
// request without intents leaves no entry.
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

// Turns the events that tests care about into short texts, in the order in which they come. Kinds
// that aren't handled below leave no text.
struct Events : EventSinkPort {
  Guarded<std::vector<std::string>> seen;
  Guarded<std::string> notice;  // of the last turn
  Guarded<std::vector<kernel::CompactionCompleted>> compactions;

  void emit(KernelEvent event) override {
    std::string text;
    if (const auto* it = std::get_if<kernel::CompactionStarted>(&event)) {
      text = std::string(to_word(it->trigger)) + " compaction";
    }
    if (const auto* it = std::get_if<kernel::AttemptSuperseded>(&event)) text = it->retry.error;
    if (const auto* it = std::get_if<kernel::CompactionFailed>(&event)) text = it->error;
    if (const auto* it = std::get_if<kernel::CompactionCompleted>(&event)) {
      compactions.lock()->push_back(*it);
      text = "compacted";
    }
    if (const auto* it = std::get_if<kernel::ToolFinished>(&event)) {
      // Gives "Read done", or "Shell ExecCommand done" when the tool has run under another
      // effective name.
      text = it->name + " " + (it->effective_name ? *it->effective_name + " " : "") + "done";
    }
    if (const auto* it = std::get_if<kernel::SteeringInjected>(&event))
      text = "steered " + it->text;
    // Kept apart from the texts. Each turn overwrites it, so an empty notice clears the one
    // before.
    if (const auto* it = std::get_if<kernel::TurnStarted>(&event)) *notice.lock() = it->notice;
    if (const auto* it = std::get_if<kernel::TurnFinished>(&event)) text = it->status;
    if (!text.empty()) seen.lock()->push_back(text);
  }
};

// Notes each change before it throws, so that tests can see what was recorded although every call
// fails. An entry reads like "s 1 Write a.txt": session, number of the turn, tool, path.
struct Mutations : FileMutationPort {
  Guarded<std::vector<std::string>> seen;

  void record(const TurnOfTool& by, FileMutation mutation) override {
    seen.lock()->push_back(by.session_id + " " + std::to_string(by.turn_number) + " " + by.tool +
                           " " + mutation.path);
    throw Failure("The disk is full");  // which is no concern of a tool
  }
};

// What the tools, the model and the settings are may be set before open().
struct KernelSessionTest : testing::Test {
  TemporaryDirectory directory;
  Guarded<std::deque<Answer>> answers;
  Guarded<std::deque<Answer>> summaries;  // answers to requests for one
  Guarded<std::vector<Json>> requests;
  std::atomic<bool> tells_usage = true;
  // Read by the server's handler without a lock, unlike the flag above, which is atomic. So it
  // should change only while no request is on its way.
  Json usage = {{"prompt_tokens", 10}, {"completion_tokens", 1}};
  // Stays below the members that its handler uses. Members are destroyed in reverse order, so the
  // server goes before the queues and the list of requests.
  TestServer server{[this](TestServer::Connection& connection) {
    // One connection may bring several requests. An empty one means that there are no more.
    for (std::string request; !(request = connection.request()).empty();) {
      const Json body = parse_json(request.substr(request.find("\r\n\r\n") + 4));
      // Noted before it is answered, and requests for summaries are among them. A test that counts
      // requests or looks at the last one has to reckon with that.
      requests.lock()->push_back(body);
      const bool sums_up = is_for_summary(body);
      Answer answer;
      // The lock lasts only for this statement. The answer is called after it, so it may take its
      // time or queue further answers itself.
      if (const auto left = (sums_up ? summaries : answers).lock(); !left->empty()) {
        answer = std::move(left->front());
        left->pop_front();
      }
      // With an empty queue the model says "done", or "SUMMARY" when asked for one. So a test
      // queues only the answers that matter to it.
      const Json message = answer ? answer(body) : says(sums_up ? "SUMMARY" : "done");
      // A message with an "error" field becomes an HTTP error with the whole message as its body.
      // {"error": "busy", "status": 429} is sent with status 429; without "status" it is 400. The
      // connection stays open for another try.
      if (message.find("error")) {
        const std::string text = write_json(message);
        const auto status = write_json(message.find("status") ? message["status"] : Json(400));
        connection.send("HTTP/1.1 " + status + " No\r\nContent-Length: " +
                        std::to_string(text.size()) + "\r\n\r\n" + text);
        continue;
      }
      // The reason is "stop" even when the message has tool calls.
      Json reply = {{"choices", JsonArray{{{"message", message}, {"finish_reason", "stop"}}}}};
      if (tells_usage) reply.set("usage", usage);
      connection.answer(write_json(reply), "Content-Type: application/json\r\n");
    }
  }};
  std::vector<ToolSet::Tool> tools;
  ExtensionRuntime::Extensions extensions;
  std::shared_ptr<WorkspacePort> workspace = std::make_shared<NoWorkspace>();
  std::shared_ptr<Events> events = std::make_shared<Events>();
  std::shared_ptr<AllowAll> permissions = std::make_shared<AllowAll>();
  std::shared_ptr<Mutations> mutations = std::make_shared<Mutations>();
  // Null unless a test sets it, as is the next one.
  std::shared_ptr<CheckpointPort> checkpoints;
  std::shared_ptr<TurnsPort> turns;
  std::optional<std::uint64_t> tool_seconds;
  EngineSettings config;

  KernelSessionTest() {
    // Has to match the server above, which reads "messages" and answers with "choices".
    config.provider = ProviderKind::openai_chat;
    config.api_base = server.url("/v1");
    config.api_key = "key";
    // The server sends each reply as one whole JSON body, not as a stream of events.
    config.stream = false;
  }

  void answer(Json message) {
    // Goes to the queue for ordinary requests. Answers to summary requests are pushed to the other
    // queue directly.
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
    // The directory and id are the same at each call, so a test can open its session a second time
    // and find what the first has left on disk.
    return KernelSession(directory / "s", "s", {"standard", "prompt", tools}, config,
                         {.workspace = workspace,
                          .permissions = permissions,
                          .events = events,
                          .checkpoints = checkpoints,
                          .mutations = mutations,
                          .turns = turns,
                          .tool_seconds = [this] { return tool_seconds; }},
                         extensions);
  }
  TurnOutcome run(KernelSession& session, const std::string& text) {
    return session.run({.text = text}, session.queue()->cancel_epoch());
  }
  static bool is_for_summary(const Json& request) {
    // Tells the requests apart by the first message, which must begin as kInstructions in
    // summarize.cpp does. If that wording changes, this has to change with it, or summary requests
    // get ordinary answers.
    const auto prompt = (*request["messages"].array())[0]["content"].text();
    return prompt.value_or("").starts_with("You are a context summarization assistant.");
  }
  // The messages of the last request, each as its role and text.
  std::vector<std::string> conversation() {
    std::vector<std::string> all;
    const auto seen = requests.lock();
    // Needs at least one request: back() of an empty list is undefined. The lock is held to the
    // end, so the list can't grow while it is read.
    for (const Json& message : *seen->back()["messages"].array()) {
      // Content that isn't text, such as the null beside tool calls, leaves just the role and a
      // space: "assistant ".
      all.push_back(std::string(message["role"].text().value_or("")) + " " +
                    std::string(message["content"].text().value_or("")));
    }
    return all;
  }
  std::string history() { return read_file(directory / "s" / "session.jsonl").value(); }
};

}  // namespace brask
