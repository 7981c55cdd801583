#include "extensions/mcp/server_hub.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>

#include "base/async/task.h"
#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/process/child.h"

namespace brask {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

constexpr const char* kServer = STAND_INS "/mcp_server/mcp_server.py";

struct McpHubTest : testing::Test {
  const TemporaryDirectory files;
  const std::string diary = files / "diary";
  const EventBus events{256};
  EventBus::Receiver receiver = events.subscribe();
  ConfigStore settings{files / "app.json"};
  McpConfig config{settings, files / "mcp.json"};
  WorkspaceStore workspaces{StorageRoots::from_user_root(files.path())};
  McpHub hub{config, workspaces};

  McpHubTest() { ::signal(SIGPIPE, SIG_IGN); }

  // In a shell that stays, as many are.
  Json entry(const std::string& options = "") const {
    const std::string command =
        std::string("python3 ") + kServer + " --diary '" + diary + "' " + options + "; exit 0";
    return {{"command", "sh"},
            {"args", JsonArray{"-c", command}},
            {"timeouts", {{"executionMs", 1000}}}};
  }

  // How many processes of our servers there are.
  int running() const {
    int count = 0;
    std::error_code gone;
    for (const auto& process : std::filesystem::directory_iterator("/proc", gone)) {
      std::ifstream file(process.path() / "cmdline");
      const std::string line(std::istreambuf_iterator<char>(file), {});
      count += line.find(diary) != line.npos;
    }
    return count;
  }

  Json next_event(std::string_view name) {
    for (;;) {
      const auto won = wait_any(receiver, at(after(60s)));
      if (won.index() == 1) throw Failure("No event " + std::string(name));
      const auto& event = std::get<Broadcast<HostEvent>::Value>(std::get<0>(won));
      if (event->name == name) return event->payload;
    }
  }
  // The next status that a server is said to have.
  std::string status() {
    const Json event = next_event("mcp://status-changed");
    return std::string(*event["status"].text()) + ": " +
           std::string(event["statusMessage"].text().value_or(""));
  }

  // What the tool says.
  std::string call(const std::string& tool, const std::string& text = "") {
    const Json result =
        hub.client("s")->call("tools/call", Json{{"name", tool}, {"arguments", {{"text", text}}}});
    return std::string(*(*result["content"].array())[0]["text"].text());
  }
};

TEST_F(McpHubTest, ShowsWhatBecomesOfAServer) {
  hub.start("s", entry(), events);
  EXPECT_EQ(status(), "Starting: ");
  EXPECT_EQ(status(), "Connected: ");
  EXPECT_EQ(hub.tools()->size(), 7u);
  EXPECT_EQ(call("echo", "hi"), "hi");
  EXPECT_EQ(call("babble"), "still here");
  EXPECT_THAT(failure_of([&] { call("hang"); }),
              StartsWith("JSON-RPC error -32000: MCP stdio request 'tools/call' timed out after "
                         "1000ms; stderr:\n"));
  EXPECT_EQ(failure_of([&] { call("nothing"); }), "JSON-RPC error -32601: no nothing");

  EXPECT_THAT(failure_of([&] { call("die"); }), HasSubstr("closed; stderr:\n"));
  EXPECT_THAT(status(), testing::AllOf(StartsWith("Failed: MCP stdio connection closed"),
                                       HasSubstr("out of order")));
  EXPECT_EQ(hub.tools()->size(), 0u);
  EXPECT_EQ(failure_of([&] { call("echo"); }), "MCP server connection closed: s");

  // It lives on, but can't answer any more.
  hub.start("s", {{"command", "python3"}, {"args", JsonArray{kServer, "--diary", diary}}}, events);
  EXPECT_EQ(status(), "Starting: ");
  EXPECT_EQ(status(), "Connected: ");
  EXPECT_EQ(failure_of([&] { call("close"); }),
            "JSON-RPC error -32000: MCP stdio connection closed");
  EXPECT_EQ(status(), "Failed: MCP stdio connection closed");
  EXPECT_EQ(running(), 0);

  EXPECT_THAT(failure_of([&] {
                hub.start("s", {{"command", "no such thing"}}, events);
              }),
              StartsWith("Failed to spawn MCP server 'no such thing': No such file"));
  EXPECT_THAT(failure_of([&] { hub.start("s", entry("--wrong"), events); }),
              testing::AllOf(StartsWith("MCP initialize failed: "), HasSubstr("--wrong")));
  EXPECT_EQ(hub.look_up("s").status, McpStatus::failed);
}

TEST_F(McpHubTest, LeavesNothingOfAStartThatSomebodyEnds) {
  const std::function<void()> ends[] = {[&] { hub.stop("s"); }, [&] { hub.forget("s"); },
                                        [&] { hub.close_all(); },
                                        [&] { hub.start("s", entry(), events); }};
  for (const auto delay : {0ms, 10ms, 100ms, 400ms}) {
    for (const auto& end : ends) {
      auto start = spawn([&] { hub.start("s", entry("--slow 0.2"), events); });
      sleep_for(delay);
      // Whoever comes second wins, and that may be either.
      for (const auto& outcome : {failure_of(end), failure_of([&] { start.join(); })}) {
        EXPECT_THAT(outcome, testing::AnyOf("MCP server 's' startup superseded", ""));
      }
      EXPECT_EQ(running() > 0, hub.look_up("s").status == McpStatus::connected);
      hub.forget("s");
      EXPECT_EQ(running(), 0);
    }
  }
}

TEST_F(McpHubTest, LetsAServerAskTheUser) {
  hub.start("s", entry(), events);
  const auto ask = [&](auto decide) {
    auto answer = spawn([&] { return call("ask.user", "Sure?"); });
    const Json question = next_event("backend-event-mcpinteractionrequest");
    EXPECT_EQ(question["params"]["message"], "Sure?");
    decide(std::string(*question["interactionId"].text()));
    return answer.join();
  };
  // While the user thinks, the server's second doesn't pass.
  EXPECT_EQ(ask([&](const std::string& id) {
              sleep_for(1200ms);
              hub.interactions().submit(id, Json{{"action", "accept"}});
              EXPECT_EQ(failure_of([&] { hub.interactions().submit(id, Json()); }),
                        "MCP interaction not found: " + id);
            }),
            R"({"action": "accept"})");
  EXPECT_EQ(ask([&](const std::string& id) {
              hub.interactions().submit(id, JsonRpcError(-32600, "No"));
            }),
            R"({"code": -32600, "message": "No"})");
}

TEST_F(McpHubTest, SpeaksWithServersOverHttp) {
  Child server({.program = "python3", .arguments = {kServer, "--http"}, .pipe_output = true});
  std::array<char, 100> line{};
  const std::string url(line.data(), read_some(server.output.get(), line) - 1);
  Json entry{{"url", url}, {"token", "wrong"}, {"timeouts", {{"executionMs", 1000}}}};
  EXPECT_EQ(failure_of([&] { hub.start("s", entry, events); }),
            "MCP initialize failed: JSON-RPC error -32000: Remote MCP server returned HTTP 401: "
            "who are you?");
  entry["token"] = "key";
  hub.start("s", entry, events);
  EXPECT_EQ(hub.tools()->size(), 7u);
  auto answer = spawn([&] { return call("ask.user", "Sure?"); });
  const Json question = next_event("backend-event-mcpinteractionrequest");
  sleep_for(1200ms);
  hub.interactions().submit(std::string(*question["interactionId"].text()), Json("yes"));
  EXPECT_EQ(answer.join(), "\"yes\"");
  EXPECT_EQ(failure_of([&] { call("hang"); }),
            "JSON-RPC error -32000: Remote MCP request 'tools/call' timed out after 1000ms");

  server.terminate(0ms);
  EXPECT_THAT(failure_of([&] { call("echo"); }),
              StartsWith("JSON-RPC error -32000: Could not reach MCP server '" + url + "': "));
}

}  // namespace
}  // namespace brask
