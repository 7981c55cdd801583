#include <benchmark/benchmark.h>

#include "base/files/temporary_directory.h"
#include "extensions/mcp/mcp_tool.h"
#include "extensions/mcp/server_hub.h"

namespace brask {
namespace {

// One that answers at once and has 500 tools: its program is no more than two replacements.
struct QuickServer {
  const TemporaryDirectory files;
  const EventBus events{32};
  ConfigStore settings{files / "app.json"};
  McpConfig config{settings, files / "mcp.json"};
  WorkspaceStore workspaces{StorageRoots::from_user_root(files.path())};
  McpHub hub{config, workspaces};

  QuickServer() {
    JsonArray tools;
    for (int i = 0; i < 500; ++i) {
      tools.push_back({{"name", "tool_" + std::to_string(i)}, {"description", "Does something."}});
    }
    const std::string list = write_json({{"tools", std::move(tools)}});
    const std::string script = R"(s|,"jsonrpc.*tools/list.*|,"result":)" + list + R"(}|;)" +
                               R"(s|,"jsonrpc.*|,"result":{"content":[]}}|)";
    hub.start("s", {{"command", "sed"}, {"args", JsonArray{"-u", script}}}, events);
  }
};

void BM_CallTool(benchmark::State& state) {
  const QuickServer server;
  const auto client = server.hub.client("s");
  for (auto _ : state) client->call("tools/call", Json{{"name", "a"}});
}
BENCHMARK(BM_CallTool)->Unit(benchmark::kMicrosecond)->UseRealTime();

void BM_BeginTurnWithSameTools(benchmark::State& state) {
  const QuickServer server;
  const auto extension = mcp_tools(server.hub);
  const std::string text;
  for (auto _ : state) {
    BeforeTurnCtx turn{.session_id = text, .turn_id = text, .mode_id = text, .input = text};
    extension->before_turn(turn);
  }
}
BENCHMARK(BM_BeginTurnWithSameTools);

void BM_BeginTurnWithNewTools(benchmark::State& state) {
  const QuickServer server;
  const std::string text;
  ToolSet tools;
  for (auto _ : state) {
    BeforeTurnCtx turn{.session_id = text, .turn_id = text, .mode_id = text, .input = text};
    mcp_tools(server.hub)->before_turn(turn);
    tools.offer(1, *turn.tools);
  }
}
BENCHMARK(BM_BeginTurnWithNewTools)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace brask
