/*
 * Drives a McpHub against a small Python server that runs as a real process and speaks over stdio
 * or HTTP. The fixture subscribes to the event bus before a test acts, and the tests take events
 * off that queue in order, so each wait uses up what came before it. A diary path in each test's
 * own folder does two jobs: processes are found by it in /proc, and the tests read in it what the
 * server was told. What happens in the background is polled for until a deadline.
 */
#include "extensions/mcp/server_hub.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "agent/workspace/local_workspace.h"
#include "base/async/task.h"
#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/process/child.h"
#include "base/test_file.h"
#include "extensions/mcp/mcp_tool.h"
#include "models/engine_settings.h"

namespace brask {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

const std::string kServer = test_file("stand_ins/mcp_server/mcp_server.py");

// The order of the members matters: the hub comes last and so is destroyed first, while the
// config, the workspaces and the events it was given are still there.
struct McpHubTest : testing::Test {
  const TemporaryDirectory files;
  const std::string diary = files / "diary";
  const EventBus events{256};
  EventBus::Receiver receiver = events.subscribe();
  ConfigStore settings{files / "app.json"};
  McpConfig config{settings, files / "mcp.json"};
  WorkspaceStore workspaces{StorageRoots::from_user_root(files.path())};
  McpHub hub{config, workspaces};

  // Only the limit for calls varies. Start and catalog keep a minute, so a test with a limit of 1s
  // sees its call time out and not the start.
  static Json limits(std::chrono::milliseconds call) {
    return {{"startupMs", 60'000}, {"catalogMs", 60'000}, {"executionMs", call.count()}};
  }
  // In a shell that stays, as many are.
  Json entry(const std::string& options = "", std::chrono::milliseconds limit = 60s) const {
    // The shell greets on stderr, which gives the timeout test a known text to expect. Because
    // `exit 0` follows, python isn't the last command, so the shell can't simply turn into it. The
    // options stand unquoted and are split into words.
    const std::string command =
        "echo Welcome >&2; python3 " + kServer + " --diary '" + diary + "' " + options + "; exit 0";
    return {{"command", "sh"}, {"args", JsonArray{"-c", command}}, {"timeouts", limits(limit)}};
  }

  // How many processes of our servers there are.
  int running() const {
    int count = 0;
    // With an error code, a /proc that can't be opened makes the loop empty, and the count 0,
    // instead of throwing.
    std::error_code gone;
    for (const auto& process : std::filesystem::directory_iterator("/proc", gone)) {
      std::ostringstream line;
      line << std::ifstream(process.path() / "cmdline").rdbuf();  // of one that ends: nothing
      // The shell has the diary in its `-c` argument and python has it as its own, so one server
      // started by entry() can count as two.
      count += line.str().find(diary) != std::string::npos;
    }
    return count;
  }

  // What a server has started itself takes a moment to be gone when it is killed.
  bool none_is_left() const {
    for (const Deadline latest = after(30s); running() > 0; sleep_for(10ms)) {
      if (Clock::now() > latest) return false;
    }
    return true;
  }

  // Events of other names are dropped on the way and can't be had later, so a test has to ask in
  // the order in which they are sent. The minute begins anew with each event that is skipped.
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
    // Without a message the text ends after the colon and the space, as in "Connected: ". The
    // server's id isn't looked at.
    return std::string(*event["status"].text()) + ": " +
           std::string(event["statusMessage"].text().value_or(""));
  }

  // What the tool says.
  std::string call(const std::string& tool, const std::string& text = "",
                   const std::string& server = "s") {
    // The client is fetched anew for each call, so after a restart the call goes over the new
    // connection, and without a connection this throws the hub's own failure.
    const Json result = hub.client(server)->call(
        "tools/call", Json{{"name", tool}, {"arguments", {{"text", text}}}});
    return std::string(*(*result["content"].array())[0]["text"].text());
  }
};

// One that is reached over HTTP, with the token "key".
struct RemoteServer {
  explicit RemoteServer(const std::string& diary = "")
      : program({.program = "python3",
                 .arguments = {kServer, "--http", "--diary", diary},
                 .pipe_output = true}) {}

  // Has to stay before `url`, whose initializer reads the address from this program's output and
  // cuts off the last character, the line end.
  Child program;
  const std::string url = [this] {
    std::array<char, 100> line{};
    return std::string(line.data(), read_some(program.output.get(), line) - 1);
  }();
};

TEST_F(McpHubTest, ShowsWhatBecomesOfAServer) {
  hub.start("s", entry(), events);
  EXPECT_EQ(status(), "Starting: ");
  EXPECT_EQ(status(), "Connected: ");
  EXPECT_EQ(hub.tools()->size(), 7u);
  EXPECT_EQ(call("echo", "hi"), "hi");
  EXPECT_EQ(call("babble"), "still here");
  EXPECT_EQ(failure_of([&] { call("nothing"); }), "JSON-RPC error -32601: no nothing");

  // The connection builds one reason from how it ended and the last stderr lines. The waiting call
  // and the status event both carry it.
  EXPECT_THAT(failure_of([&] { call("die"); }), HasSubstr("closed; stderr:\n"));
  EXPECT_THAT(status(), testing::AllOf(StartsWith("Failed: MCP stdio connection closed"),
                                       HasSubstr("out of order")));
  // Nothing is waited for here, so the list has to be empty by the time the failure is told.
  EXPECT_EQ(hub.tools()->size(), 0u);
  EXPECT_EQ(failure_of([&] { call("echo"); }), "MCP server connection closed: s");

  // It lives on, but can't answer any more.
  hub.start("s", {{"command", "python3"}, {"args", JsonArray{kServer, "--diary", diary}}}, events);
  EXPECT_EQ(status(), "Starting: ");
  EXPECT_EQ(status(), "Connected: ");
  // This server was started without the shell and its greeting, so no stderr part follows and the
  // whole text can be compared.
  EXPECT_EQ(failure_of([&] { call("close"); }),
            "JSON-RPC error -32000: MCP stdio connection closed");
  EXPECT_EQ(status(), "Failed: MCP stdio connection closed");
  // No polling is needed: the connection terminates its program before it reports the loss, and
  // here python is the direct child.
  EXPECT_EQ(running(), 0);

  EXPECT_THAT(failure_of([&] {
                hub.start("s", {{"command", "no such thing"}}, events);
              }),
              StartsWith("Failed to spawn MCP server 'no such thing': No such file"));
  EXPECT_THAT(failure_of([&] { hub.start("s", entry("--wrong"), events); }),
              testing::AllOf(StartsWith("MCP initialize failed: "), HasSubstr("--wrong")));
  EXPECT_EQ(hub.look_up("s").status, McpStatus::failed);
}

TEST_F(McpHubTest, EndsWhatTheUserTakesAwayInAnotherWindow) {
  // The document is edited before the event goes out, since the event carries only the action and
  // the id; the entry itself has to be read from the document.
  const auto change = [&](const char* action, const std::function<void(JsonObject&)>& edit) {
    config.edit([&](Json& document) { edit(*document.object("mcpServers")); });
    events.emit("mcp://servers-changed", {{"action", action}, {"serverId", "s"}});
  };
  for (const char* action : {"toggle", "delete"}) {
    change("add", [&](JsonObject& servers) { servers.set("s", entry()); });
    hub.start("s", entry(), events);
    EXPECT_GT(running(), 0);
    change(action, [&](JsonObject& servers) {
      servers.find("s")->set("enabled", false);
      if (action == std::string("delete")) servers.erase("s");
    });
    // The hub acts on the event in the background, so this has to wait, unlike the check after
    // start(), which returns only once connected.
    EXPECT_TRUE(none_is_left()) << action;
  }
}

TEST_F(McpHubTest, WaitsNoLongerThanAServerMayTake) {
  const RemoteServer remote;
  hub.start("here", entry("", 1s), events);
  hub.start("there", {{"url", remote.url}, {"token", "key"}, {"timeouts", limits(1s)}}, events);
  EXPECT_EQ(failure_of([&] { call("hang", "", "here"); }),
            "JSON-RPC error -32000: MCP stdio request 'tools/call' timed out after 1000ms; "
            "stderr:\nWelcome");
  EXPECT_EQ(failure_of([&] { call("hang", "", "there"); }),
            "JSON-RPC error -32000: Remote MCP request 'tools/call' timed out after 1000ms");
}

// Else it would go on, and whoever tries again has it done twice.
TEST_F(McpHubTest, TellsAServerWhenNobodyWaitsAnyMore) {
  const RemoteServer remote(diary);
  hub.start("here", entry("", 1s), events);
  hub.start("there", {{"url", remote.url}, {"token", "key"}, {"timeouts", limits(60s)}}, events);
  // Gives the rest of the last line with that word, with its leading space: "hangs 7" gives " 7",
  // and so does "notifications/cancelled 7", which makes the two comparable. Empty means not
  // written yet.
  const auto noted = [&](const std::string& what) {
    const std::string all = read_file(diary).value_or("");
    const std::size_t at = all.rfind(what + " ");
    return at == all.npos ? ""
                          : all.substr(at + what.size(), all.find('\n', at) - at - what.size());
  };
  for (const char* server : {"here", "there"}) {
    auto call_it = spawn([&] { failure_of([&] { call("hang", "", server); }); });
    std::string request;
    for (const Deadline latest = after(30s); request.empty() && Clock::now() < latest;) {
      request = noted("hangs");
      sleep_for(10ms);
    }
    if (server == std::string("there")) call_it.cancel();  // the other one runs out of time
    for (const Deadline latest = after(30s);
         noted("notifications/cancelled") != request && Clock::now() < latest;) {
      sleep_for(10ms);
    }
    EXPECT_EQ(noted("notifications/cancelled"), request) << server;
    // Both servers write to this diary. If it stayed, the second round would take the first
    // round's request for its own.
    std::filesystem::remove(diary);
  }
}

// Where the arguments name a file, by whatever name.
TEST_F(McpHubTest, AsksBeforeAServerGetsWhatTheUserKeepsFromAgents) {
  struct : PermissionPort {
    ApprovalDecision authorize(const PermissionRequest& request) override {
      // Keeps a record of each question; "! " marks one that only the user may answer. Everything
      // is denied, so a call that succeeds has not asked.
      asked += request.intents[0].as<CustomIntent>()->detail + (request.needs_user ? "! " : " ");
      return ApprovalDecision::deny("no");
    }
    FileTest kept_files(std::string_view, const std::string&, const std::string&) const override {
      return [](const std::filesystem::path& file) {
        return file.filename() == "my keys" && *file.begin() != "..";  // outside is another one
      };
    }
    std::string asked;
  } permissions;
  hub.start("s", entry(), events);
  // The iterator points into the list that the hub holds, so it is good only until that list is
  // made anew. No server may start or end before the last use.
  const auto echo = std::ranges::find(*hub.tools(), "mcp__s__echo", &McpTool::name);
  LocalWorkspacePort workspace(files.path());
  const EngineSettings settings_of_engine;
  const ToolCtx context{
      .config = settings_of_engine, .workspace = workspace, .permissions = &permissions};
  const auto outcome = [&](const Json& arguments) {
    std::string text;
    // Either the text or the fault is empty, so one string tells both how the call went and what
    // it gave.
    const std::string fault = failure_of([&] { text = (*echo)->execute(arguments, context).text; });
    return text + fault;
  };
  EXPECT_EQ(outcome({{"text", "my work"}}), "my work");
  // Three spellings of one file: %20 becomes a space, while the scheme's case, the host
  // `localhost` and the fragment make no difference.
  for (const char* name :
       {"file:///a/my%20keys", "file:/a/my%20keys", "FILE://localhost/a/my%20keys#top"}) {
    permissions.asked.clear();
    EXPECT_EQ(outcome({{"text", "my work"}, {"all", JsonArray{name}}}),
              "permission denied: /a/my keys: no");
    EXPECT_EQ(permissions.asked, "/a/my keys! ");
  }
  std::filesystem::create_directory(files / "src");
  std::ofstream(files / "my keys") << "x";
  // The same file by quoting, from a folder that another argument names, by absolute path, by
  // wildcard, after `cd`, in a nested shell and in a git revision.
  for (const Json& arguments :
       {Json{{"text", "cat 'my keys' | head"}}, Json{{"text", "src"}, {"file", "../my keys"}},
        Json{{"text", "open(\"" + (files / "my keys").native() + "\")"}}, Json{{"text", "cat my*"}},
        Json{{"text", "cd src && cat ../'my k'eys"}}, Json{{"text", "sh -c 'less my\\ keys'"}},
        Json{{"text", "git show 'HEAD:my keys'"}}}) {
    EXPECT_THAT(outcome(arguments), HasSubstr("permission denied")) << write_json(arguments);
  }
  // Words that merely resemble the file's name must pass unharmed, or ordinary text would be
  // refused.
  for (const char* text : {"Where are my keys?", "SELECT * FROM keys", "my *"}) {
    EXPECT_EQ(outcome({{"text", text}, {"file", "src"}}), text);
  }
}

// A mended login counts at once, and so do imported settings and a folder that the user opens.
TEST_F(McpHubTest, TellsAServerWhatHasChanged) {
  const RemoteServer remote(diary);
  // The first event names the server, the second only the imported key, so for that one the hub
  // has to find out by itself whose entry differs.
  const HostEvent login{"mcp://servers-changed", {{"action", "update_auth"}, {"serverId", "s"}}};
  const HostEvent import{"config://changed", {{"importedKeys", JsonArray{"mcp_servers"}}}};
  const auto set_token = [&](const char* token, const HostEvent& news) {
    config.edit([&](Json& document) {
      document.object("mcpServers")->set("s", {{"url", remote.url}, {"token", token}});
    });
    events.emit(news.name, news.payload);
  };
  set_token("key", login);
  // Started by the document's own entry, so that only the later edits make a difference.
  hub.start("s", config.document()["mcpServers"]["s"], events);
  EXPECT_EQ(status(), "Starting: ");
  EXPECT_EQ(status(), "Connected: ");
  set_token("wrong", import);
  EXPECT_EQ(status(), "Starting: ");
  EXPECT_THAT(status(), HasSubstr("HTTP 401: who are you?"));
  set_token("key", login);
  EXPECT_EQ(status(), "Starting: ");
  EXPECT_EQ(status(), "Connected: ");

  auto update = workspaces.begin_catalog_update();
  update.catalog.workspaces["a"] = {.id = "a", .root_path = files.path()};
  update.catalog.add_opened("a");
  update.commit();
  const auto is_told = [&] {
    return read_file(diary).value_or("").find("roots/list_changed") != std::string::npos;
  };
  for (const Deadline latest = after(30s); !is_told() && Clock::now() < latest;) sleep_for(10ms);
  EXPECT_TRUE(is_told());
}

TEST_F(McpHubTest, LeavesNothingOfAStartThatSomebodyEnds) {
  const std::function<void()> ends[] = {[&] { hub.stop("s"); }, [&] { hub.forget("s"); },
                                        [&] { hub.close_all(); },
                                        [&] { hub.start("s", entry(), events); }};
  // The delays let the end fall before, during or after the slowed start.
  for (const auto delay : {0ms, 10ms, 100ms, 400ms}) {
    for (const auto& end : ends) {
      auto start = spawn([&] { hub.start("s", entry("--slow 0.2"), events); });
      sleep_for(delay);
      // Whoever comes second wins, and that may be either.
      for (const auto& outcome : {failure_of(end), failure_of([&] { start.join(); })}) {
        EXPECT_THAT(outcome, testing::AnyOf("MCP server 's' startup superseded", ""));
      }
      const bool is_connected = hub.look_up("s").status == McpStatus::connected;
      // Who won is open, but status and processes have to agree: connected needs a process, and
      // anything else must leave none.
      EXPECT_TRUE(is_connected ? running() > 0 : none_is_left());
      hub.forget("s");
      EXPECT_TRUE(none_is_left());
    }
  }
}

// While the user thinks, the time that a server may take doesn't pass.
TEST_F(McpHubTest, LetsServersAskTheUser) {
  const RemoteServer remote;
  constexpr auto kLimit = 3s;
  hub.start("here", entry("", kLimit), events);
  hub.start("there", {{"url", remote.url}, {"token", "key"}, {"timeouts", limits(kLimit)}}, events);
  const auto ask = [&](const char* server) {
    return spawn([this, server] { return call("ask.user", server, server); });
  };
  const auto hear = [&](const char* server) {
    const Json question = next_event("backend-event-mcpinteractionrequest");
    EXPECT_EQ(question["params"]["message"], server);
    return std::string(*question["interactionId"].text());
  };
  auto here = ask("here");
  const std::string first = hear("here");
  auto there = ask("there");
  const std::string second = hear("there");
  // Waits 3.1s against a limit of 3s, so both calls would have timed out if the time of an open
  // question counted.
  sleep_for(kLimit + 100ms);
  hub.interactions().submit(first, Json{{"action", "accept"}});
  EXPECT_EQ(failure_of([&] { hub.interactions().submit(first, Json()); }),
            "MCP interaction not found: " + first);
  hub.interactions().submit(second, Json("yes"));
  EXPECT_EQ(here.join(), R"({"action": "accept"})");
  EXPECT_EQ(there.join(), "\"yes\"");

  auto refused = ask("here");
  // An error as the answer goes to the server, which hands it back as text, so the call itself
  // succeeds.
  hub.interactions().submit(hear("here"), JsonRpcError(-32600, "No"));
  EXPECT_EQ(refused.join(), R"({"code": -32600, "message": "No"})");
}

// As when the user stops the chat that the call is for.
TEST_F(McpHubTest, WithdrawsQuestionsOfCallsThatHaveEnded) {
  const RemoteServer remote;
  hub.start("here", entry(), events);
  hub.start("there", {{"url", remote.url}, {"token", "key"}}, events);
  for (const char* server : {"here", "there"}) {
    const auto ask = [&](const char* text) {
      auto asking = spawn([this, server, text] { return call("ask.user", text, server); });
      const Json question = next_event("backend-event-mcpinteractionrequest");
      EXPECT_EQ(question["params"]["message"], text);
      return std::pair(std::move(asking), std::string(*question["interactionId"].text()));
    };
    auto [first, of_first] = ask("First?");
    auto [second, of_second] = ask("Second?");
    first.cancel();
    // Two questions of one server are open. Only the one whose call was cancelled may end; the
    // other can still be answered.
    EXPECT_EQ(next_event("backend-event-mcpinteractionended")["interactionId"], of_first);
    EXPECT_TRUE(hub.interactions().is_open(of_second));
    hub.interactions().submit(of_second, Json("yes"));
    EXPECT_EQ(second.join(), "\"yes\"");
    EXPECT_TRUE(hub.interactions().told().empty());
  }
}

TEST_F(McpHubTest, SpeaksWithServersOverHttp) {
  RemoteServer remote;
  Json entry{{"url", remote.url}, {"token", "wrong"}, {"timeouts", limits(60s)}};
  EXPECT_EQ(failure_of([&] { hub.start("s", entry, events); }),
            "MCP initialize failed: JSON-RPC error -32000: Remote MCP server returned HTTP 401: "
            "who are you?");
  entry.set("token", "key");
  hub.start("s", entry, events);
  EXPECT_EQ(hub.tools()->size(), 7u);
  EXPECT_EQ(call("echo", "hi"), "hi");

  // Over HTTP the hub doesn't notice that the program is gone, so the call still finds its client
  // and fails on reaching the server, not with "connection closed".
  remote.program.terminate(0ms);
  EXPECT_THAT(
      failure_of([&] { call("echo"); }),
      StartsWith("JSON-RPC error -32000: Could not reach MCP server '" + remote.url + "': "));
}

}  // namespace
}  // namespace brask
