/*
 * Exercises one wire service from both sides: request bodies and endpoints built from settings and
 * conversation items, and replies read whole or put together from stream events. The first test
 * takes the full round: a reply is read and digested, its items go back into the input, open calls
 * are paired with results, and the body is made from all of it. The stream tests feed event texts
 * through read_stream or output_or_failure. Expected bodies are compared as parsed JSON, so the
 * order of the text's whitespace and line breaks doesn't matter, but a member too many does.
 */
#include <gtest/gtest.h>

#include "models/engine_settings.h"
#include "models/wire/test_stream.h"

namespace brask {
namespace {

const WireService& kGemini = wire_service(ProviderKind::gemini);

// The text must be a JSON array, since the pointer is followed unchecked. The array is copied into
// the result before the temporary value that holds it is gone.
WireItems items(std::string_view text) { return *parse_json(text).array(); }

TEST(Gemini, SendsAConversationWithCallsAndThoughts) {
  // Both calls have the same name, so that only their numbers tell them apart. The first has
  // arguments and a signature, the second has neither.
  const ModelReply reply = kGemini.read(parse_json(R"({"candidates":[{"finishReason":"STOP",
    "content":{"parts":[{"text":"hm","thought":true},{"text":"Hi"},
      {"functionCall":{"name":"look","args":{"x":1}},"thoughtSignature":"s"},
      {"functionCall":{"name":"look"}}]}}]})"));
  // With keep_reasoning false the thought "hm" is missing from the text, and later from the
  // model's turns in the body.
  const ReplyDigest digest = kGemini.digest(reply, false);
  EXPECT_EQ(digest.text, "Hi");
  ASSERT_EQ(digest.calls.size(), 2u);
  // The id carries the name as well as a number: tool_result gets only this id, yet the body has
  // to say both "look" and "gcall_1".
  EXPECT_EQ(digest.calls[0].id, "look::gcall_1");
  EXPECT_EQ(digest.calls[0].arguments, R"({"x":1})");
  EXPECT_FALSE(digest.calls[0].refusal);
  EXPECT_EQ(digest.calls[1].arguments, "{}");  // nothing said counts as nothing to say

  // Three parts with three fates: text stays text, the data URL becomes inlineData, and the web
  // address is replaced by a remark to the model.
  WireItems input = {kGemini.user_message(items(R"([{"type":"input_text","text":"What?"},
    {"type":"input_image","image_url":"data:image/png;base64,QQ=="},
    {"type":"input_image","image_url":"https://x.example/a.png"}])"))};
  input.push_back(digest.items.at(0));
  input.push_back(kGemini.tool_result(digest.calls[0].id, "one"));
  // Only the first call has a result by now, so one is added, for gcall_2. Pairing once more finds
  // nothing open and adds nothing.
  EXPECT_EQ(kGemini.pair_calls(input, "interrupted"), 1u);
  EXPECT_EQ(kGemini.pair_calls(input, "interrupted"), 0u);
  kGemini.append_note(input, "", "Go on");
  // The ids begin anew in every reply.
  input.push_back(digest.items.at(0));
  // The results of the earlier turn bear the same ids but belong to other calls. Both calls of the
  // repeated turn are therefore open, hence 2.
  EXPECT_EQ(kGemini.pair_calls(input, "interrupted"), 2u);

  EngineSettings config;
  config.model = "gemini-3-pro";
  config.reasoning_effort = "high";
  config.max_output_tokens = 100;
  // The expected tools lack "$schema" and the nested "additionalProperties": such members are
  // taken out at any depth shown here, not just at the top.
  const std::vector<Json> tools = items(R"([{"name":"look","parameters":{"$schema":"s",
    "properties":{"x":{"type":"object","additionalProperties":false}}}}])");
  // Stands twice in the expected body. In the first turn of results it comes ahead of "one",
  // though it was added later; the note "Go on" joins that same user turn.
  const std::string interrupted = R"({"functionResponse":
    {"name":"look","id":"gcall_2","response":{"output":"interrupted"}}})";
  EXPECT_EQ(
      kGemini.body({.config = config, .instructions = "Be brief", .input = input, .tools = tools}),
      parse_json(R"({
    "systemInstruction":{"parts":[{"text":"Be brief"}]},
    "generationConfig":{"maxOutputTokens":100,
      "thinkingConfig":{"includeThoughts":true,"thinkingLevel":"HIGH"}},
    "tools":[{"functionDeclarations":[
      {"name":"look","parameters":{"properties":{"x":{"type":"object"}}}}]}],
    "contents":[
      {"role":"user","parts":[{"text":"What?"},
        {"inlineData":{"mimeType":"image/png","data":"QQ=="}},
        {"text":"[harness] image not sent: the service takes no addresses."}]},
      {"role":"model","parts":[{"text":"Hi"},
        {"functionCall":{"name":"look","args":{"x":1},"id":"gcall_1"},"thoughtSignature":"s"},
        {"functionCall":{"name":"look","args":{},"id":"gcall_2"}}]},
      {"role":"user","parts":[)" +
                 interrupted + R"(,
        {"functionResponse":{"name":"look","id":"gcall_1","response":{"output":"one"}}},
        {"text":"Go on"}]},
      {"role":"model","parts":[{"text":"Hi"},
        {"functionCall":{"name":"look","args":{"x":1},"id":"gcall_1"},"thoughtSignature":"s"},
        {"functionCall":{"name":"look","args":{},"id":"gcall_2"}}]},
      {"role":"user","parts":[
        {"functionResponse":{"name":"look","id":"gcall_1","response":{"output":"interrupted"}}},)" +
                 interrupted + "]}]}"));
}

// As after a move to another account in the middle of a turn.
TEST(Gemini, SendsCallsThatNobodyHasSigned) {
  // The calls have neither ids nor signatures, and the second must stay unsigned for both models.
  const WireItems input = items(R"([{"role":"user","parts":[{"text":"Go"}]},
    {"role":"model","parts":[{"text":"Hm"},{"functionCall":{"name":"a","args":{}}},
      {"functionCall":{"name":"b","args":{}}}]}])");
  const std::vector<Json> no_tools;
  for (const auto& [model, signature] : {std::pair<const char*, Json>{"gemini-2.5-pro", nullptr},
                                         {"gemini-3-pro", "skip_thought_signature_validator"}}) {
    EngineSettings config;
    config.model = model;
    const Json body =
        kGemini.body({.config = config, .instructions = "", .input = input, .tools = no_tools});
    // Index 1 is the model's turn, after the user's. Within it parts[0] is the text, so the calls
    // are at 1 and 2.
    const JsonArray& parts = *(*body["contents"].array())[1]["parts"].array();
    EXPECT_EQ(parts[1]["thoughtSignature"], signature) << model;
    EXPECT_EQ(parts[2]["thoughtSignature"], Json()) << model;
  }
}

TEST(Gemini, ThinksAsMuchAsTheModelCan) {
  struct Case {
    const char* model;
    const char* effort;
    std::optional<std::uint32_t> output_limit;
    const char* thinking;
  };
  // Case and blanks around the effort don't matter, nor does a prefix such as "google/". A budget
  // is held to the output limit: "max" with 10'000 gives 10000. "off" gives 0 on flash-lite but
  // 128 on 2.5-pro, and models of the third generation get a level in place of a number. An
  // unknown effort, or a model that isn't fit for it, gives no thinkingConfig.
  constexpr Case kCases[] = {
      {"gemini-2.5-flash", "HIGH ", {}, R"({"includeThoughts":true,"thinkingBudget":16384})"},
      {"gemini-2.5-flash-lite", "high", 300, "null"},
      {"gemini-2.5-flash-lite", "off", 300, R"({"includeThoughts":false,"thinkingBudget":0})"},
      {"google/gemini-2.5-pro", "off", {}, R"({"includeThoughts":false,"thinkingBudget":128})"},
      {"gemini-2.5-pro", "max", 10'000, R"({"includeThoughts":true,"thinkingBudget":10000})"},
      {"gemini-3-pro", "medium", {}, R"({"includeThoughts":true,"thinkingLevel":"LOW"})"},
      {"gemini-3-flash", "none", {}, R"({"includeThoughts":false,"thinkingLevel":"MINIMAL"})"},
      {"gemini-3-pro", "extreme", {}, "null"},
      {"gemini-2.5-flash-image", "high", {}, "null"},
      {"gemini-2.0-flash", "high", {}, "null"}};
  for (const Case& it : kCases) {
    EngineSettings config;
    config.model = it.model;
    config.reasoning_effort = it.effort;
    config.max_output_tokens = it.output_limit;
    const Json body = kGemini.body({.config = config, .input = {}, .tools = {}});
    // A missing member reads as null, so "null" in the table stands for a body without
    // thinkingConfig.
    EXPECT_EQ(body["generationConfig"]["thinkingConfig"], parse_json(it.thinking)) << it.model;
  }
}

TEST(Gemini, KnowsWhereItsRequestsGo) {
  struct Case {
    const char* base;
    const char* request_url;
    bool stream;
    const char* endpoint;
  };
  // A base without a version gets "v1beta", one that ends in "v1" keeps it, and a blank
  // request_url counts as none. A full request_url keeps its path; when streaming, "alt=sse" joins
  // an existing query with "&".
  constexpr Case kCases[] = {
      {"https://a.example/x/", "", true,
       "https://a.example/x/v1beta/models/m:streamGenerateContent?alt=sse"},
      {"https://a.example/v1", " ", false, "https://a.example/v1/models/m:generateContent"},
      {"", "https://b.example/m:streamGenerateContent?k=1", true,
       "https://b.example/m:streamGenerateContent?k=1&alt=sse"},
      {"", "https://b.example/m:streamGenerateContent", false,
       "https://b.example/m:streamGenerateContent"}};
  for (const Case& it : kCases) {
    EngineSettings config;
    // The name already has its "models/" prefix, which must not appear twice in the address.
    config.model = "models/m";
    config.api_base = it.base;
    config.request_url = it.request_url;
    config.stream = it.stream;
    EXPECT_EQ(kGemini.endpoint(config), it.endpoint);
  }
}

// Makes one event. `parts` is the inside of a JSON array, so an empty string gives no parts, and
// without a reason finishReason is left out entirely.
std::string chunk(const std::string& parts, const std::string& reason = "") {
  return R"({"candidates":[{"content":{"parts":[)" + parts + "]}" +
         (reason.empty() ? "" : R"(,"finishReason":")" + reason + '"') + "}]}";
}

TEST(GeminiStream, PutsPartsTogether) {
  std::string heard;
  // Neighbouring pieces of one kind are joined, and a signature that comes with a later or empty
  // piece goes to the joined part. The call separates "Hello" from "late", which still counts
  // although STOP came before it. The last event's zero counts must not wipe out the earlier
  // usage.
  const ModelReply reply = read_stream(
      kGemini,
      {chunk(R"({"text":"h","thought":true})"),
       chunk(R"({"text":"m","thought":true,"thoughtSignature":"s"})"), chunk(R"({"text":"Hel"})"),
       chunk(R"({"text":"lo"})"), chunk(R"({"text":"","thoughtSignature":"t"})"),
       chunk(R"({"functionCall":{"name":"f","args":{}}})", "STOP"),
       chunk(R"({"text":"la"})", "STOP"), chunk(R"({"text":"te"})", "STOP"),
       R"({"modelVersion":"m","usageMetadata":{"promptTokenCount":10,"candidatesTokenCount":5,
           "thoughtsTokenCount":7}})",
       R"({"usageMetadata":{"promptTokenCount":0,"totalTokenCount":0}})"},
      &heard);
  EXPECT_EQ(heard, "…hm…Hellolate.");
  EXPECT_EQ(reply.output, parse_json(R"([{"text":"hm","thought":true,"thoughtSignature":"s"},
    {"text":"Hello","thoughtSignature":"t"},{"functionCall":{"name":"f","args":{}}},
    {"text":"late"}])"));
  EXPECT_EQ(reply.model, "m");
  // Thoughts count as output: 5 + 7 = 12. With the 10 of the prompt that makes the total of 22,
  // which no event states.
  EXPECT_EQ(reply.usage->output_tokens, 12u);
  EXPECT_EQ(reply.usage->total_tokens, 22u);
}

TEST(GeminiStream, TakesOnlyAWholeReply) {
  const std::string text = chunk(R"({"text":"Hi"})");
  struct Case {
    std::vector<std::string> events;
    std::string output;  // or the failure
  };
  // An unspecified reason counts as no end at all. A blocked prompt, however, is a reply with
  // empty output, not a failure.
  const Case kCases[] = {
      {{text, chunk("", "FINISH_REASON_UNSPECIFIED")}, "Gemini reply ended before finishReason"},
      {{text, chunk("", "MALFORMED_FUNCTION_CALL")},
       "Gemini rejected the tool call (MALFORMED_FUNCTION_CALL); it was not run"},
      {{chunk(R"({"functionCall":{"name":"f","partialArgs":[]}})")},
       "Gemini returned partial function arguments instead of a complete args object; tool was "
       "not run"},
      {{R"({"promptFeedback":{"blockReason":"SAFETY"}})"}, "[]"}};
  for (const Case& it : kCases) EXPECT_EQ(output_or_failure(kGemini, it.events), it.output);
  // The same blocked prompt has to be marked as a refusal, or its empty output would look like an
  // ordinary answer.
  EXPECT_TRUE(read_stream(kGemini, {R"({"promptFeedback":{"blockReason":"SAFETY"}})"}).refusal);
  EXPECT_TRUE(read_stream(kGemini, {chunk("", "MAX_TOKENS")}).truncated);
}

}  // namespace
}  // namespace brask
