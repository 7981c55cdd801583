// The user's MCP servers, from the settings to a conversation.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <csignal>
#include <fstream>
#include <sstream>

#include "base/files/read_file.h"
#include "base/test_file.h"
#include "base/text/lines.h"
#include "model_server.h"
#include "running_daemon.h"

namespace brask {
namespace {

using testing::HasSubstr;

struct McpTest : testing::Test {
  const TemporaryDirectory files;
  const std::string diary = files / "diary";
  const std::map<std::string, std::string> places{{"BRASK_DATA_DIR", files / "data"},
                                                  {"BRASK_HOME_DIR", files / "home"}};
  RunningDaemon daemon{places};

  // The request may bring further fields, such as autoStart, to which the command is added.
  Json add_server(const std::string& id, const std::string& options, Json request = {}) {
    request.set("serverId", id);
    request.set("command", "sh");
    // The `exit 0` at the end keeps the shell from replacing itself with Python. Each server is
    // thus two processes, and both have to go when it ends.
    request.set("args",
                JsonArray{"-c", "python3 " + test_file("stand_ins/mcp_server/mcp_server.py") +
                                    " --diary '" + diary + "' " + options + "; exit 0"});
    return daemon.result("add_mcp_server", request);
  }

  int running() const {
    int count = 0;
    std::error_code gone;
    for (const auto& process : std::filesystem::directory_iterator("/proc", gone)) {
      std::ostringstream line;  // it takes also what ends meanwhile
      line << std::ifstream(process.path() / "cmdline").rdbuf();
      // The shell and Python both carry the path in their arguments, so one server counts as 2. A
      // process that is gone by now gives an empty line and counts as nothing.
      count += line.str().find(diary) != std::string::npos;
    }
    return count;
  }
  bool soon_none_runs() const {
    // Needed after a SIGKILL, when the daemon can't wait for its servers itself. Looks every 10
    // milliseconds and gives up after 50 seconds.
    for (const auto end = after(std::chrono::seconds(50)); Clock::now() < end;) {
      if (running() == 0) return true;
      sleep_for(std::chrono::milliseconds(10));
    }
    return false;
  }
};

TEST_F(McpTest, GivesAgentsTheToolsOfServers) {
  ModelServer model;
  daemon.result("set_config", {{"path", "ai.models"}, {"value", JsonArray{model.entry()}}});
  // Adding a server doesn't start it. The space in its id becomes an underscore in the names of
  // its tools, as in `mcp__my_box__ask_user`.
  EXPECT_EQ(add_server("my box", "")["status"], "Uninitialized");
  daemon.result("start_mcp_server", {{"serverId", "my box"}});
  EXPECT_EQ(daemon.result("get_mcp_server_status", {{"serverId", "my box"}}), "Connected");

  // A second daemon with the same directories, as another window would have. The turn runs in the
  // first, yet its question has to arrive here too.
  RunningDaemon other(places);
  other.result("subscribe_permission_requests");  // hears of none that come before it is there
  const std::string workspace = files / "project";
  std::filesystem::create_directories(workspace);
  const Json session = daemon.result(
      "create_session", {{"workspacePath", workspace}, {"sessionName", "Chat"}})["sessionId"];
  const char* const tool = "mcp__my_box__ask_user";
  // The model first asks for the description of the tool and then calls it through
  // CallDeferredTool, so the turn takes three requests.
  model.reply(tool_call("call_1", "GetToolSpec", {{"names", JsonArray{tool}}}));
  model.reply(tool_call("call_2", "CallDeferredTool",
                        {{"name", tool}, {"arguments", {{"text", "Red or blue?"}}}}));
  model.reply(text({"Blue."}));
  daemon.result("start_dialog_turn", {{"sessionId", session},
                                      {"turnId", "t1"},
                                      {"userInput", "Which colour?"},
                                      {"workspacePath", workspace}});

  daemon.event("agentic://tool-confirmation-required");
  daemon.call("confirm_tool_execution", {{"toolCallId", "call_2"}});
  // The user may look at another window.
  const Json question = other.event("backend-event-mcpinteractionrequest");
  EXPECT_EQ(question["params"]["message"], "Red or blue?");
  EXPECT_EQ(question["sessionId"], session);
  EXPECT_EQ(other.result("list_waiting_sessions"), Json(JsonArray{{{"sessionId", session}}}));
  // Or open a third.
  RunningDaemon late(places);
  // Subscribes after the question was put, and must still get the same one, with the same
  // interactionId.
  late.result("subscribe_permission_requests");
  EXPECT_EQ(late.event("backend-event-mcpinteractionrequest"), question);
  other.result("submit_mcp_interaction_response", {{"interactionId", question["interactionId"]},
                                                   {"approve", true},
                                                   {"result", {{"colour", "blue"}}}});
  // Once one window has answered, the others are told, so that they can take the question down.
  EXPECT_EQ(late.event("backend-event-mcpinteractionended")["interactionId"],
            question["interactionId"]);
  daemon.event("agentic://dialog-turn-completed");

  // Each request() gives the next one in turn: the first offers the tool, the second holds its
  // description, the third follows the user's answer.
  EXPECT_THAT(write_json(model.request().body()["tools"]), HasSubstr(tool));
  EXPECT_THAT(model.request().bytes, HasSubstr("[MCP my box] Asks the user."));
  EXPECT_THAT(model.request().bytes, HasSubstr("blue"));

  // A mode that only reads asks before it has a server do what may be more than that.
  daemon.result("update_session_mode", {{"sessionId", session}, {"modeId", "plan"}});
  daemon.result("set_session_permission_mode", {{"sessionId", session}, {"mode", "full_access"}});
  const auto call = [](const char* id, const char* name) {
    return ScriptedCall{
        id, "CallDeferredTool", {{"name", name}, {"arguments", {{"text", "Write this"}}}}};
  };
  model.reply(
      tool_calls({call("call_3", "mcp__my_box__picture"), call("call_4", "mcp__my_box__echo")}));
  model.reply(text({"Done."}));
  daemon.result("start_dialog_turn", {{"sessionId", session},
                                      {"turnId", "t2"},
                                      {"userInput", "And now?"},
                                      {"workspacePath", workspace}});
  // Although the chat has full access, `echo` is asked about in this mode. `picture` is not:
  // call_3 is never confirmed here, and still the turn completes.
  EXPECT_EQ(daemon.event("agentic://tool-confirmation-required")["toolCallId"], "call_4");
  daemon.call("confirm_tool_execution", {{"toolCallId", "call_4"}});
  EXPECT_EQ(daemon.event("agentic://dialog-turn-completed")["finalText"], "Done.");
}

TEST_F(McpTest, StartsFewServersAtOnceAndLeavesNone) {
  for (const char* id : {"a", "b", "c", "d", "e"})
    add_server(id, "--beside 4 --slow 0.5", {{"autoStart", true}});
  daemon.result("initialize_mcp_servers");
  int starting = 0;
  int most = 0;
  const std::string notes = read_file(diary).value_or("");
  // A "begins" adds one and any other note takes one away, so `most` is the highest number that
  // were starting together. For begins, begins, and then another note, the count goes 1, 2, 1 and
  // `most` is 2.
  for (const std::string_view note : split_lines(notes)) {
    starting += note == "begins" ? 1 : -1;
    most = std::max(most, starting);
  }
  // Five servers are to be started, so one has to wait until another is done starting.
  EXPECT_EQ(most, 4);
  // All five stay up after starting, with two processes each.
  EXPECT_EQ(running(), 10);  // each has a shell
  ::kill(daemon.id(), SIGKILL);
  // The daemon was killed and could clean up nothing, so its servers have to go without its help,
  // which may take a moment.
  daemon.wait();
  EXPECT_TRUE(soon_none_runs());
}

TEST_F(McpTest, EndsServersWithTheDaemon) {
  add_server("a", "");
  daemon.result("start_mcp_server", {{"serverId", "a"}});
  EXPECT_EQ(running(), 2);
  // Closing the input is the orderly way to end the daemon. It has to stop its servers before it
  // exits, so none may be left at once afterwards, without the waiting of the test above.
  daemon.close_input();
  EXPECT_TRUE(daemon.wait().success());
  EXPECT_EQ(running(), 0);
}

}  // namespace
}  // namespace brask
