#include "agent/history/convert_items.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(ConvertItems, FoldsWhatAnAssistantSaysIntoMessages) {
  const Json items = parse_json(R"([
    {"type":"message","role":"developer","content":[{"type":"input_text","text":"S"}]},
    {"role":"user","content":[{"type":"input_text","text":"look"},
                              {"type":"input_image","image_url":"data:x"}]},
    {"type":"reasoning","summary":[]},
    {"role":"assistant","content":[{"type":"output_text","text":"A"}]},
    {"role":"assistant","content":"B"},
    {"type":"function_call","call_id":"c1","name":"Read","arguments":"{\"path\":\"a\"}"},
    {"type":"function_call","call_id":"c2","name":"Ls"},
    {"type":"function_call_output","call_id":"c1","output":"text"},
    {"role":"assistant","content":"C"}])");
  const Json chat = parse_json(R"([
    {"role":"user","content":"S"},
    {"role":"user","content":[{"type":"text","text":"look"},
                              {"type":"image_url","image_url":{"url":"data:x"}}]},
    {"role":"assistant","content":"AB","tool_calls":[
      {"id":"c1","type":"function","function":{"name":"Read","arguments":"{\"path\":\"a\"}"}},
      {"id":"c2","type":"function","function":{"name":"Ls","arguments":"{}"}}]},
    {"role":"tool","tool_call_id":"c1","content":"text"},
    {"role":"assistant","content":"C"}])");
  EXPECT_EQ(Json(convert_items(*items.array(), ProviderKind::openai_responses,
                               ProviderKind::openai_chat)),
            chat);
}

}  // namespace
}  // namespace brask
