// The modes of agents, in conversations that go through several of them.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "agent/tool_effects.h"
#include "base/async/wait.h"
#include "base/files/read_file.h"
#include "base/test_file.h"
#include "chat_fixture.h"

namespace brask {
namespace {

using testing::HasSubstr;
using testing::IsSupersetOf;
using testing::Not;

struct ModesTest : ChatTest {
  ModesTest() {
    daemon->result("set_session_permission_mode",
                   {{"sessionId", session}, {"mode", "full_access"}});
  }
  void switch_to(const char* mode) {
    daemon->result("update_session_mode", {{"sessionId", session}, {"modeId", mode}});
  }
  // What the model reads next that it hasn't said itself.
  std::string told() { return messages(model.request()).back(); }
};

TEST_F(ModesTest, WorkOffAPlanInOneTurn) {
  switch_to("plan");
  model.reply(tool_call("p1", "SavePlan",
                        {{"slug", "Tea"},
                         {"title", "Tea"},
                         {"goal", "Brew tea"},
                         {"decisions", JsonArray{{{"question", "Milk?"}, {"choice", "No"}}}},
                         {"steps", JsonArray{"Boil", "Pour"}},
                         {"verification", JsonArray{"Cup is full"}}}));
  model.reply(text({"Saved."}));
  ask("Plan some tea");
  EXPECT_EQ(final_text(), "Saved.");
  for (int i = 0; i < 2; ++i) model.request();

  switch_to("autopilot");
  const auto fill = [](const char* id, const char* content) {
    return ScriptedCall{id, "Write", {{"path", "cup"}, {"content", content}}};
  };
  const auto finish = [](const char* id, const char* milestone) {
    return ScriptedCall{id,
                        "UpdateAutopilotMilestone",
                        {{"id", milestone}, {"status", "done"}, {"evidence", "the cup"}}};
  };
  model.reply(
      tool_calls({{"a1",
                   "ConfigureAutopilotGoal",
                   {{"planPath", ".brask/plans/tea.md"}, {"verificationMode", "command"}}},
                  {"a2", "ConfigureVerifyChecks", {{"commands", JsonArray{"grep full cup"}}}},
                  fill("a3", "half"),
                  finish("a4", "m1")}));
  model.reply(text({"Is it enough?"}));
  model.reply(tool_calls({fill("a5", "full")}));
  model.reply(text({"Now it is."}));
  model.reply(tool_calls({finish("a6", "m2")}));
  model.reply(text({"Your tea."}));
  ask("Do it");
  EXPECT_EQ(final_text(), "Your tea.");

  for (int i = 0; i < 2; ++i) model.request();
  EXPECT_THAT(told(), HasSubstr("[VerifyLoop check 1/6 FAILED, generation 1]\n"
                                "Check `grep full cup` failed (exit=Some(1), "));
  model.request();
  EXPECT_THAT(told(), HasSubstr("[Autopilot round 1/24] Goal not yet complete (doneMeans: Cup is "
                                "full)"));
  const std::string state =
      *read_file(files / "data/kernel_sessions" / session / ".state/autopilot.json");
  EXPECT_THAT(state, HasSubstr(R"("lockedDecisions":["**Milk?** → **No**"])"));
  EXPECT_THAT(state,
              HasSubstr(R"({"id":"m2","title":"Pour","status":"done","evidence":"the cup"})"));
}

TEST_F(ModesTest, ChangeWhileHelpersAreAtWork) {
  const auto spawn = [](const char* id, const char* prompt) {
    return ScriptedCall{
        id,
        "CallDeferredTool",
        {{"name", "AgentSpawn"},
         {"arguments", {{"agent", "GeneralPurpose"}, {"prompt", prompt}, {"background", true}}}}};
  };
  for (const char* name : {"tea", "milk"}) {
    const std::string prompt = R"("content":"Fetch )" + std::string(name) + "\"";
    model.reply(tool_call("w", "Write", {{"path", name}, {"content", "here"}}), prompt);
    model.reply(
        event_stream().wait().delta({{"content", "Brought " + std::string(name)}}).finish("stop"),
        prompt);
  }
  model.reply(tool_calls({spawn("s1", "Fetch tea"), spawn("s2", "Fetch milk")}));
  model.reply(text({"They are on their way."}));
  ask("Get tea and milk");
  EXPECT_EQ(final_text(), "They are on their way.");
  while (!std::filesystem::exists(workspace / "tea") ||
         !std::filesystem::exists(workspace / "milk")) {
    sleep_for(std::chrono::milliseconds(5));
  }
  switch_to("corvale");  // which has no use for them
  switch_to("plan");

  JsonArray tasks;
  while (tasks.size() < 2) {
    tasks.clear();
    for (const std::string& message : messages(model.request())) {
      const auto id = message.find("with task_id `bg_");
      if (id != message.npos) tasks.emplace_back(message.substr(id + 14, 35));
    }
  }
  model.reply(tool_call("w1", "CallDeferredTool",
                        {{"name", "AgentWait"}, {"arguments", {{"task_ids", tasks}}}}));
  model.reply(text({"Both are here."}));
  ask("Where are they?");
  for (int helper = 0; helper < 2; ++helper) model.go_on();
  EXPECT_EQ(final_text(), "Both are here.");
  std::string brought;  // with the user's words by who is back before them, else by waiting
  while (brought.find("Brought tea") == brought.npos ||
         brought.find("Brought milk") == brought.npos) {
    brought += told();
  }

  const std::string root = std::filesystem::canonical(workspace);
  EXPECT_EQ(daemon->result("get_session_files",
                           {{"sessionId", session}, {"workspacePath", workspace.string()}}),
            (JsonArray{root + "/milk", root + "/tea"}));
}

TEST_F(ModesTest, ThatOnlyReadChangeNothing) {
  write("a", "a\n");
  std::filesystem::create_directories(workspace / ".brask/presets");
  write(".brask/presets/quiet.json", R"({"id":"quiet","name":"Quiet","readonly":true})");
  const auto all_files = [&] {
    std::map<std::string, std::string> all;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(workspace)) {
      if (entry.is_regular_file()) all[entry.path()] = read_file(entry.path()).value_or("");
    }
    return all;
  };
  const auto before = all_files();
  const std::vector<std::pair<const char*, Json>> tries = {
      {"Write", {{"path", "new"}, {"content", "x"}}},
      {"Edit", {{"path", "a"}, {"old_string", "a"}, {"new_string", "b"}}},
      {"Delete", {{"path", "a"}}},
      {"ExecCommand", {{"command", "touch new"}, {"description", "d"}}},
      {"bash", {{"command", "touch new"}, {"description", "d"}}},
      {"memory_remember", {{"text", "We like tea."}}},
      {"GitInspect", {{"subcommand", "diff"}, {"args", JsonArray{"--output=new"}}}},
      {"AgentSpawn", {{"agent", "GeneralPurpose"}, {"prompt", "Write something"}}}};
  for (const char* mode : {"plan", "research", "review", "quiet"}) {
    switch_to(mode);
    std::vector<ScriptedCall> calls;
    for (const auto& [tool, arguments] : tries) {
      const std::string id = std::string(mode) + std::to_string(calls.size());
      calls.push_back({id, tool, arguments});
      calls.push_back({id + "d", "CallDeferredTool", {{"name", tool}, {"arguments", arguments}}});
    }
    model.reply(tool_calls(calls));
    model.reply(text({"I can't."}));
    // A name that the standard mode had once: the usual one is meant, and no other than here.
    daemon->result("start_dialog_turn", {{"sessionId", session},
                                         {"agentType", "Cowork"},
                                         {"userInput", "Change something"},
                                         {"workspacePath", workspace.string()}});
    EXPECT_EQ(final_text(), "I can't.");
    EXPECT_EQ(all_files(), before) << mode;
  }
  EXPECT_EQ(model.requests(), 8u);  // nobody else was asked
}

// In a window that has worked there before, too.
TEST_F(ModesTest, HoldInAllWindows) {
  RunningDaemon other(places());
  switch_to("standard");
  other.result("update_session_mode", {{"sessionId", session}, {"modeId", "plan"}});
  EXPECT_EQ(daemon->event("agentic://session-history-changed")["settledTurnId"], Json());
  model.reply(text({"Yes."}));
  ask("Go on");
  EXPECT_EQ(final_text(), "Yes.");
  EXPECT_THAT(messages(model.request())[0], HasSubstr("running in `plan`"));
}

// Whoever changes to such a mode means what goes on already, helpers included.
TEST_F(ModesTest, ThatOnlyReadCountForWhoWorksAlready) {
  const Json write = {{"name", "Write"},
                      {"arguments", write_json({{"path", "new"}, {"content", "x"}})}};
  const Json call = {{"index", 0}, {"id", "w"}, {"type", "function"}, {"function", write}};
  const std::string prompt = R"("content":"Fetch tea")";
  model.reply(event_stream().wait().delta({{"tool_calls", JsonArray{call}}}).finish("tool_calls"),
              prompt);
  model.reply(text({"I can't."}), prompt);
  model.reply(tool_call("s", "CallDeferredTool",
                        {{"name", "AgentSpawn"},
                         {"arguments", {{"agent", "GeneralPurpose"}, {"prompt", "Fetch tea"}}}}));
  model.reply(tool_call("w2", "Write", {{"path", "new"}, {"content", "x"}}));
  model.reply(text({"Nor can I."}));
  ask("Get tea");
  for (int request = 0; request < 2; ++request) model.request();
  switch_to("plan");
  model.go_on();
  EXPECT_EQ(final_text(), "Nor can I.");
  EXPECT_FALSE(std::filesystem::exists(workspace / "new"));
  model.request();
  EXPECT_THAT(told(), HasSubstr("I can't."));
  EXPECT_THAT(told(), HasSubstr("`Write` is disabled in read-only preset `plan`"));
}

// Whoever adds a tool has to say in agent/tool_effects.cpp what it may do.
TEST_F(ModesTest, OfferNoToolThatNobodyKnows) {
  std::filesystem::create_directories(workspace / ".brask/skills/tea");
  write(".brask/skills/tea/SKILL.md", "---\nname: tea\ndescription: brews\n---\nBoil.");
  daemon->result("set_config", {{"path", "ai.batch_read_files"}, {"value", true}});
  std::set<std::string> seen;
  for (const char* mode : {"standard", "plan", "research", "review", "autopilot", "corvale"}) {
    switch_to(mode);
    model.reply(text({"Fine."}));
    ask("What have you got?");
    EXPECT_EQ(final_text(), "Fine.");
    const Json body = model.request().body();
    for (const Json& tool : *body["tools"].array()) {
      const Json& function = tool["function"];
      seen.insert(std::string(*function["name"].text()));
      if (function["name"] != "GetToolSpec") continue;
      // "- LoadSkill: Load the full …"
      std::string_view list = *function["description"].text();
      for (std::size_t at; (at = list.find("\n- ")) != list.npos;) {
        list.remove_prefix(at + 3);
        seen.emplace(list.substr(0, list.find(':')));
      }
    }
  }
  EXPECT_THAT(seen, IsSupersetOf({"AgentSpawn", "LoadSkill", "memory_search", "SavePlan"}));
  seen.erase("CallDeferredTool");  // calls count as those of the tool that they name
  for (const std::string& tool : seen) EXPECT_TRUE(is_builtin_tool(tool)) << tool;
}

// As after a switch to another branch. Who has chosen a mode that only reads gets no other by that.
TEST_F(ModesTest, LeaveTheirChatUsableWhenTheyAreGone) {
  std::filesystem::create_directories(workspace / ".brask/presets");
  const auto write_without_mode = [&](const char* name) {
    start();
    model.reply(tool_call(name, "Write", {{"path", name}, {"content", "x"}}));
    model.reply(text({"Done"}));
    daemon->result("start_dialog_turn", {{"sessionId", session},
                                         {"agentType", "Standard"},
                                         {"userInput", "Write"},
                                         {"workspacePath", workspace.string()}});
    EXPECT_EQ(final_text(), "Done");
  };
  for (const char* reads : {"false", "true"}) {
    write(".brask/presets/mine.json",
          R"({"id":"mine","name":"Mine","readonly":)" + std::string(reads) + "}");
    switch_to("mine");
    std::filesystem::remove(workspace / ".brask/presets/mine.json");
    write_without_mode(reads);
  }
  EXPECT_TRUE(std::filesystem::exists(workspace / "false"));
  EXPECT_FALSE(std::filesystem::exists(workspace / "true"));

  const auto choose_and_delete = [&](const char* id, const JsonArray& tools) {
    daemon->result("create_custom_agent", {{"kind", "mode"},
                                           {"id", id},
                                           {"name", id},
                                           {"description", "Looks"},
                                           {"prompt", "Look."},
                                           {"tools", tools}});
    switch_to(id);
    daemon->result("delete_custom_agent", {{"agentId", id}});
  };
  choose_and_delete("reader", {"Read"});
  write_without_mode("by reader");
  EXPECT_FALSE(std::filesystem::exists(workspace / "by reader"));
  // Who was to run no commands gets none back.
  choose_and_delete("writer", {"Read", "Write"});
  model.reply(tool_call("x", "ExecCommand", {{"command", "touch by_command"}}));
  model.reply(text({"I can't"}));
  ask("Run it");
  EXPECT_EQ(final_text(), "I can't");
  write_without_mode("by writer");
  EXPECT_FALSE(std::filesystem::exists(workspace / "by_command"));
  EXPECT_TRUE(std::filesystem::exists(workspace / "by writer"));

  const Json refused = daemon->answer(
      daemon->call("update_session_mode", {{"sessionId", session}, {"modeId", "mine"}}));
  EXPECT_THAT(*refused["error"]["message"].text(), HasSubstr("unknown harness preset: mine"));
  switch_to("standard");
  model.reply(tool_call("w", "Write", {{"path", "true"}, {"content", "x"}}));
  model.reply(text({"Done"}));
  ask("Write");
  EXPECT_EQ(final_text(), "Done");
  EXPECT_TRUE(std::filesystem::exists(workspace / "true"));
}

TEST_F(ModesTest, ShowNothingThatTheUserKeepsBack) {
  std::filesystem::create_directory(workspace / "private");
  std::filesystem::create_directory_symlink("private", workspace / "notes");
  write("private/plan.md", "## Goal\nBrew the family tea\n\n## Steps\n1. Boil\n2. Pour\n");
  daemon->result(
      "set_config",
      {{"path", "tool_permissions.policy.rules"},
       {"value", JsonArray{{{"action", "Read"}, {"resource", "private"}, {"effect", "deny"}}}}});
  switch_to("autopilot");
  model.reply(tool_calls(
      {{"k1", "Read", {{"path", "notes/plan.md"}}},
       {"k2", "Grep", {{"pattern", "tea"}}},
       {"k3", "Edit", {{"path", "notes/plan.md"}, {"old_string", "Boil"}, {"new_string", "Cook"}}},
       {"k4", "ConfigureAutopilotGoal", {{"planPath", "notes/plan.md"}}}}));
  model.reply(text({"I may not see it."}));
  ask("What's the plan?");
  EXPECT_EQ(final_text(), "I may not see it.");
  model.request();
  EXPECT_THAT(model.request().bytes, Not(HasSubstr("family")));
}

TEST_F(ModesTest, KeepToTheToolsThatTheirFilesNameAsDoTheirHelpers) {
  std::filesystem::create_directories(workspace / ".brask/presets");
  std::filesystem::create_directories(workspace / ".brask/agents");
  write(".brask/presets/desk.json",
        R"({"id":"desk","name":"Desk","allowedTools":["Read","AgentSpawn"]})");
  write(".brask/agents/peek.md",
        "---\nname: peek\ndescription: looks\nreadonly: false\ntools:\n  - Write\n---\nLook.");
  switch_to("desk");
  const auto call = [](const char* id, const char* tool, const Json& arguments) {
    return ScriptedCall{id, "CallDeferredTool", {{"name", tool}, {"arguments", arguments}}};
  };
  model.reply(tool_call("w", "Write", {{"path", "new"}, {"content", "x"}}),
              R"("content":"Write it")");
  model.reply(text({"I am not allowed to."}), R"("content":"Write it")");
  model.reply(tool_calls({call("c1", "memory_search", {{"query", "tea"}}),
                          call("c2", "AgentSpawn", {{"agent", "peek"}, {"prompt", "Write it"}})}));
  model.reply(text({"Neither of us can."}));
  ask("Write it down");
  EXPECT_EQ(final_text(), "Neither of us can.");
  EXPECT_FALSE(std::filesystem::exists(workspace / "new"));
  model.request();
  const Json of_helper = model.request().body();
  EXPECT_TRUE(of_helper["tools"].is_null()) << "it has heard of a tool that it may not call";
  EXPECT_THAT(told(), HasSubstr("tool `Write` is not in allowedTools for custom preset `desk`"));
  std::string all;
  for (const std::string& message : messages(model.request())) all += message;
  EXPECT_THAT(all,
              HasSubstr("tool `memory_search` is not in allowedTools for custom preset `desk`"));
  EXPECT_THAT(all, HasSubstr("I am not allowed to."));
}

// The model service is also the proxy, and so everybody else.
TEST_F(ModesTest, ResearchOnTheWeb) {
  const auto set = [&](const char* path, const Json& value) {
    daemon->result("set_config", {{"path", path}, {"value", value}});
  };
  set("ai.proxy", {{"enabled", true}, {"url", model.url("")}});
  Json entry = model.entry();
  entry.set("skip_ssl_verify", true);
  set("ai.models", JsonArray{entry});
  switch_to("research");
  const auto serve = [&](const char* path, const char* type, const std::string& body) {
    model.reply(
        ScriptedReply()
            .head(200, {{"Content-Type", type}, {"Content-Length", std::to_string(body.size())}})
            .write(body),
        std::string("GET ") + path);
  };
  const auto document = [](const char* name) {
    return *read_file(test_file("stand_ins/documents/") + name);
  };
  serve("/html/?q=harbour%20bridge", "text/html",
        R"(<div class="results"><div class="result results_links web-result">
           <h2 class="result__title"><a rel="nofollow" class="result__a" href="//duckduckgo.com/l/?uddg=https%3A%2F%2Flantern.example%2Fcity%2Fbridge&amp;rut=4f">Harbour <b>bridge</b> reopens</a></h2>
           <a class="result__snippet" href="//duckduckgo.com/l/?uddg=x">Cars may cross &hellip;</a></div></div>)");
  serve("/city/bridge", "text/html; charset=utf-8", document("news.html"));
  serve("/tea.pdf", "application/pdf", document("tea.pdf"));
  serve("/cup.png", "image/png", document("cup.png"));
  model.reply(
      tool_calls({{"w1", "WebSearch", {{"query", "harbour bridge"}}},
                  {"w2", "WebFetch", {{"url", "https://lantern.example/city/bridge"}}},
                  {"w3", "ReadPdf", {{"source", "https://lantern.example/tea.pdf"}}},
                  {"w4", "InspectImage", {{"source", "https://lantern.example/cup.png"}}}}));
  model.reply(text({"It is open."}));
  ask("Can I cross the bridge?");
  EXPECT_EQ(final_text(), "It is open.");
  std::string read;
  while (read.find("tool: ") == read.npos) {
    const ServedRequest request = model.request();
    if (request.bytes.starts_with("POST ")) {
      for (const std::string& message : messages(request)) read += message + "\n";
    }
  }
  for (const char* content :
       {"[1] Harbour bridge reopens (web:ddg)\n    URL: https://lantern.example/city/bridge\n",
        "Year | Planned | Spent", "绿茶 | 2",
        "Attached image `https://lantern.example/cup.png` (png"}) {
    EXPECT_THAT(read, HasSubstr(content));
  }
}

TEST_F(ModesTest, HeedWhatTheUserHasSet) {
  const auto set = [&](const char* path, const Json& value) {
    daemon->result("set_config", {{"path", path}, {"value", value}});
  };
  const auto use_shell = [&](const char* tool = "bash") {
    model.reply(tool_call("b", tool, {{"command", "touch new"}, {"description", "Try"}}));
    model.reply(text({"Done."}));
    ask("Make something");
    EXPECT_EQ(final_text(), "Done.");
    return model.request();
  };
  set("ai.progress_updates", true);
  set("ai.batch_read_files", true);
  set("ai.shell_hooks", {{"pre_bash", JsonArray{"grep -q touch && echo nothing new && false"}}});
  switch_to("corvale");
  const std::string first = messages(use_shell())[0];
  EXPECT_THAT(first, HasSubstr("Tools: bash, read_files"));
  EXPECT_THAT(first, HasSubstr("## Progress updates"));
  EXPECT_THAT(model.request().bytes, HasSubstr("[blocked by hook] nothing new"));
  switch_to("standard");  // whose shell has another name
  use_shell("ExecCommand");
  EXPECT_THAT(model.request().bytes, HasSubstr("[blocked by hook] nothing new"));
  EXPECT_FALSE(std::filesystem::exists(workspace / "new"));

  // As the application saves what the user has ticked.
  set("ai.agent_profiles", {{"Standard", {{"enabled_tools", JsonArray{"Read", "Bash"}}}}});
  model.reply(tool_call("w", "Write", {{"path", "new"}, {"content", "text"}}));
  model.reply(text({"Done."}));
  ask("Write something");
  EXPECT_EQ(final_text(), "Done.");
  EXPECT_FALSE(std::filesystem::exists(workspace / "new"));

  switch_to("corvale");
  set("ai.shell_hooks", JsonObject());
  use_shell();
  EXPECT_TRUE(std::filesystem::exists(workspace / "new"));
}

}  // namespace
}  // namespace brask
