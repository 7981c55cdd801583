#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "agent/permission/permission_patterns.h"
#include "agent/turn/kernel_ports.h"
#include "base/failure_of.h"
#include "base/files/temporary_directory.h"
#include "models/engine_settings.h"
#include "orchestration/agent_injection.h"
#include "orchestration/loopback_access.h"
#include "orchestration/mcp_messages.h"
#include "orchestration/session_tools.h"
#include "orchestration/tool_families.h"

namespace brask {
namespace {

TEST(LoopbackAccess, KnowsItsOwnTokensOnly) {
  const TemporaryDirectory files;
  const auto root = std::filesystem::canonical(files.path());
  std::filesystem::create_symlink(root, files / "link");
  const LoopbackAccess access, other;
  const std::string workspace = access.token((files / "link").string()).value();
  const std::string session = access.token(root.string(), " s\"1 ").value();
  EXPECT_EQ(access.caller(" " + workspace + " ")->root, root);
  EXPECT_FALSE(access.caller(workspace)->session);
  EXPECT_EQ(access.caller(session)->root, root);
  EXPECT_EQ(access.caller(session)->session, " s\"1 ");
  for (const std::string& token : {workspace, session}) {
    EXPECT_FALSE(other.caller(token));
    std::string forged = token;
    forged.back() = forged.back() == '0' ? '1' : '0';
    EXPECT_FALSE(access.caller(forged));
    // The signature of one kind doesn't fit the other.
    const std::string& another = token == workspace ? session : workspace;
    EXPECT_FALSE(
        access.caller(another.substr(0, another.find('.')) + token.substr(token.find('.'))));
  }
  for (const char* bad : {"", ".", "brkwsp.", "brkwsp..", "brkses.00", "brkwsp.0.00"}) {
    EXPECT_FALSE(access.caller(bad)) << bad;
  }
  for (const std::string& path : {std::string("relative"), (files / "none").string(),
                                  (files / "link" / ".." / "link").string(), std::string()}) {
    EXPECT_FALSE(access.token(path)) << path;
  }
  EXPECT_FALSE(access.token(root.string(), "  "));
}

struct McpMessagesTest : testing::Test {
  const ToolHost host{{{{"echo",
                         "Says it again",
                         {{"type", "object"},
                          {"properties", {{"text", {{"type", "string"}}}}},
                          {"required", JsonArray{"text"}}},
                         [](const ToolCaller&, const Json& arguments) -> Json {
                           if (arguments["text"] == "fail") throw Failure("It broke");
                           if (arguments["text"] == "crash")
                             throw std::logic_error("a fault of ours");
                           return arguments["text"];
                         }}}}};

  std::string answer(std::string_view message) {
    return answer_mcp(host, {.root = "/project"}, message).value_or("nothing");
  }
  std::string call(const std::string& params) {
    return answer(R"({"id": 1, "method": "tools/call", "params": )" + params + "}");
  }
};

TEST_F(McpMessagesTest, AnswersEachRequestOnce) {
  for (
      const auto& [message, expected] : std::initializer_list<std::pair<const char*, const char*>>{
          {" \n", "nothing"},
          {R"({"method": "notifications/initialized"})", "nothing"},
          {R"({"method": "tools/call", "id": null, "params": {"name": "echo"}})", "nothing"},
          {R"({"method": "ping", "id": [1]})", R"({"id":[1],"jsonrpc":"2.0","result":{}})"},
          {"[]",
           R"({"error":{"code":-32600,"message":"Request must be a JSON object"},"id":null,"jsonrpc":"2.0"})"},
          {R"({"jsonrpc": "1.0", "method": "ping", "id": 1})",
           R"({"error":{"code":-32600,"message":"Unsupported jsonrpc version; expected \"2.0\""},"id":null,"jsonrpc":"2.0"})"},
          {R"({"method": "notifications/initialized", "id": "a"})",
           R"({"error":{"code":-32601,"message":"Method not found: notifications/initialized"},"id":"a","jsonrpc":"2.0"})"}}) {
    EXPECT_THAT(answer(message), testing::StartsWith(expected)) << message;
  }
  const auto version = [&](const char* wanted) {
    const std::string said =
        answer(R"({"id": 1, "method": "initialize", "params": {"protocolVersion": )" +
               std::string(wanted) + "}}");
    return std::string(*parse_json(said)["result"]["protocolVersion"].text());
  };
  EXPECT_EQ(version(R"("2025-06-18")"), "2025-06-18");
  EXPECT_EQ(version("7"), "2025-11-25");
  EXPECT_EQ(
      parse_json(answer(R"({"id": 2, "method": "tools/list"})"))["result"]["tools"].array()->at(
          0)["name"],
      "echo");
}

TEST_F(McpMessagesTest, TellsHowACallHasEnded) {
  for (const auto& [params, expected] : std::initializer_list<std::pair<const char*, const char*>>{
           {R"({"name": "echo", "arguments": {"text": "ok"}})", R"("text":"\"ok\"")"},
           {R"({"name": "echo"})", "Invalid arguments for echo: missing required property text"},
           {R"({"name": "echo", "arguments": null})", "tools/call arguments must be an object"},
           {R"({"name": "Echo", "arguments": {}})", "Unknown tool: Echo"},
           {R"({"name": "echo", "arguments": {"text": "fail"}})",
            R"("code":-32603,"message":"It broke")"},
           {R"({"name": "echo", "arguments": {"text": "crash"}})", "-32603"},
           {"7", "tools/call params must be an object"}}) {
    EXPECT_THAT(call(params), testing::HasSubstr(expected)) << params;
  }
}

TEST(BoardFamily, KeepsPostsShortAndResourcesWithTheirOwners) {
  const ToolHost host{{board_family()}};
  const auto post = [&](const Json& more, const char* root = "/one") {
    Json arguments{{"boardId", "b"}, {"element", "Alpha"}, {"body", "x"}};
    for (const auto& [name, value] : *more.object()) arguments.set(name, value);
    const auto outcome =
        json_rpc_outcome([&] { return host.call({.root = root}, "board_post", arguments); });
    if (const auto* error = std::get_if<JsonRpcError>(&outcome)) return std::string(error->what());
    const Json& said = std::get<Json>(outcome);
    return write_json(JsonArray{said["lockAcquired"], said["targetElement"]});
  };
  const auto many = [](int count) {
    std::string text;
    while (count-- > 0) text += "é";
    return text;
  };
  EXPECT_EQ(post({{"boardId", " "}, {"body", " "}}), "boardId must not be empty");
  EXPECT_EQ(post({{"body", many(8000)}, {"round", 2}}), "[false,null]");
  EXPECT_EQ(post({{"body", many(8001)}}), "Board post body exceeds 8000 characters");
  EXPECT_EQ(post({{"round", 3}}), "Adversarial review permits at most 2 bounces; got 3");
  EXPECT_EQ(post({{"targetElement", " @beta "}}), R"([false,"beta"])");
  EXPECT_EQ(post({{"targetElement", "@@alpha"}}),
            "targetElement must differ from the posting element");
  EXPECT_EQ(post({{"targetElement", "@"}}), "targetElement must name an element after '@'");
  const auto lock = [](const char* owner) {
    return Json{{"lock", {{"resource", "notes.md"}, {"owner", owner}}}};
  };
  EXPECT_EQ(post(lock("a")), "[true,null]");
  EXPECT_EQ(post(lock("b")), "resource notes.md is locked by a");
  EXPECT_EQ(post(lock("a")), "[true,null]");
  EXPECT_EQ(post(lock("b"), "/two"), "[true,null]");
}

// What the user forbids or allows goes by what he is shown.
TEST(SessionTools, NameTheProfileHoweverTheAgentCallsIt) {
  const TemporaryDirectory files;
  ConfigStore settings(files / "app.json");
  FingerprintBrowsers browsers(files / "data", settings);
  const ToolHost host{{browser_family(browsers)}};
  const auto extension = session_tools(host)();
  EngineSettings config;
  config.workdir = files.path().string();
  const KernelPorts ports;
  const std::string id = "s";
  ExtensionMountCtx mounted{id, files.path(), config, ports};
  extension->on_mount(mounted);
  BeforeTurnCtx turn{id, id, id, id};
  extension->before_turn(turn);
  const auto stop = std::ranges::find(*turn.tools, "fingerprint_browser_stop",
                                      [](const auto& it) { return it->name(); });
  ASSERT_NE(stop, turn.tools->end());
  for (const char* name : {"profileId", "profile_id"}) {
    EXPECT_EQ((*stop)->permission_intents({{name, "work"}}, config),
              (std::vector<PermissionIntent>{CustomIntent{"fingerprint_browser_stop", "work"}}))
        << name;
  }
}

// What keeps to the agent's own work is free; of all else the user reads what it will do.
TEST(ToolHost, AsksAboutWhatReachesBeyondTheAgentsWork) {
  const TemporaryDirectory files;
  ConfigStore settings(files / "app.json");
  FingerprintBrowsers browsers(files / "data", settings);
  const ToolHost host{{browser_family(browsers), board_family()}};
  std::optional<ToolQuestion> asked;
  const ToolCaller caller{.root = files.path(), .allows = [&](const ToolQuestion& question) {
                            asked = question;
                            return question.is_own_work ? ApprovalDecision::approve()
                                                        : ApprovalDecision::deny("no");
                          }};
  const auto call = [&](const char* tool, const Json& arguments) {
    asked.reset();
    return failure_of([&] { host.call(caller, tool, arguments); });
  };
  EXPECT_EQ(call("fingerprint_browser_launch", {{"url", "https://bank.example/"}}),
            "The user hasn't allowed fingerprint_browser_launch");
  EXPECT_EQ(resource_of(asked->intents.back()),
            "open_browser: with the sign-ins of the usual profile, at https://bank.example/");
  EXPECT_EQ(call("board_post", {{"boardId", "b"}, {"element", "A"}, {"body", "Hello"}}), "");
  EXPECT_EQ(resource_of(asked->intents.back()), "tell_agents: Hello");
  EXPECT_EQ(call("fingerprint_browser_status", JsonObject()), "");
  EXPECT_FALSE(asked);
}

TEST(BrowserFamily, KeepsTheLoginOfAProxyFromAgents) {
  const TemporaryDirectory files;
  ConfigStore settings(files / "app.json");
  FingerprintBrowsers browsers(files / "data", settings);
  const ToolHost host{{browser_family(browsers)}};
  const ToolCaller caller{.root = files.path()};
  for (const auto& [proxy, shown] : std::initializer_list<std::array<const char*, 2>>{
           {"http://me:secret@proxy:1", "http://proxy:1"},
           {"http://me:sec/ret@proxy:2", "http://proxy:2"},
           {"socks5://proxy:3", "socks5://proxy:3"}}) {
    browsers.save_profile({.id = "p", .name = "P", .proxy_server = proxy}, EventBus(32));
    for (const char* tool : {"fingerprint_browser_status", "fingerprint_browser_list_profiles"}) {
      const Json told = host.call(caller, tool, JsonObject());
      EXPECT_EQ(told["profiles"].array()->back()["proxyServer"], Json(shown)) << tool;
    }
  }
}

TEST(AgentInjection, KnowsAgentsByTheirClients) {
  for (const auto& [id, command, expected] : std::initializer_list<std::array<const char*, 3>>{
           {"Claude-ACP", "", "claude-code"},
           {"custom", R"(C:\Tools\Codex.EXE)", "codex"},
           {"dsh", "", "brask"},
           {"custom", "/usr/bin/node", ""}}) {
    const AgentHarness* found = harness_of_client(id, command);
    EXPECT_EQ(found ? found->name : "", expected) << id;
  }
}

}  // namespace
}  // namespace brask
