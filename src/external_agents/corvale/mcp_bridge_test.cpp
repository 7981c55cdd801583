/*
 * Runs the written command in a real bash against a live bridge, and compares the exit status and
 * a part of the output for each line. Behind the bridge are a small MCP server in Python and a
 * program that doesn't exist, so both answers and failures pass the whole way through script, HTTP
 * and MCP. The last check goes around the script to see that the secret is needed.
 */
#include "external_agents/corvale/mcp_bridge.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/files/temporary_directory.h"
#include "base/process/run.h"
#include "base/process/tools.h"
#include "base/test_file.h"

namespace brask {
namespace {

using testing::HasSubstr;

// As the shell of a model runs it.
struct McpBridgeTest : testing::Test {
  // Declared before the bridge, which writes into it, and therefore removed after the bridge has
  // ended.
  const TemporaryDirectory session;
  McpBridge bridge{
      read_mcp_servers({{.name = "stub \"1\"",
                         .command = "python3",
                         .arguments = {test_file("stand_ins/mcp_server/mcp_server.py")}},
                        {.name = "gone", .command = "no-such-program"}}),
      session.path()};

  struct Answer {
    int status;
    std::string text;
  };
  Answer run_line(const std::string& line) const {
    // The braces make the redirection count for the whole line, pipes included, so that usage
    // texts and curl's errors are in the output as well.
    Command command = tool("bash", {"-c", "{ " + line + "; } 2>&1"});
    command.environment["PATH"] = bridge.programs().string() + ":" + command.environment["PATH"];
    const Output done = run(command);
    return {done.status.code, done.text};
  }
};

TEST_F(McpBridgeTest, AnswersTheCommandOfTheShell) {
  // The single quotes are for bash; the double ones are part of the name, and test the quoting in
  // the script.
  const std::string server = "'stub \"1\"'";
  // Status 22 is curl's for an HTTP status of 400 or more, and 2 is that of `usage` in the script.
  // The order counts for the last two cases: the first picture has taken "image-1.png", so the
  // second becomes "image-2.png".
  const struct {
    std::string line;
    int status;
    std::string text;
  } cases[] = {
      {"brask-mcp tools " + server, 0, "echo: Says the same.\nask.user: Asks the user.\npicture\n"},
      {"brask-mcp tools " + server + " echo", 0, "\"inputSchema\": {"},
      {"brask-mcp tools " + server + " no", 22, "tool 'no' not found on server 'stub \"1\"'"},
      {"brask-mcp tools who", 22, R"(unknown MCP server 'who'; available: ["gone", "stub \"1\""])"},
      {"brask-mcp tools gone", 22, "no-such-program"},
      {"brask-mcp tools", 2, "Usage: brask-mcp tools <server> [tool]"},
      {"brask-mcp call " + server + " echo '{\"text\": \"a \\\\ b\"}'", 0, "a \\ b\n"},
      {"echo '{\"text\": \"piped\"}' | brask-mcp call " + server + " echo -", 0, "piped\n"},
      {"false | brask-mcp call " + server + " echo -", 2, "the tool was not run"},
      {"brask-mcp call " + server + " echo", 0, "\n"},
      {"brask-mcp call " + server + " echo '[]'", 22, "MCP tool arguments must be a JSON object"},
      {"brask-mcp call " + server + " picture", 0, "image-1.png]"},
      {"brask-mcp call " + server + " picture", 0, "image-2.png]"},
  };
  for (const auto& it : cases) {
    const Answer answer = run_line(it.line);
    EXPECT_EQ(answer.status, it.status) << it.line;
    EXPECT_THAT(answer.text, HasSubstr(it.text)) << it.line;
  }
  // Whoever doesn't know the secret gets nothing.
  const std::string url = run_line("sed -n 's/^url=//p' $(command -v brask-mcp)").text;
  // The URL loses its last character, the line break that sed printed. Without `--fail` curl shows
  // the body of the 401 as it is.
  EXPECT_EQ(
      run_line("curl --noproxy '*' -s -d '{}' " + url.substr(0, url.size() - 1) + "/tools").text,
      "unauthorized\n");
}

}  // namespace
}  // namespace brask
