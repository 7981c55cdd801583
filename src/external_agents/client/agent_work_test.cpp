/*
 * Tests when an agent counts as being at work. The first test follows plain calls by their status.
 * The second lets a made-up agent start two helpers, one owned by the other, and then checks after
 * each answer of a tool whether anything is left.
 */
#include "external_agents/client/agent_work.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace brask {
namespace {

const std::string kAda = "11111111-1111-1111-1111-111111111111";
const std::string kBob = "22222222-2222-2222-2222-222222222222";

// Sees a call of a tool from its start to its answer.
struct Agent {
  AgentWork work{true};
  int calls = 0;

  // The start carries no status and still opens the call, so there is work until the answer is in.
  // An owner goes before the id, as in "2222…:3", which makes the call that helper's own.
  void use(const std::string& tool, Json input, const std::string& answer,
           const std::string& owner = "") {
    const std::string id = (owner.empty() ? "" : owner + ":") + std::to_string(++calls);
    work.see({{"sessionUpdate", "tool_call"},
              {"toolCallId", id},
              {"title", "Run default_api:" + tool},
              {"rawInput", std::move(input)}});
    EXPECT_TRUE(work.any());
    work.see({{"sessionUpdate", "tool_call_update"},
              {"toolCallId", id},
              {"status", "completed"},
              {"rawOutput", answer}});
  }
  // The last line of the answer matters: ids are read only from what stands before "\nThe
  // subagent".
  void begin(const std::string& id, const std::string& owner = "") {
    use("invoke_subagent", {},
        "Created the following subagent:\n{\"conversationId\": \"" + id +
            "\"}\nThe subagent will report.",
        owner);
  }
};

TEST(AgentWork, LastsFromAToolsStartToItsEnd) {
  AgentWork work(false);
  const auto see = [&](const char* kind, const char* id, Json status) {
    Json update = {{"sessionUpdate", kind}, {"toolCallId", id}};
    if (!status.is_null()) update.set("status", std::move(status));
    work.see(update);
    return work.any();
  };
  // Nobody has seen "a" begin, so an update without a status doesn't open it.
  EXPECT_FALSE(see("tool_call_update", "a", {}));
  EXPECT_TRUE(see("tool_call", "a", {}));
  EXPECT_TRUE(see("tool_call_update", "a", "in_progress"));
  EXPECT_TRUE(see("tool_call", "b", "pending"));
  // "a" is over, but "b" is still pending.
  EXPECT_TRUE(see("tool_call_update", "a", "failed"));
  EXPECT_FALSE(see("tool_call_update", "b", "completed"));
}

TEST(AgentWork, KnowsTheHelpersOfAntigravity) {
  struct Step {
    const char* tool;
    Json input;
    std::string answer;
    bool goes_on;
  };
  const std::string task = "Tool is running as a background task with task id: x/task-1";
  // Neither state counts as being at work. Yet a list asked for by the agent itself can only
  // remove its own helpers, here Ada.
  const std::string two = "You have 2 active subagent(s):\n[{\"conversationId\":\"" + kAda +
                          "\",\"state\":\"idle\"},{\"conversationId\":\"" + kBob +
                          "\",\"state\":\"errored\"}]";
  // Each row of steps gets a fresh agent that has Ada, and Ada has Bob. Killing Ada takes Bob
  // along, while killing Bob leaves Ada. A list that promises 1 row and has none is ignored, so
  // both stay. The end of all subagents leaves the task x/task-1 alone: it takes a status of DONE
  // or an expired timer to end that. With " (soon)" behind it the id isn't a task's, so nothing
  // remains once the subagents are killed.
  for (const auto& steps : std::vector<std::vector<Step>>{
           {{"manage_subagents", {{"Action", "kill_all"}}, "No active subagents to kill.", false}},
           {{"manage_subagents",
             {{"action", "kill"}, {"conversationIds", JsonArray{kAda}}},
             "Successfully killed 2 subagent(s) and their descendants.",
             false}},
           {{"manage_subagents",
             {{"action", "kill"}, {"conversationIds", JsonArray{kBob}}},
             "Successfully killed 1 subagent(s) and their descendants.",
             true}},
           {{"manage_subagents", {{"Action", "list"}}, two, true}},  // Bob isn't the agent's own
           {{"manage_subagents", {{"Action", "list"}}, "You have 1 active subagent(s):\n[]", true}},
           {{"schedule", {}, task, true},
            {"manage_subagents", {{"Action", "kill_all"}}, "No active subagents to kill.", true},
            {"manage_task", {{"Action", "status"}}, "Task: x/task-1\nStatus: RUNNING", true},
            {"manage_task",
             {{"Action", "list"}},
             "You have 1 background task(s) currently running:\n[{\"taskId\":\"x/task-1\"}]",
             true},
            {"manage_task", {{"Action", "status"}}, "Task: x/task-1\r\nStatus: DONE\r\n", false}},
           {{"schedule", {}, task + " (soon)", true},  // nobody would ever hear of its end
            {"manage_subagents", {{"Action", "kill_all"}}, "No active subagents to kill.", false}},
           {{"schedule", {}, task, true},
            {"manage_subagents", {{"Action", "kill_all"}}, "No active subagents to kill.", true},
            {"schedule", {}, "Scheduled timer of 5s (task \"x/task-1\") has expired.", false}}}) {
    Agent agent;
    agent.begin(kAda);
    agent.begin(kBob, kAda);
    for (const auto& [tool, input, answer, goes_on] : steps) {
      agent.use(tool, input, answer);
      EXPECT_EQ(agent.work.any(), goes_on) << answer;
    }
  }
}

}  // namespace
}  // namespace brask
