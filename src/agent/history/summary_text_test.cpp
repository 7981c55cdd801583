/*
 * Tests the two texts around a compaction: the conversation as the summarizing model reads it, and
 * the facts that go with the summary when there are too many of them.
 */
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
  // The image becomes a remark, the reasoning is left out, and a call without arguments is shown
  // with {}. The empty result keeps its line, while the last message, which has no content, gives
  // none.
  EXPECT_EQ(serialize_for_summary(*items.array(), ProviderKind::openai_chat),
            "[User]: look [image attached; visual content not summarized]\n\n"
            "[Assistant]: I read it.\n\n"
            "[Assistant tool call]: Read({\"path\":\"a\"})\n\n"
            "[Assistant tool call]: Ls({})\n\n"
            "[Tool result]: text\n\n"
            "[Tool result]: ");
}

// Short rules stay, and none is cut in two.
TEST(SummaryItem, LeavesOutWholeFactsWhenThereAreTooMany) {
  CompactionManifest manifest;
  manifest.facts.hard_constraints["Never change api.h"] = "e2";
  // 900 rules of 103 characters each are over 90'000 bytes, more than either limit below, so rules
  // have to go as well as files.
  for (int at = 100; at < 1000; ++at) {
    manifest.facts.hard_constraints[std::to_string(at) + std::string(100, 'x')] = "e1";
    manifest.facts.changed_files["src/" + std::to_string(at)] = {"e" + std::to_string(at), {}};
  }
  // For a large model, and for a small one.
  for (const auto& [tokens, most] : {std::pair(99'000, 41'000u), {1'000, 5'000u}}) {
    // With 99'000 tokens the fixed limit on bytes is what counts, with 1'000 the tokens. The
    // bounds leave room for the sentences around the facts.
    const Json item = summary_item(ProviderKind::openai_chat, "SUMMARY", manifest, tokens);
    const std::string_view text = item["content"].text().value();
    EXPECT_LT(text.size(), most);
    EXPECT_NE(text.find(R"("Never change api.h":"e2")"), text.npos);
    // Its entry has the greatest id, so it is the last file to be dropped.
    EXPECT_NE(text.find(R"("src/999")"), text.npos);
    EXPECT_NE(text.find(" longer constraints are left out"), text.npos);
    EXPECT_EQ(text.find("truncated"), text.npos);
  }
}

}  // namespace
}  // namespace brask
