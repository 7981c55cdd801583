#include "agent/history/summary_text.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(SerializeForSummary, TellsWhatWasSaidAndDone) {
  const Json items = parse_json(R"([
    {"role":"user","content":[{"type":"text","text":"look"},
                              {"type":"image_url","image_url":{"url":"data:x"}}]},
    {"role":"assistant","content":"I read it.","reasoning_content":"hm","tool_calls":[
      {"id":"c1","type":"function","function":{"name":"Read","arguments":"{\"path\":\"a\"}"}},
      {"id":"c2","type":"function","function":{"name":"Ls"}}]},
    {"role":"tool","tool_call_id":"c1","content":"text"},
    {"role":"tool","tool_call_id":"c2","content":""},
    {"role":"assistant","content":null}])");
  EXPECT_EQ(serialize_for_summary(*items.array(), ProviderKind::openai_chat),
            "[User]: look [image attached; visual content not summarized]\n\n"
            "[Assistant]: I read it.\n\n"
            "[Assistant tool call]: Read({\"path\":\"a\"})\n\n"
            "[Assistant tool call]: Ls({})\n\n"
            "[Tool result]: text\n\n"
            "[Tool result]: ");
}

// A pasted document may be full of what looks like a rule.
TEST(SummaryItem, SaysWhenThereAreTooManyFacts) {
  CompactionManifest manifest;
  for (int at = 100; at < 1000; ++at) {
    manifest.facts.hard_constraints[std::to_string(at) + std::string(100, 'x')] = "e1";
  }
  // For a large model, and for a small one.
  for (const auto& [tokens, most] : {std::pair(99'000, 41'000u), {1'000, 5'000u}}) {
    const Json item = summary_item(ProviderKind::openai_chat, "SUMMARY", manifest, tokens);
    const std::string_view text = item["content"].text().value();
    EXPECT_LT(text.size(), most);
    EXPECT_GT(text.size(), most / 2);
    EXPECT_NE(text.find(" chars truncated]"), text.npos);
  }
}

}  // namespace
}  // namespace brask
