#include "extensions/mcp/mcp_commands.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/async/task.h"
#include "base/files/temporary_directory.h"
#include "base/rpc/answer_of.h"
#include "base/test_file.h"

namespace brask {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct McpCommandsTest : testing::Test {
  const TemporaryDirectory files;
  const EventBus events{256};
  EventBus::Receiver receiver = events.subscribe();
  ConfigStore settings{files / "app.json"};
  McpConfig config{settings, files / "mcp.json"};
  WorkspaceStore workspaces{StorageRoots::from_user_root(files.path())};
  McpHub hub{config, workspaces};
  Router router;

  McpCommandsTest() {
    add_mcp_server_commands(router, config, hub);
    add_mcp_content_commands(router, config, hub);
    add_mcp_login_commands(router, config, hub);
  }

  std::string ask(const std::string& command, const std::string& params = "{}") {
    return answer_of(router, command, params, events);
  }

  // What the application was told since the last look: "a Stopped", "delete a 0".
  std::vector<std::string> told() {
    std::vector<std::string> all;
    while (const auto next = receiver.try_take()) {
      const Json& it = std::get<Broadcast<HostEvent>::Value>(*next)->payload;
      const std::string id(it["serverId"].text().value_or("-"));
      all.push_back(it["action"].text() ? std::string(*it["action"].text()) + " " + id + " " +
                                              write_json(it["count"])
                                        : id + " " + std::string(*it["status"].text()));
    }
    return all;
  }
};

TEST_F(McpCommandsTest, EditsTheServersOfTheUser) {
  EXPECT_EQ(ask("add_mcp_server"), "Missing 'serverId' or 'id' parameter");
  EXPECT_THAT(ask("add_mcp_server", R"({"request":{"id":" a ","command":"sh","auto_start":true}})"),
              HasSubstr(R"("status":"Starting")"));
  EXPECT_EQ(ask("add_mcp_server", R"({"serverId":"a"})"), "MCP server 'a' already exists");
  EXPECT_THAT(told(), ElementsAre("add a 1", "a Starting"));

  const std::string before = ask("load_mcp_json_config");
  const Json loaded = parse_json(before);
  EXPECT_EQ(parse_json(*loaded["jsonConfig"].text()),
            parse_json(R"({"mcpServers":{"a":{"autoStart":true,"command":"sh","enabled":true}}})"));
  ask("update_mcp_server", R"({"serverId":"a","name":"Docs","ignored":1})");
  EXPECT_THAT(ask("get_mcp_server", R"({"id":"a"})"), HasSubstr(R"("name":"Docs")"));
  const Json stale{{"jsonConfig", R"({"mcpServers":{}})"},
                   {"expectedFingerprint", loaded["fingerprint"]}};
  EXPECT_EQ(ask("save_mcp_json_config", write_json(stale)),
            "MCP configuration changed; reload before saving");
  EXPECT_THAT(ask("save_mcp_json_config", R"({"jsonConfig":"{"})"),
              testing::StartsWith("JSON parsing failed: "));

  EXPECT_THAT(ask("toggle_mcp_server", R"({"serverId":"a"})"), HasSubstr(R"("enabled":false)"));
  EXPECT_EQ(ask("delete_mcp_server", R"({"serverId":"b"})"), "MCP server 'b' not found");
  EXPECT_EQ(ask("delete_mcp_server", R"({"serverId":"a"})"), "null");
  EXPECT_THAT(told(),
              ElementsAre("update a 1", "toggle a 1", "a Stopped", "a Stopped", "delete a 0"));
  EXPECT_EQ(ask("get_mcp_servers"), "[]");
}

// The first four keep the others waiting.
TEST_F(McpCommandsTest, StartsNothingThatTheUserHasSwitchedOffMeanwhile) {
  JsonObject servers;
  for (const char* id : {"a", "b", "c", "d", "e", "f", "g"}) {
    const std::string command = std::string("echo >'") + (files / id).native() + "'; sleep 600";
    servers.set(id, {{"command", "sh"},
                     {"args", JsonArray{"-c", command}},
                     {"autoStart", true},
                     {"timeouts", {{"startupMs", 600'000}}}});
  }
  ask("save_mcp_json_config",
      write_json({{"jsonConfig", write_json({{"mcpServers", std::move(servers)}})}}));
  const auto begun = [&] {
    std::string ids;
    for (const char* id : {"a", "b", "c", "d", "e", "f", "g"}) {
      if (std::filesystem::exists(files / id)) ids += id;
    }
    return ids;
  };
  auto all = spawn([&] { ask("initialize_mcp_servers"); });
  while (begun().size() < 4) sleep_for(std::chrono::milliseconds(10));
  const std::string first = begun();
  int rest = 0;
  for (const char* id : {"a", "b", "c", "d", "e", "f", "g"}) {
    if (first.find(id) != first.npos) continue;
    const char* const commands[] = {"toggle_mcp_server", "delete_mcp_server", "stop_mcp_server"};
    ask(commands[rest++], write_json({{"serverId", id}}));
  }
  while (!all.finished()) {
    for (const char id : begun()) hub.stop(std::string(1, id));
    sleep_for(std::chrono::milliseconds(10));
  }
  EXPECT_EQ(begun(), first);
}

TEST_F(McpCommandsTest, KeepsLoginsToThemselves) {
  ask("add_mcp_server",
      R"({"serverId":"a","url":"http://h/?key=1","headers":{"AUTHORIZATION":"x","B":"1"}})");
  EXPECT_EQ(ask("update_mcp_remote_auth", R"({"serverId":"a","authorizationValue":" Bearer s "})"),
            "null");
  EXPECT_EQ(write_json(config.document()["mcpServers"]["a"]["headers"]),
            R"({"Authorization":"Bearer s","B":"1"})");
  EXPECT_THAT(ask("get_mcp_server", R"({"serverId":"a"})"), HasSubstr(R"("authSource":"headers")"));
  ask("clear_mcp_remote_auth", R"({"serverId":"a"})");
  EXPECT_EQ(write_json(config.document()["mcpServers"]["a"]["headers"]), R"({"B":"1"})");
  EXPECT_THAT(told(), ElementsAre("add a 1", "a Uninitialized", "update_auth a 1",
                                  "a Uninitialized", "clear_auth a 1", "a NeedsAuth"));
}

TEST_F(McpCommandsTest, ShowsWhatServersOffer) {
  const std::string server = test_file("stand_ins/mcp_server/mcp_server.py");
  const Json entry{
      {"serverId", "my box"},
      {"command", "python3"},
      {"args", JsonArray{server}},
      {"cachedTools",
       JsonArray{{{"name", "old"}}, {{"no", "name"}}, {{"name", std::string(100'000, 'x')}}}}};
  ask("add_mcp_server", write_json(entry));
  EXPECT_EQ(ask("list_mcp_tools"),
            R"([{"inputSchema":{"type":"object"},"name":"old","serverId":"my box"}])");
  EXPECT_EQ(ask("list_mcp_tools", R"({"serverId":"my box","refresh":true})"),
            "MCP server not connected: my box");
  EXPECT_EQ(ask("start_mcp_server", R"({"serverId":"my box"})"), "null");
  EXPECT_THAT(ask("list_mcp_tools", R"({"refresh":true})"),
              testing::AllOf(HasSubstr("ask.user"), testing::Not(HasSubstr("old"))));
  EXPECT_THAT(ask("list_mcp_resources", R"({"serverId":"my box"})"), HasSubstr("file:///notes"));
  EXPECT_EQ(ask("list_mcp_prompts", R"({"serverId":"my box"})"), "[]");
  EXPECT_THAT(ask("get_chat_mcp_catalog"), HasSubstr(R"("name":"mcp__my_box__echo")"));

  EXPECT_EQ(ask("fetch_mcp_app_resource", R"({"serverId":"my box","resourceUri":"http://x"})"),
            "Resource URI must use ui:// scheme");
  EXPECT_EQ(ask("fetch_mcp_app_resource", R"({"serverId":"my box","resourceUri":"ui://x"})"),
            R"({"contents":[{"blob":null,"content":"<p>app</p>","csp":{"a":1},"mimeType":null,)"
            R"("permissions":null,"uri":"ui://x"}]})");
  const auto message = [&](const std::string& rest) {
    return ask("send_mcp_app_message", R"({"serverId":"my box","id":[1],)" + rest + "}");
  };
  EXPECT_EQ(message(R"("method":"tools/call","params":{"name":"echo"})"),
            R"({"id":[1],"jsonrpc":"2.0","result":{"content":[{"text":"","type":"text"}]}})");
  EXPECT_EQ(message(R"("method":"tools/call")"), "tools/call: missing name");
  EXPECT_EQ(
      message(R"("method":"tools/list")"),
      R"({"error":{"code":-32601,"message":"Method not found: tools/list"},"id":[1],"jsonrpc":"2.0"})");

  EXPECT_EQ(ask("stop_mcp_server", R"({"serverId":"my box"})"), "null");
  EXPECT_EQ(ask("list_mcp_tools"), "[]");
}

}  // namespace
}  // namespace brask
