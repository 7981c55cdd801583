#include <gtest/gtest.h>

#include "base/rpc/answer_of.h"
#include "chat/commands.h"
#include "chat/live/test_sessions.h"
#include "chat/remote/agent_commands.h"

namespace brask {
namespace {

struct ToolCommands : testing::Test, TestSessions {};

TEST_F(ToolCommands, ShowWhatAgentsCanDo) {
  Router router;
  const SshConnections nowhere(workspaces.roots());
  add_tool_commands(router, sessions, AgentCommands(nowhere, store.engine_sessions()));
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
