#include "external_agents/turns/tool_cards.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "external_agents/client/acp_turns.h"
#include "external_agents/turns/tool_results.h"

namespace brask {
namespace {

using testing::HasSubstr;

// The steps of one call as "Started Name {…}; Completed …".
std::string steps(const char* update, bool antigravity = false) {
  ToolCalls calls{.antigravity_names = antigravity};
  const auto parsed =
      acp::read_session_update({{"sessionId", "s"}, {"update", parse_json(update)}});
  const auto* call = parsed->update.as<acp::ToolCall>();
  const auto all = call ? tool_steps(*call, calls)
                        : tool_steps(*parsed->update.as<acp::ToolCallUpdate>(), calls);
  std::string told;
  for (const ToolStep& step : all) {
    told += (told.empty() ? "" : "; ") + std::string(*step.told()["event_type"].text()) + ' ' +
            step.name + ' ' + write_json(step.said);
  }
  return told;
}

TEST(ToolCards, KnowToolsByWhatAgentsCallThem) {
  const std::pair<const char*, const char*> cases[] = {
      {R"("title":"Bash","kind":"execute","rawInput":{"command":["ls","-la"]})",
       R"(Started ExecCommand {"cmd":"ls -la","command":["ls","-la"]})"},
      {R"("title":"x","rawInput":{"ServerName":"github","ToolName":"create","Arguments":"{\"a\":1}"})",
       R"(Started mcp__github__create {"a":1})"},
      {R"("title":"t","rawInput":{"server_name":"s","tool_name":"MCP__a","args":"no json"})",
       R"(Started MCP__a "no json")"},
      {R"("title":"brask: brask/worker_start")",
       R"(Started brask: brask/worker_start {"kind":"Other","title":"brask: brask/worker_start"})"},
      {R"("title":"brask_fingerprint_browser_list_profiles","rawInput":{})",
       R"(Started brask_fingerprint_browser_list_profiles {})"},
      {R"("title":"Search code")", R"(Started Grep {"kind":"Other","title":"Search code"})"},
      {R"("title":"Web Search: x")",
       R"(Started WebSearch {"kind":"Other","title":"Web Search: x"})"},
      // Parts of words say nothing.
      {R"("title":"Edit src/search/a.c","kind":"edit")",
       R"(Started Edit {"kind":"Edit","title":"Edit src/search/a.c"})"},
      {R"("title":"rm a [current working directory /w]","kind":"execute")",
       R"(Started ExecCommand {"kind":"Execute","title":"rm a [current working directory /w]"})"},
      {R"("title":"list files","kind":"other")",
       R"(Started LS {"kind":"Other","title":"list files"})"},
      {R"("title":"Show details","kind":"fetch")",
       R"(Started WebSearch {"kind":"Fetch","title":"Show details"})"},
      {R"("title":"Merge branch")",
       R"(Started Merge branch {"kind":"Other","title":"Merge branch"})"},
      {R"("title":"a.txt","rawInput":{"file_path":"/C:\\a.txt","content":"x"})",
       R"(Started Write {"content":"x","file_path":"C:\\a.txt"})"},
      {R"("title":"e","rawInput":{"name":"str_replace_editor","command":"view","path":"a"})",
       R"(Started Read {"command":"view","file_path":"a","name":"str_replace_editor","path":"a"})"},
      {R"("title":"Edit","locations":[{"path":"/w/a"}],"rawInput":{"old_str":"1"})",
       R"(Started Edit {"file_path":"/w/a","old_str":"1","old_string":"1"})"},
      {R"("title":"","kind":"think")", R"(Started ACP Tool {"kind":"Think","title":""})"},
      {R"("title":"ls","status":"cancelled")",
       R"(Started LS {"kind":"Other","title":"ls"}; Failed LS "ACP tool failed")"},
      {R"("title":"ls","status":"failed")",
       R"(Started LS {"kind":"Other","title":"ls"}; Failed LS "ACP tool failed")"},
  };
  for (const auto& [call, told] : cases) {
    const std::string update =
        R"({"sessionUpdate":"tool_call","toolCallId":"1",)" + std::string(call) + "}";
    EXPECT_EQ(steps(update.c_str()), told) << call;
  }
  EXPECT_EQ(
      steps(R"({"sessionUpdate":"tool_call","toolCallId":"1","title":"view_file","kind":"read",
                      "rawInput":{"TargetFile":"a","StartLine":10,"EndLine":19}})",
            true),
      R"(Started Read {"end_line":19,"file_path":"a","limit":10,"offset":10,"start_line":10})");
}

TEST(ToolCards, CompleteUpdatesWithWhatWasToldBefore) {
  ToolCalls calls;
  tool_steps(acp::ToolCall{.id = "1", .title = "Bash", .raw_input = Json{{"command", "ls"}}},
             calls);
  const auto done = tool_steps(
      acp::ToolCallUpdate{.id = "1", .status = acp::ToolStatus::completed, .raw_output = "a\nb"},
      calls);
  ASSERT_EQ(done.size(), 2u);
  EXPECT_EQ(done[0].said["cmd"], "ls");
  EXPECT_EQ(done[1].said, (Json{{"output", "a\nb"}}));
  // Of a call that nobody has begun there is no more than its end.
  EXPECT_EQ(tool_steps(acp::ToolCallUpdate{.id = "2", .status = acp::ToolStatus::completed}, calls)
                .size(),
            1u);
  EXPECT_TRUE(tool_steps(acp::ToolCallUpdate{.id = "3"}, calls).empty());
}

// An update tells only what has changed since the one before.
TEST(ToolCards, EndWithAllThatWasToldOfThem) {
  const auto text = [](const char* words) {
    return std::vector<acp::ToolContent>{acp::ToolText{acp::TextContent{words}}};
  };
  const std::vector<acp::ToolContent> diff{acp::ToolDiff{"/a", "1", "2"}};
  using enum acp::ToolStatus;
  const struct {
    const char* name;
    acp::ToolCallUpdate meanwhile, last;
    const char* told;  // at the end
  } cases[] = {
      {"output while it runs", {.content = text("failed: 2")}, {.status = completed}, "failed: 2"},
      {"raw output", {.raw_output = "failed: 2"}, {.status = completed}, "failed: 2"},
      {"a diff before the edit", {.content = diff}, {.status = completed}, R"("newText":"2")"},
      {"diff and output", {.content = diff}, {.status = completed, .raw_output = "ok"}, "newText"},
      {"all of it at the end",
       {.content = text("fail")},
       {.status = completed, .raw_output = "failed: 2"},
       R"({"output":"failed: 2"})"},
      {"a failure", {.content = text("No space")}, {.status = failed}, R"("No space")"},
      {"an edit that was refused", {.content = diff}, {.status = failed}, "\"ACP tool failed\""},
      {"told twice", {.status = completed, .raw_output = "x"}, {.status = completed}, nullptr},
      {"renamed when it's done", {.status = completed}, {.title = "Ran ls"}, nullptr},
  };
  for (const auto& it : cases) {
    ToolCalls calls;
    tool_steps(acp::ToolCall{.id = "1", .title = "Bash", .raw_input = Json{{"command", "ls"}}},
               calls);
    acp::ToolCallUpdate meanwhile = it.meanwhile, last = it.last;
    meanwhile.id = last.id = "1";
    tool_steps(meanwhile, calls);
    const auto steps = tool_steps(last, calls);
    EXPECT_EQ(steps.empty(), it.told == nullptr) << it.name;
    if (!steps.empty()) EXPECT_THAT(write_json(steps.back().told()), HasSubstr(it.told)) << it.name;
    EXPECT_EQ(calls.outcomes_size, 0u) << it.name;
  }
}

TEST(ToolResults, HaveTheFormsOfTheirCards) {
  const struct {
    const char* tool;
    const char* output;
    const char* shown;
  } cases[] = {
      {"Grep", R"("Found 2 of 10 matches\na.c\nLine 3: x: y\nb.c\nLine 4: z\n(more)\nc.c")",
       R"({"file_count":2,"matches":[{"file":"a.c","line":3,"text":"x: y"},)"
       R"({"file":"b.c","line":4,"text":"z"}],"result":"Found 2 of 10 matches\na.c\nLine 3: x: y\n)"
       R"(b.c\nLine 4: z\n(more)\nc.c","total_matches":10})"},
      {"Grep", R"("nothing at all")", R"("nothing at all")"},
      {"Glob", R"-({"text":"a\nb\n\n(2 files)"})-",
       R"-({"files":["a","b"],"result":"a\nb\n\n(2 files)","text":"a\nb\n\n(2 files)"})-"},
      {"Glob", R"("a\n  b")", R"("a\n  b")"},
      {"Edit", R"({"content":[{"type":"diff","path":"/C:/a.txt"}]})",
       R"({"content":[{"path":"C:/a.txt","type":"diff"}],"file_path":"C:/a.txt"})"},
      {"ExecCommand", R"({"stdout":"x"})", R"({"stdout":"x"})"},
      {"mcp__a__b", R"("plain")", R"({"content":[{"text":"plain","type":"text"}]})"},
      {"mcp__a__b",
       R"({"content":[{"type":"content","content":{"type":"resource_link","uri":"u","title":"t"}}]})",
       R"({"content":[{"resource":{"description":"t","uri":"u"},"type":"resource"}]})"},
  };
  for (const auto& [tool, output, shown] : cases) {
    EXPECT_EQ(write_json(tool_result(tool, parse_json(output), {}, {})), shown) << output;
  }
  EXPECT_TRUE(tool_result("Read", {}, {}, {}).is_null());
}

}  // namespace
}  // namespace brask
