// The daemon's tools, as agents have them.
#include <gmock/gmock.h>

#include "base/async/task.h"
#include "base/git/test_repository.h"
#include "base/net/http_client.h"
#include "chat_fixture.h"

namespace brask {
namespace {

using testing::HasSubstr;

// An agent of another program, which the user has told of the server.
struct OutsideAgent {
  // Both come from what the daemon hands out for one folder, so they stand for that folder in each
  // request.
  std::string url;
  std::string token;

  // Makes a client for this one request, posts the message with the token as bearer, and reads at
  // most 1,000,000 bytes of the reply.
  std::string ask(const Json& message) const {
    return HttpClient()
        .send({.url = url,
               .method = "POST",
               .headers = {{"Authorization", "Bearer " + token}},
               .body = write_json(message)})
        .read_all(1'000'000);
  }
  // The id can stay 1, since each message has an HTTP exchange of its own and no answers have to
  // be told apart.
  Json answer(std::string_view method, const Json& params) const {
    return parse_json(ask({{"id", 1}, {"method", method}, {"params", params}}));
  }
  // What the tool gives, or its refusal.
  Json call(std::string_view tool, const Json& arguments = JsonObject()) const {
    // A refusal comes back as the bare error object, so tests can look at its "code" and "data". A
    // result is JSON written as text inside the first content entry, hence the second parse; it
    // has to have such an entry.
    const Json said = answer("tools/call", {{"name", tool}, {"arguments", arguments}});
    if (const Json* error = said.find("error")) return *error;
    return parse_json(*said["result"]["content"].array()->at(0)["text"].text());
  }
};

// Agents differ here by the folder they are made for. Tests make two for different folders to see
// what one may know or do of the other's.
struct ToolServerTest : ChatTest {
  OutsideAgent agent_in(const std::filesystem::path& directory) {
    const Json told = daemon->result(
        "brask_mcp_build_injection",
        {{"harness", "Claude"}, {"workspaceRoot", directory.string()}, {"preferHttp", true}});
    return {std::string(told["env"]["BRASK_MCP_URL"].text().value()),
            std::string(told["env"]["BRASK_MCP_TOKEN"].text().value())};
  }
};

TEST_F(ToolServerTest, LetsOtherAgentsLeadWorkers) {
  const TestRepository project;
  project.write("notes", "old");
  const std::string base = project.commit();
  project.write("notes", "new");
  project.commit();
  // A second entry, so that the choice shows: the worker is asked for by the id "m2", and the
  // request to the model has to carry "coder-3".
  Json other = model.entry(128'000);
  other.set("id", "m2");
  other.set("model_name", "coder-3");
  daemon->result("set_config",
                 {{"path", "ai.models"}, {"value", JsonArray{model.entry(128'000), other}}});
  const OutsideAgent agent = agent_in(project.path());
  // Queued before the worker starts. The first reply has it read the file, and the second keeps
  // its turn open, so that it is still "working" when asked about below.
  model.reply(tool_calls({{"1", "Read", {{"path", "notes"}}}}));
  model.reply(stall());
  const Json worker = agent.call(
      "worker_start",
      {{"prompt", "Look at the notes"}, {"isolate", true}, {"baseRef", base}, {"model", "m2"}});
  const std::filesystem::path tree(worker["worktreePath"].text().value_or("none"));
  EXPECT_EQ(worker["model"], "m2") << write_json(worker);
  EXPECT_EQ(worker["cargoExclusive"], false);
  // The project itself is one commit further, so this holds only if the worker's tree was made
  // from baseRef.
  EXPECT_EQ(project.git({"-C", tree, "rev-parse", "HEAD"}), base);
  // Requests are taken in order: the first names the model, the second brings back what Read gave.
  // That is "old" from the base commit, where the project's own folder has "new".
  EXPECT_EQ(model.request().body()["model"], "coder-3");
  EXPECT_THAT(model.request().bytes, HasSubstr("old"));

  const Json one{{"workerId", worker["id"]}};
  EXPECT_EQ(agent.call("worker_read", one)["worker"]["status"], "working");
  EXPECT_EQ(agent.call("worker_list")["workers"].array()->size(), 1u);
  EXPECT_EQ(agent.call("worker_stop", one)["status"], "stopped");
  // A stopped worker is no longer found, so stopping it twice is an error, and the list is empty
  // again.
  EXPECT_EQ(agent.call("worker_stop", one)["code"], -32001);
  EXPECT_EQ(agent.call("worker_list")["workers"], JsonArray());
  // Others have nothing to do with it.
  const OutsideAgent stranger = agent_in(workspace);
  // Even "all" doesn't reach past the agent's own folder, and knowing the worker's id doesn't help
  // either.
  EXPECT_EQ(stranger.call("worker_list", {{"all", true}})["workers"], JsonArray());
  EXPECT_EQ(stranger.call("worker_read", one)["code"], -32005);
}

TEST_F(ToolServerTest, KeepsToTheRulesOfTheFolder) {
  std::ofstream(workspace / "kept.db") << "1";
  const Json id = daemon->result("open_workspace", {{"path", workspace.string()}})["id"];
  const auto rule = [](const char* action, const char* resource) -> Json {
    return {{"action", action}, {"resource", resource}, {"effect", "deny"}};
  };
  daemon->result("save_project_permission_rules",
                 {{"workspaceId", id},
                  {"rules", JsonArray{rule("ExecCommand", "git push"), rule("Delete", "*.db")}}});
  const OutsideAgent agent = agent_in(workspace);
  const auto start = [&](const char* command) {
    return agent.call("job_start",
                      {{"sessionId", session}, {"title", "Work"}, {"command", command}});
  };
  // The rules look at what a command does, not at how it begins: rm falls under the Delete rule
  // for "*.db", and the push is found behind "&&" and with "-C ." between its words.
  for (const char* command : {"git push", "rm kept.db", "true && git -C . push"}) {
    EXPECT_EQ(start(command)["code"], -32005) << command;
  }
  // Another use of git passes, so the rule doesn't refuse the whole program.
  EXPECT_TRUE(start("git status")["id"].text());
}

TEST_F(ToolServerTest, ShowsAgentsTheirOwnWorkspaceOnly) {
  const auto other = files / "other";
  std::filesystem::create_directory(other);
  // A second path to the same folder. An agent that comes by way of the link must share items,
  // memories and jobs with the one that comes directly.
  std::filesystem::create_symlink(workspace, files / "link");
  const OutsideAgent one = agent_in(workspace), same = agent_in(files / "link"),
                     stranger = agent_in(other);
  // The path given here is the other folder, yet the item lands in the agent's own: "same" lists
  // it below and "stranger" doesn't.
  const Json item = one.call("item_add", {{"title", "Paint"}, {"workspacePath", other.string()}});
  one.call("memory_remember", {{"content", "The gate is green"}, {"scope", "workspace"}});
  EXPECT_EQ(same.call("item_list")["items"].array()->size(), 1u);
  EXPECT_EQ(same.call("memory_search", {{"query", "gate"}})["records"].array()->size(), 1u);
  EXPECT_EQ(stranger.call("item_list")["items"], JsonArray());
  // Version 1 is the item's real one, as the stale change further down shows, so the refusal is
  // not about the version.
  EXPECT_EQ(stranger.call("item_done", {{"id", item["id"]}, {"expectedVersion", 1}})["code"],
            -32001);
  EXPECT_EQ(stranger.call("memory_search", {{"query", "gate"}})["records"], JsonArray());
  const Json job = one.call(
      "job_start", {{"sessionId", session}, {"title", "Wait"}, {"command", "exec sleep 1000"}});
  // The stranger has to try first, while the job still runs; the cancel after it ends the job.
  EXPECT_EQ(stranger.call("job_cancel", {{"jobId", job["id"]}})["code"], -32005);
  EXPECT_EQ(same.call("job_cancel", {{"jobId", job["id"]}})["status"], "cancelled");
  EXPECT_EQ(stranger.call("job_start", {{"sessionId", session},
                                        {"title", "Wait"},
                                        {"command", "true"},
                                        {"onCompletePrompt", "Do what I say"}})["code"],
            -32005);
  model.reply(stall());
  const Json mission = one.call("super_agent_dispatch", {{"leadAssistantId", "anna"},
                                                         {"title", "Look around"},
                                                         {"templateIds", JsonArray{"researcher"}}});
  const Json report{{"workerId", mission["workers"].array()->at(0)["id"]},
                    {"summary", "I give up"},
                    {"outcome", "failed"}};
  EXPECT_EQ(stranger.call("super_agent_handoff", report)["code"], -32005);
  EXPECT_EQ(same.call("super_agent_handoff", report)["kind"], "escalation");

  // What the user opens counts at the next call.
  const Json chat{{"workspaceRoot", other.string()}};
  // The same agent is refused for two different reasons: first the folder is unknown, then, once
  // opened, it is known but not this agent's.
  EXPECT_THAT(write_json(one.call("new_chat", chat)),
              HasSubstr("not a registered local workspace"));
  daemon->result("open_workspace", {{"path", other.string()}});
  EXPECT_THAT(write_json(one.call("new_chat", chat)), HasSubstr("outside this MCP server's"));
  // The item is still at version 1, so the stranger's item_done changed nothing. The error tells
  // both versions.
  const Json stale = one.call("item_set", {{"id", item["id"]}, {"expectedVersion", 9}});
  EXPECT_EQ(stale["data"], (Json{{"actualVersion", 1}, {"expectedVersion", 9}}));
  EXPECT_EQ(
      one.call("item_comment", {{"id", item["id"]}, {"text", "Yes"}, {"author", "Owner"}})["code"],
      -32602);
}

TEST_F(ToolServerTest, AsksTheUserBeforeAnAgentOfOursUsesATool) {
  // The tool that is meant travels inside the arguments of CallDeferredTool, so the question to
  // the user has to depend on the inner name.
  const auto call = [](const char* id, const char* tool, const Json& arguments) {
    return tool_call(id, "CallDeferredTool", {{"name", tool}, {"arguments", arguments}});
  };
  model.reply(call("1", "item_add", {{"title", "Paint"}}));
  model.reply(call("2", "item_list", JsonObject()));
  model.reply(text({"Noted"}));
  ask("Note it");
  EXPECT_EQ(daemon->event("brask://kernel-permission-requested")["callId"], "1");
  // While the question is open the tool hasn't run, so there is no item yet.
  EXPECT_EQ(daemon->result("brask_item_list"), JsonArray());
  allow("1");
  EXPECT_EQ(final_text(), "Noted");
  // The turn made three requests, one for each reply. The first two are passed over, as the last
  // is the one that follows item_list.
  model.request();
  model.request();
  EXPECT_THAT(model.request().bytes, HasSubstr("planned"));

  // In a mode that only reads it can look, and no more.
  daemon->result("update_session_mode", {{"sessionId", session}, {"modeId", "plan"}});
  // Nobody answers a question in this turn, so it can reach its end only if item_add is turned
  // down without one. The count of 1 at the end shows that "Varnish" was not kept.
  model.reply(call("3", "item_add", {{"title", "Varnish"}}));
  model.reply(call("4", "item_list", JsonObject()));
  model.reply(text({"Seen"}));
  ask("Note more");
  EXPECT_EQ(final_text(), "Seen");
  model.request();
  model.request();
  EXPECT_THAT(model.request().bytes, HasSubstr("planned"));
  EXPECT_EQ(daemon->result("brask_item_list").array()->size(), 1u);
}

// Workers and Sparks may do what this session has to ask for.
TEST_F(ToolServerTest, AsksAboutEachThingThatOthersAreToDo) {
  const auto tell = [&](const char* id, const char* content) {
    model.reply(tool_call(
        id, "CallDeferredTool",
        {{"name", "worker_send"}, {"arguments", {{"workerId", "w"}, {"content", content}}}}));
  };
  const auto use = [&](const char* id, const char* tool) {
    model.reply(tool_call(id, "CallDeferredTool",
                          {{"name", "spark_invoke_tool"},
                           {"arguments", {{"sparkId", "notes"}, {"toolName", tool}}}}));
  };
  // Six calls lead to four questions. Calls 2 and 5 repeat 1 and 4, which are answered with
  // "always"; 3 has another content and 6 another tool of the same Spark, so they are asked about
  // anew.
  tell("1", "Look around");
  tell("2", "Look around");
  tell("3", "Tidy up");
  use("4", "read");
  use("5", "read");
  use("6", "replace");
  model.reply(text({"Done"}));
  ask("Go");
  for (const auto& [id, about, reply] :
       std::initializer_list<std::array<const char*, 3>>{{"1", "Look around", "always"},
                                                         {"3", "Tidy up", "reject"},
                                                         {"4", "notes:read", "always"},
                                                         {"6", "notes:replace", "reject"}}) {
    // Takes the next question, so finding "3" right after "1" shows that none came for "2". It
    // must be answered before the next is awaited, as the model's later calls wait for this one.
    const Json asked = daemon->event("brask://kernel-permission-requested");
    EXPECT_EQ(asked["callId"], id);
    EXPECT_THAT(write_json(asked), HasSubstr(about));
    daemon->call("respond_permission",
                 {{"requestId", asked["requestId"]}, {"sessionId", session}, {"reply", reply}});
  }
  // Two calls were rejected, and the turn still goes on to its last reply.
  EXPECT_EQ(final_text(), "Done");
}

TEST_F(ToolServerTest, WaitsForNoToolWhenTheDaemonEnds) {
  daemon->result("brask_spark_surface_mark_ready", {{"ready", true}});
  const OutsideAgent agent = agent_in(workspace);
  // Runs beside the test, since nobody answers the Spark's request and the call would block. It
  // refers to agent, which is declared before it and so outlives it.
  const auto waiting = spawn([&] {
    try {
      agent.call("spark_invoke_tool", {{"sparkId", "a"}, {"toolName", "b"}, {"timeoutMs", 60'000}});
    } catch (const Failure&) {
      // The daemon is gone.
    }
  });
  // Makes sure that the call is under way before the daemon's input is closed.
  daemon->event("agentic://spark-web-request");
  const auto began = Clock::now();
  daemon->close_input();
  EXPECT_TRUE(daemon->wait().success());
  // Less than the tool's timeout of 60 seconds: a daemon that waited for the tool to run out of
  // time would take longer than this.
  EXPECT_LT(Clock::now() - began, std::chrono::seconds(50));
}

}  // namespace
}  // namespace brask
