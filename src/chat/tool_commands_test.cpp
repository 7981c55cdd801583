#include <gtest/gtest.h>

#include "base/files/temporary_directory.h"
#include "base/rpc/answer_of.h"
#include "chat/dialog_commands.h"
#include "chat/live/live_sessions.h"
#include "models/catalog/model_catalog.h"
#include "sessions/store/session_store.h"
#include "sessions/usage/token_usage.h"
#include "settings/config/config_store.h"

namespace brask {
namespace {

TEST(ToolCommands, ShowWhatAgentsCanDo) {
  const TemporaryDirectory files;
  const EventBus events{64};
  ConfigStore config{files / "app.json"};
  const WorkspaceStore workspaces(StorageRoots::from_user_root(files.path()));
  SessionStore store(workspaces);
  const PublicCatalogService known{files / "catalog.json"};
  const DaemonModelCatalog models{config, known};
  TokenUsage usage{StorageRoots::from_user_root(files.path())};
  LiveSessions sessions(config, store, models, usage);
  Router router;
  add_tool_commands(router, sessions);
  const auto names = [&](const std::string& method) {
    std::string names;
    const Json answer = parse_json(answer_of(router, method, "{}", events));
    for (const Json& tool : *answer.array()) names.append(*tool["name"].text()).append(" ");
    return names;
  };
  EXPECT_EQ(names("get_all_tools_info"),
            "Read read_files Edit Write Delete Ls FileStats Glob Grep ExecCommand bash "
            "AskUserQuestion TodoWrite WebSearch WebFetch ReadPdf InspectImage ResearchNotebook ");
  EXPECT_EQ(names("get_readonly_tools_info"),
            "Read Ls FileStats Glob Grep AskUserQuestion WebSearch WebFetch ReadPdf InspectImage "
            "ResearchNotebook ");
  EXPECT_EQ(answer_of(router, "get_tool_info", R"({"toolName":"read"})", events), "null");
  EXPECT_NE(answer_of(router, "cancel_tool", R"({"callId":"c"})", events)
                .find("Cannot cancel running tool 'c' individually"),
            std::string::npos);
}

}  // namespace
}  // namespace brask
