/*
 * Checks convert_items with whole conversations written as JSON text. The first test holds one
 * conversation in four formats and converts each into each, so every converter is measured against
 * the same content. The second goes through a table of cases where the formats don't match, such
 * as thoughts, ids, odd arguments and images that aren't inline. Both compare the complete result,
 * so an extra, missing or reordered item fails.
 */
#include "agent/history/convert_items.h"

#include <gtest/gtest.h>

#include "base/json/record.h"

namespace brask {
namespace {

using enum ProviderKind;

// The text has to be a JSON array, since the pointer from array() is used without a check.
WireItems items(std::string_view text) { return *parse_json(text).array(); }

// One conversation, as each kind of service has it.
const std::pair<ProviderKind, WireItems> kFormats[] = {{openai_responses, items(R"([
      {"type":"message","role":"user","content":[
        {"type":"input_text","text":"look"},
        {"type":"input_image","image_url":"data:image/png;base64,QQ=="}]},
      {"type":"message","role":"assistant","content":[{"type":"output_text","text":"A"}]},
      {"type":"function_call","call_id":"c1","name":"Read","arguments":"{\"path\":\"a\"}"},
      {"type":"function_call","call_id":"c2","name":"Ls","arguments":"{}"},
      {"type":"function_call_output","call_id":"c1","output":"one"},
      {"type":"function_call_output","call_id":"c2","output":"two"},
      {"type":"message","role":"assistant","content":[{"type":"output_text","text":"B"}]},
      {"type":"message","role":"user","content":[{"type":"input_text","text":"thanks"}]}])")},
                                                       {openai_chat, items(R"([
      {"role":"user","content":[{"type":"text","text":"look"},
        {"type":"image_url","image_url":{"url":"data:image/png;base64,QQ=="}}]},
      {"role":"assistant","content":"A","tool_calls":[
        {"id":"c1","type":"function","function":{"name":"Read","arguments":"{\"path\":\"a\"}"}},
        {"id":"c2","type":"function","function":{"name":"Ls","arguments":"{}"}}]},
      {"role":"tool","tool_call_id":"c1","content":"one"},
      {"role":"tool","tool_call_id":"c2","content":"two"},
      {"role":"assistant","content":"B"},
      {"role":"user","content":"thanks"}])")},
                                                       {anthropic, items(R"([
      {"role":"user","content":[{"type":"text","text":"look"},
        {"type":"image","source":{"type":"base64","media_type":"image/png","data":"QQ=="}}]},
      {"role":"assistant","content":[{"type":"text","text":"A"},
        {"type":"tool_use","id":"c1","name":"Read","input":{"path":"a"}},
        {"type":"tool_use","id":"c2","name":"Ls","input":{}}]},
      {"role":"user","content":[{"type":"tool_result","tool_use_id":"c1","content":"one"}]},
      {"role":"user","content":[{"type":"tool_result","tool_use_id":"c2","content":"two"}]},
      {"role":"assistant","content":[{"type":"text","text":"B"}]},
      {"role":"user","content":[{"type":"text","text":"thanks"}]}])")},
                                                       {gemini, items(R"([
      {"role":"user","parts":[{"text":"look"},
        {"inlineData":{"mimeType":"image/png","data":"QQ=="}}]},
      {"role":"model","parts":[{"text":"A"},
        {"functionCall":{"id":"c1","name":"Read","args":{"path":"a"}}},
        {"functionCall":{"id":"c2","name":"Ls","args":{}}}]},
      {"role":"user","parts":[
        {"functionResponse":{"id":"c1","name":"Read","response":{"output":"one"}}},
        {"functionResponse":{"id":"c2","name":"Ls","response":{"output":"two"}}}]},
      {"role":"model","parts":[{"text":"B"}]},
      {"role":"user","parts":[{"text":"thanks"}]}])")}};

// Four formats make 16 pairs, four of them from a format to itself, where the items have to come
// back unchanged. A new format needs one more entry in kFormats to be tried against all others in
// both directions. The conversation has an image, two calls in a row with their results, and text
// on both sides of them, so joining and splitting of messages is covered too.
TEST(ConvertItems, GoesFromEveryFormatToEveryOther) {
  for (const auto& [from, spoken] : kFormats) {
    for (const auto& [to, expected] : kFormats) {
      // A copy of its own for each pair, as the next lines may change it.
      WireItems converted = convert_items(spoken, from, to);
      // The reader for gemini adds "detail":"auto" to an image, which the expected items don't
      // have. For openai_responses the common items are returned as they are, so it is still
      // there; the other writers don't pass it on. Item 0 is the first user message, and part 1 of
      // its content is the image behind the text "look".
      if (from == gemini && to == openai_responses) {
        (*converted[0].array("content"))[1].object()->erase("detail");
      }
      // Arguments of a call are a string inside the JSON, so they have to match letter by letter:
      // an object that was read from anthropic or gemini must be written as {"path":"a"} without
      // spaces. The words behind the check name the pair that failed.
      EXPECT_EQ(Json(converted), Json(expected)) << to_word(from) << " to " << to_word(to);
    }
  }
}

// These conversions lose or change something, so they can't be tested by going there and back as
// equal forms of one conversation. Each case states in full what is to be left.
TEST(ConvertItems, MakesTheBestOfWhatOthersCantRead) {
  struct Case {
    // The format that "said" is written in, and the one that "converted" is expected in.
    ProviderKind from, to;
    std::string_view said, converted;
  };
  // In the first case the developer's "S" becomes a user message, the reasoning item vanishes, and
  // "A", "B" and "C" join around the call, whose missing arguments become "{}". In the second, the
  // result moves in front of "more", and its image follows it as a user message, because the
  // output of a result takes text alone. In the third, "[1]" is valid JSON but no object, so the
  // input is {}. In the fourth, an id of 43 characters is cut to 24, with an underscore and 12
  // more characters behind it.
  const Case kCases[] = {
      // What an assistant says in one go is one message; thoughts stay behind.
      {openai_responses, openai_chat,
       R"([{"type":"message","role":"developer","content":[{"type":"input_text","text":"S"}]},
           {"type":"reasoning","summary":[]},
           {"role":"assistant","content":[{"type":"output_text","text":"A"}]},
           {"role":"assistant","content":"B"},
           {"type":"function_call","call_id":"c","name":"Ls"},
           {"role":"assistant","content":"C"}])",
       R"([{"role":"user","content":"S"},
           {"role":"assistant","content":"ABC","tool_calls":[
             {"id":"c","type":"function","function":{"name":"Ls","arguments":"{}"}}]}])"},
      {anthropic, openai_chat,
       R"([{"role":"assistant","content":[{"type":"thinking","thinking":"hm","signature":"s"},
             {"type":"text","text":"A"}]},
           {"role":"user","content":[{"type":"text","text":"more"},
             {"type":"tool_result","tool_use_id":"c","content":[{"type":"text","text":"x"},
               {"type":"image","source":{"type":"base64","media_type":"image/gif","data":"QQ=="}}]}
             ]}])",
       R"([{"role":"assistant","content":"A"},
           {"role":"tool","tool_call_id":"c","content":"x"},
           {"role":"user","content":[
             {"type":"image_url","image_url":{"url":"data:image/gif;base64,QQ=="}}]},
           {"role":"user","content":"more"}])"},
      // Ids that the service would refuse, and arguments that are none.
      {openai_chat, anthropic,
       R"([{"role":"assistant","content":null,"tool_calls":[
             {"id":"Read::a 1","function":{"name":"Read","arguments":"[1]"}}]},
           {"role":"tool","tool_call_id":"Read::a 1","content":"x"}])",
       R"([{"role":"assistant","content":[
             {"type":"tool_use","id":"Read__a_1_9ffef2248db1","name":"Read","input":{}}]},
           {"role":"user","content":[
             {"type":"tool_result","tool_use_id":"Read__a_1_9ffef2248db1","content":"x"}]}])"},
      {anthropic, openai_chat,
       R"([{"role":"assistant","content":[{"type":"tool_use","name":"Ls","input":{},
             "id":"a_name_that_is_longer_than_services_like_it"}]},
           {"role":"user","content":[{"type":"tool_result","content":"x",
             "tool_use_id":"a_name_that_is_longer_than_services_like_it"}]}])",
       R"([{"role":"assistant","content":"","tool_calls":[
             {"id":"a_name_that_is_longer_th_b2278d82a128","type":"function",
              "function":{"name":"Ls","arguments":"{}"}}]},
           {"role":"tool","tool_call_id":"a_name_that_is_longer_th_b2278d82a128","content":"x"}])"},
      // Each result names the tool of its own call, though these have one id.
      {openai_chat, gemini,
       R"([{"role":"assistant","content":null,"tool_calls":[
             {"id":"c","function":{"name":"Read","arguments":"{}"}},
             {"id":"c","function":{"name":"Ls","arguments":"{}"}}]},
           {"role":"tool","tool_call_id":"c","content":"x"},
           {"role":"tool","tool_call_id":"c","content":"y"}])",
       R"([{"role":"model","parts":[{"functionCall":{"name":"Read","args":{},"id":"c"}},
             {"functionCall":{"name":"Ls","args":{},"id":"c_2"}}]},
           {"role":"user","parts":[
             {"functionResponse":{"name":"Read","response":{"output":"x"},"id":"c"}},
             {"functionResponse":{"name":"Ls","response":{"output":"y"},"id":"c_2"}}]}])"},
      // Only some can fetch an image.
      {openai_chat, gemini,
       R"([{"role":"user","content":[
             {"type":"image_url","image_url":{"url":"https://x.example/a.png"}}]}])",
       R"([{"role":"user","parts":[{"text":"[harness] an image that was not inline data was left )"
       R"(out when the transcript changed format"}]}])"},
      // Results without ids belong to the calls in their order.
      {gemini, openai_responses,
       R"([{"role":"model","parts":[{"text":"hm","thought":true},
             {"functionCall":{"name":"Read"}},{"functionCall":{"name":"Read","args":{"a":1}}}]},
           {"role":"user","parts":[
             {"functionResponse":{"name":"Read","response":{"result":"one"}}},
             {"functionResponse":{"name":"Read","response":{"output":2}}}]}])",
       R"([{"type":"function_call","call_id":"gemini_call_1","name":"Read","arguments":"{}"},
           {"type":"function_call","call_id":"gemini_call_2","name":"Read",
            "arguments":"{\"a\":1}"},
           {"type":"function_call_output","call_id":"gemini_call_1","output":"one"},
           {"type":"function_call_output","call_id":"gemini_call_2","output":"{\"output\":2}"}])"},
  };
  // The cases share no state: the ids that a conversion makes count from 1 again in each, which is
  // why gemini_call_1 can be expected whatever ran before.
  for (const Case& it : kCases) {
    // Both sides are compared as parsed JSON, so the line breaks and indents in the table don't
    // matter. Strings inside it do: the output {"output":2} of the last case is text that
    // write_json made, and has to be the same to the letter.
    EXPECT_EQ(Json(convert_items(items(it.said), it.from, it.to)), parse_json(it.converted));
  }
}

}  // namespace
}  // namespace brask
