/*
 * Drives one chat-completions wire service through its public interface, from both ends. On the
 * way out, hand-written conversations go through pairing and body building, and the resulting JSON
 * is compared with what a given host and model should receive. On the way in, replies are read
 * whole or from streamed chunks, and then digested into text, runnable calls and items for the
 * next request. The helpers at the top supply the shared service and fixed instructions, so each
 * test states just its own settings and input. Tests that go through digest check both the calls
 * to run and what is sent back about them.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/failure_of.h"
#include "base/json/elements.h"
#include "models/engine_settings.h"
#include "models/wire/chat_reply.h"
#include "models/wire/test_stream.h"

namespace brask {
namespace {

// Bound once, before the tests run, and shared by all of them. Each test makes its own settings
// and conversation, so none depends on another having run first.
const WireService& kChat = wire_service(ProviderKind::openai_chat);

// The text must be a JSON array, as the result of array() is dereferenced unchecked. Returning by
// value copies the items out while the parsed temporary is still alive.
WireItems items(std::string_view text) { return *parse_json(text).array(); }

// The instructions are fixed, so the messages of each body begin with a system message. Tests that
// compare messages have to skip or remove that first entry.
Json body_of(const EngineSettings& config, const WireItems& input,
             const std::vector<Json>& tools = {}) {
  return kChat.body({.config = config, .instructions = "Be brief", .input = input, .tools = tools});
}
Json messages_of(const EngineSettings& config, std::string_view input) {
  return body_of(config, items(input))["messages"];
}

// The three fragments are an empty string, null and no member at all. Each is spliced in right
// behind the name, which is why the first two bring their own leading comma. All three must mean a
// call with an empty object, not a malformed one.
TEST(OpenAiChat, TakesCallsWithoutArguments) {
  for (const char* arguments : {R"(,"arguments":"")", R"(,"arguments":null)", ""}) {
    const ModelReply reply = kChat.read(parse_json(
        std::string(R"({"choices":[{"finish_reason":"tool_calls","message":{"tool_calls":[
          {"id":"a","type":"function","function":{"name":"ls")") +
        arguments + "}}]}}]}"));
    const ReplyDigest digest = kChat.digest(reply, true);
    ASSERT_EQ(digest.calls.size(), 1u);
    EXPECT_FALSE(digest.calls[0].refusal) << arguments;
    EXPECT_EQ(digest.calls[0].arguments, "{}");
    // The item that goes back to the service needs the repaired arguments too. Checking just the
    // call would miss an echo that still holds null or an empty string.
    EXPECT_NE(write_json(digest.items.at(0)).find(R"("arguments":"{}")"), std::string::npos);
  }
}

// Follows one exchange all the way: a user message, a reply with a good and a broken call, one
// real result, one filled in, a note, and then the full request body.
TEST(OpenAiChat, SendsAConversationWithCallsResultsAndImages) {
  EngineSettings config;
  config.model = "vendor/gpt-5-mini";
  // The blanks are deliberate: the body below must carry "low" without them.
  config.reasoning_effort = " low ";
  config.max_output_tokens = 100;
  // Extra members land at the top level of the body. Here stream stays false although
  // stream_options is still sent beside it.
  config.request_extra = {{"temperature", 0}, {"stream", false}};

  // The second image has no URL. It must not vanish silently, so the body holds a text part in its
  // place that tells the model an image was not sent.
  WireItems input = {kChat.user_message(items(
      R"([{"type":"input_text","text":"What is it?"},{"type":"input_image","image_url":"data:x"},
          {"type":"input_image"}])"))};
  // Call a has whole arguments, while those of call b stop after `{"x"`. That is four characters,
  // so the parser meets the end at column 5, the position quoted in the refusal below.
  const ModelReply reply = kChat.read(parse_json(R"({"choices":[{"finish_reason":"tool_calls",
    "message":{"content":null,"reasoning":"Hm","tool_calls":[
      {"id":"a","type":"function","function":{"name":"look","arguments":"{\"x\":1}"}},
      {"id":"b","type":"function","function":{"name":"look","arguments":"{\"x\""}}]}}]})"));
  const ReplyDigest digest = kChat.digest(reply, true);
  ASSERT_EQ(digest.calls.size(), 2u);
  EXPECT_EQ(digest.calls[0].arguments, R"({"x":1})");
  EXPECT_FALSE(digest.calls[0].refusal);
  EXPECT_EQ(digest.calls[1].refusal,
            "missing or malformed tool arguments: expected a complete JSON object; the tool was "
            "not run: EOF while parsing an object at line 1 column 5, behind `{\"x\"`");
  // The digested item still names both calls, but the broken arguments of b have become "{}". The
  // conversation thus stays valid JSON for the service even though b was never run.
  input.push_back(digest.items.at(0));
  // Just b gets a result by hand. Call a is left open so that pairing has exactly one gap to fill.
  input.push_back(kChat.tool_result("b", "nothing"));
  // The return value counts the results added. The second run must find nothing left to do, so
  // pairing can be repeated on the same conversation without piling up results.
  EXPECT_EQ(kChat.pair_calls(input, "interrupted"), 1u);
  EXPECT_EQ(kChat.pair_calls(input, "interrupted"), 0u);
  // In this format the note becomes a plain user message at the end, as the last entry of the
  // expected body shows.
  kChat.append_note(input, config.model, "[harness] go on");
  // This tool has no parameters. The body must supply {"type":"object"} for it.
  const std::vector<Json> tools = items(R"([{"name":"look","description":"Looks"}])");

  // The result for a stands before that for b, in the order of the calls, although b's was in the
  // conversation first. The reasoning "Hm" does not appear, since nothing in these settings names
  // a service that wants it back.
  EXPECT_EQ(body_of(config, input, tools), parse_json(R"({
    "model":"vendor/gpt-5-mini","max_completion_tokens":100,"reasoning_effort":"low",
    "temperature":0,"stream":false,"stream_options":{"include_usage":true},
    "tools":[{"type":"function","function":{
      "name":"look","description":"Looks","parameters":{"type":"object"}}}],
    "messages":[
      {"role":"system","content":"Be brief"},
      {"role":"user","content":[{"type":"text","text":"What is it?"},
        {"type":"image_url","image_url":{"url":"data:x"}},
        {"type":"text",
         "text":"[harness] image not sent: missing or invalid image URL or source."}]},
      {"role":"assistant","content":"","tool_calls":[
        {"id":"a","type":"function","function":{"name":"look","arguments":"{\"x\":1}"}},
        {"id":"b","type":"function","function":{"name":"look","arguments":"{}"}}]},
      {"role":"tool","tool_call_id":"a","content":"interrupted"},
      {"role":"tool","tool_call_id":"b","content":"nothing"},
      {"role":"user","content":"[harness] go on"}]})"));
}

// Covers how an address is completed. Blanks and trailing slashes go, and the chat path is put
// before a query, so "/v1/?k=1" gives "/v1/chat/completions?k=1". A path that already ends in it,
// in whatever case, is kept. A trailing "#" means that the path is to be used as it is. A blank
// request_url counts as none.
TEST(OpenAiChat, KnowsWhereItsRequestsGo) {
  const std::vector<std::tuple<std::string, std::string, std::string>> cases = {
      // api_base, request_url, endpoint
      {" https://a.example/v1// ", "", "https://a.example/v1/chat/completions"},
      {"https://a.example/Chat/Completions?k=1", "", "https://a.example/Chat/Completions?k=1"},
      {"https://a.example/v1/?k=1", " ", "https://a.example/v1/chat/completions?k=1"},
      {"https://a.example/custom/path/#", "", "https://a.example/custom/path"},
      {"", " https://b.example/x ", "https://b.example/x"},
  };
  // One object serves all the cases. That works because the loop sets both addresses in each
  // round, so nothing is left over from the round before.
  EngineSettings config;
  config.provider = ProviderKind::openai_chat;
  for (const auto& [base, url, endpoint] : cases) {
    config.api_base = base;
    config.request_url = url;
    EXPECT_EQ(kChat.endpoint(config), endpoint);
  }
  // With neither a base nor a full URL there is nowhere to send a request. The failure is
  // recognised by its first nine characters, the length of "HTTP 400:", so the wording behind them
  // may change freely.
  config.api_base = " ";
  config.request_url = std::nullopt;
  EXPECT_EQ(failure_of([&] { kChat.endpoint(config); }).substr(0, 9), "HTTP 400:");

  // The header depends on the host, compared without regard to case and at a dot. A subdomain
  // therefore matches, but "notopenrouter.ai", which merely ends in the same letters, does not.
  EXPECT_EQ(kChat.session_header(config, "https://eu.OpenRouter.ai/x"), "x-session-id");
  EXPECT_EQ(kChat.session_header(config, "https://notopenrouter.ai/x"), std::nullopt);
}

// Several spellings of an image must end up as one. A doubly nested image_url is unwrapped, the
// detail "high" stays while "ultra" is dropped, and an extra member such as "more" survives. A
// base64 source becomes a data URL, unless its media type is no image: then a text part takes its
// place and keeps the cache_control of the original.
TEST(OpenAiChat, SendsImagesInTheOneFormThatServicesTake) {
  const std::vector<std::pair<std::string, std::string>> cases = {
      {R"({"type":"input_image","image_url":"data:x","detail":"high"})",
       R"({"type":"image_url","image_url":{"url":"data:x","detail":"high"}})"},
      {R"({"type":"image_url","image_url":{"image_url":{"url":"data:x","detail":"ultra"}}})",
       R"({"type":"image_url","image_url":{"url":"data:x"}})"},
      {R"({"type":"image_url","image_url":{"url":"data:x","more":1}})",
       R"({"type":"image_url","image_url":{"url":"data:x","more":1}})"},
      {R"({"type":"image","source":{"type":"base64","media_type":"image/png","data":"AA"}})",
       R"({"type":"image_url","image_url":{"url":"data:image/png;base64,AA"}})"},
      {R"({"type":"image","source":{"type":"base64","media_type":"text/html","data":"AA"},
           "cache_control":1})",
       R"({"type":"text","cache_control":1,
           "text":"[harness] image not sent: missing or invalid image URL or source."})"},
  };
  for (const auto& [part, sent] : cases) {
    // Default settings suffice, as the form of an image is the same without a known vendor. Entry
    // 0 is the system message, so the user message is at index 1.
    const Json messages = messages_of({}, R"([{"role":"user","content":[)" + part + "]}]");
    EXPECT_EQ((*messages.array())[1]["content"], parse_json("[" + sent + "]"));
  }
}

// The rows show what is removed, renamed, merged or inserted before sending. In the mistral-small
// row "call_123456789" loses its underscore and is cut to nine characters, "call12345". The other
// id would shorten to the same, so it gets a different nine-character one, and both results follow
// their calls. An assistant "Done." is put between the tool results and the next user message. In
// the last row an empty assistant turn disappears, and the user turns around it become one text
// with blank lines between.
TEST(OpenAiChat, GivesEachVendorTheConversationItWants) {
  // Input and expected messages are both JSON text, parsed in the loop, so a row can be read as
  // the message lists themselves.
  struct Case {
    std::string host;
    std::string model;
    std::string input;
    std::string sent;  // after the system message
  };
  const std::vector<Case> cases = {
      // Reasoning goes back only where it is wanted, and turns without anything else with it.
      {"api.openai.com", "gpt-5", R"([{"role":"assistant","content":null,"reasoning":"r"}])", "[]"},
      {"api.deepseek.com", "any", R"([{"role":"assistant","content":null,"reasoning":"r"}])",
       R"([{"role":"assistant","content":"","reasoning":"r"}])"},
      {"gateway.example", "team/GLM-5@eu",
       R"([{"role":"assistant","reasoning":"r","tool_calls":[{"id":"1"}]}])",
       R"([{"role":"assistant","content":"","reasoning":"r","reasoning_content":"r",
            "tool_calls":[{"id":"1"}]}])"},
      {"gateway.example", "mistral-small",
       R"([{"role":"assistant","tool_calls":[{"id":"call_123456789"},{"id":"call-12345-x"}]},
           {"role":"tool","tool_call_id":"call_123456789"},
           {"role":"tool","tool_call_id":"call-12345-x"},{"role":"user"}])",
       R"([{"role":"assistant","content":"","tool_calls":[{"id":"call12345"},{"id":"3750a3251"}]},
           {"role":"tool","tool_call_id":"call12345"},{"role":"tool","tool_call_id":"3750a3251"},
           {"role":"assistant","content":"Done."},{"role":"user"}])"},
      {"openrouter.ai", "anthropic/any",
       R"([{"role":"user","content":"a"},{"role":"user","content":[{"text":"b"}]}])",
       R"([{"role":"user","content":[{"type":"text","text":"a"},
            {"text":"b","cache_control":{"type":"ephemeral"}}]}])"},
      {"gateway.example", "any",
       R"([{"role":"user","content":"a"},{"role":"assistant","content":""},
           {"role":"user","content":"b"},{"role":"user","content":"c"}])",
       R"([{"role":"user","content":"a\n\nb\n\nc"}])"},
  };
  for (const auto& [host, model, input, sent] : cases) {
    EngineSettings config;
    // A vendor can be recognised by either the host or the model, so both are set. "team/GLM-5@eu"
    // shows that a prefix and a suffix around the model name must not hide it.
    config.api_base = "https://" + host + "/v1";
    config.model = model;
    Json messages = messages_of(config, input);
    // Removes the system message that body_of brings about, so that the rows hold just the
    // conversation.
    messages.array()->erase(messages.array()->begin());
    EXPECT_EQ(messages, parse_json(sent)) << host << " " << model;
  }
}

// Host and model together decide which members express an effort. On openrouter.ai the form of the
// gateway wins over that of the model, so "off" becomes a reasoning object with effort "none".
// Close names may differ: minimax-m3 gets an adaptive mode, minimax-m3.1 nothing. An expected "{}"
// means that the setting is left out of the request.
TEST(OpenAiChat, SwitchesReasoningTheWayOfEachVendor) {
  struct Case {
    std::string host;
    std::string model;
    std::string effort;
    std::string members;
  };
  const std::vector<Case> cases = {
      {"openrouter.ai", "deepseek-v4", "off", R"({"reasoning":{"effort":"none"}})"},
      {"x.example", "deepseek-v4", "high",
       R"({"reasoning_effort":"high","thinking":{"type":"enabled"}})"},
      {"api.deepseek.com", "kimi-k2.5", "Off", R"({"thinking":{"type":"enabled"}})"},
      {"x.example", "kimi-k2.7", "off", R"({"thinking":{"type":"enabled"}})"},
      {"x.example", "glm-5.3", "off", R"({"thinking":{"type":"enabled"}})"},
      {"x.example", "minimax-m3", "low", R"({"thinking":{"type":"adaptive"}})"},
      {"x.example", "minimax-m3.1", "low", "{}"},
      {"dashscope.aliyuncs.com", "qwen4", "low",
       R"({"enable_thinking":true,"reasoning_effort":"low"})"},
      {"x.example", "mistral-medium-3", "off", R"({"reasoning_effort":"none"})"},
      {"x.example", "mistral-large-4", "off", "{}"},
      {"api.groq.com", "gpt-5", "none", R"({"reasoning_effort":"none"})"},
      {"generativelanguage.googleapis.com", "gemini-2.5", "none", "{}"},
      {"x.example", "llama", "high", "{}"},
  };
  for (const auto& [host, model, effort, members] : cases) {
    EngineSettings config;
    config.api_base = "https://" + host;
    config.model = model;
    config.reasoning_effort = effort;
    // An empty conversation is enough, since just the members beside the messages matter here.
    Json body = body_of(config, {});
    // Takes away what has nothing to do with reasoning. The rest is compared as a whole, so a
    // stray extra member fails the test just as a missing one does.
    for (const char* name : {"model", "messages", "stream", "stream_options"}) {
      body.object()->erase(name);
    }
    EXPECT_EQ(body, parse_json(members)) << host << " " << model;
  }
}

// Overload that fills in the service of this file. With closed set to false the stream stops
// without its "[DONE]" marker, which matters where no finish reason came either.
ModelReply read_stream(const std::vector<std::string>& events, bool closed = true) {
  return read_stream(kChat, events, nullptr, closed);
}
// Makes one event with two choices. The first has index 1 and the text "no", which must never show
// up in a reply, so each test built on this also checks that other choices are ignored. The reason
// is inserted as raw JSON: a string needs its own quotes, and the default null means that the
// answer goes on.
std::string choice(const std::string& delta, const std::string& reason = "null") {
  return R"({"choices":[{"index":1,"delta":{"content":"no"}},{"delta":)" + delta +
         R"(,"finish_reason":)" + reason + "}]}";
}

// Pieces of two calls arrive mixed and are told apart by index. Names and arguments are appended,
// so "get_" and "file" give "get_file", and the members of meta are merged. The output follows the
// index, not the order of arrival, and the call that never received an id gets "call_1".
TEST(ChatStream, PutsToolCallsTogetherFromTheirPieces) {
  const ModelReply reply = read_stream(
      {choice(R"({"tool_calls":[{"index":1,"function":{"name":"get_","arguments":"{\"a\""}}]})"),
       choice(R"({"tool_calls":[{"index":0,"id":"x","function":{"name":"now"}}]})"),
       choice(R"({"tool_calls":[{"index":1,"meta":{"p":1},"function":{"name":"file"}},
                                {"index":0,"function":{"arguments":"{}"}}]})"),
       choice(R"({"tool_calls":[{"index":1,"meta":{"q":2},"function":{"arguments":":1}"}}]})",
              R"("tool_calls")"),
       R"({"model":"m","usage":{"prompt_tokens":10,"completion_tokens":5},"choices":[]})",
       R"({"usage":{"prompt_tokens":0,"completion_tokens":6,"total_tokens":6},"choices":[]})"});
  EXPECT_EQ(reply.output, parse_json(R"({"role":"assistant","content":"","tool_calls":[
    {"id":"x","type":"function","function":{"name":"now","arguments":"{}"}},
    {"id":"call_1","type":"function","meta":{"p":1,"q":2},
     "function":{"name":"get_file","arguments":"{\"a\":1}"}}]})"));
  // The later usage report has a prompt count of 0, which must not wipe out the earlier 10. With
  // the newer 6 completion tokens the total is 16, not the 6 which that report claims.
  EXPECT_EQ(reply.usage->total_tokens, 16u);
  EXPECT_EQ(reply.model, "m");
  const ReplyDigest digest = kChat.digest(reply, true);
  EXPECT_FALSE(digest.calls[0].refusal || digest.calls[1].refusal);
}

// Some services give every call the same index, or none.
TEST(ChatStream, KeepsWholeCallsApart) {
  // Both an absent index and a constant 0 are tried, because neither can separate the calls. What
  // does is a new id behind arguments that are already complete.
  for (const std::string index : {"", R"("index":0,)"}) {
    const auto piece = [&](const std::string& rest) {
      return choice(R"({"tool_calls":[{)" + index + rest + "}]}");
    };
    // The arguments of x are whole, so the piece with id w begins another call. The pieces w, y
    // and z then belong together although their ids differ: `{"a"` and `:2}` make {"a":2}.
    const ModelReply reply = read_stream(
        {piece(R"("id":"x","function":{"name":"Read","arguments":"{\"a\":1}"})"),
         piece(R"("id":"w","function":{"name":"Read","arguments":""})"),
         piece(R"("id":"y","function":{"name":"Read","arguments":"{\"a\""})"),
         piece(R"("id":"z","function":{"arguments":":2}"})"), choice("{}", R"("tool_calls")")});
    const ReplyDigest digest = kChat.digest(reply, true);
    ASSERT_EQ(digest.calls.size(), 2u);
    EXPECT_EQ(digest.calls[0].id, "x");
    EXPECT_EQ(digest.calls[0].arguments, R"({"a":1})");
    EXPECT_EQ(digest.calls[1].arguments, R"({"a":2})");
  }
}

// They look like the beginning of a call whose pieces have several ids.
TEST(ChatStream, KeepsCallsApartThatNeedNoArguments) {
  // Streams one piece for each string and returns the ids and arguments of the calls found, each
  // followed by a blank. One string for the whole outcome also shows calls that should not be
  // there.
  const auto ids_of = [](const std::vector<std::string>& arguments) {
    std::vector<std::string> events;
    for (const std::string& piece : arguments) {
      const Json function = {{"name", "Now"}, {"arguments", piece}};
      // The id is the number of events so far, taken before this one is added, so the pieces are
      // numbered from 0.
      const Json call = {{"id", std::to_string(events.size())}, {"function", function}};
      events.push_back(choice(write_json({{"tool_calls", JsonArray{call}}})));
    }
    events.push_back(choice("{}", R"("tool_calls")"));
    std::string ids;
    for (const auto& call : kChat.digest(read_stream(events), true).calls) {
      ids += call.id + call.arguments + " ";
    }
    return ids;
  };
  // If no piece brings arguments, each id is a call of its own. As soon as one does, the empty
  // pieces around it count as parts of that call, which goes by the id of the piece that completed
  // the arguments: number 2 in both of the following cases.
  EXPECT_EQ(ids_of({"", ""}), "0{} 1{} ");
  EXPECT_EQ(ids_of({"", "", R"({"a":1})", ""}), R"(2{"a":1} )");
  EXPECT_EQ(ids_of({"", R"({"a")", ":1}"}), R"(2{"a":1} )");
}

// As gateways do that make a stream of something else.
TEST(ChatStream, TakesWhatFollowsAnEndThatIsToldWithEachPiece) {
  // Each piece says "stop", so a reader that ended at the first finish reason would keep just "One
  // ".
  const auto piece = [](const std::string& delta) { return choice(delta, R"("stop")"); };
  const ModelReply reply = read_stream(
      {piece(R"({"content":"One "})"), piece(R"({"content":"two."})"),
       piece(R"({"tool_calls":[{"id":"x","function":{"name":"Read","arguments":"{\"a\""}}]})"),
       piece(R"({"tool_calls":[{"id":"x","function":{"name":"Read","arguments":":1}"}}]})"),
       R"({"choices":[{"message":{"content":"One two."},"finish_reason":"stop"}]})"});
  // Nothing may be doubled. The last event repeats the whole text, and the name "Read" comes with
  // both pieces of the call, yet neither is appended again. The arguments, which do differ, are
  // still joined.
  const ReplyDigest digest = kChat.digest(reply, true);
  EXPECT_EQ(digest.text, "One two.");
  ASSERT_EQ(digest.calls.size(), 1u);
  EXPECT_EQ(digest.calls[0].name, "Read");
  EXPECT_EQ(digest.calls[0].arguments, R"({"a":1})");
}

// Reasoning arrives under two names and is joined as "ab" under reasoning_content. Details merge
// where index and type agree, which also brings the signature to its text. An entry with the same
// index but another type stays separate, as does one without an index.
TEST(ChatStream, KeepsReasoningWithItsSignatures) {
  const ModelReply reply =
      read_stream({choice(R"({"reasoning":"a","reasoning_details":[
                   {"index":0,"type":"t","text":"a"},{"type":"e","data":"x"}]})"),
                   choice(R"({"reasoning_content":"b","reasoning_details":[
                   {"index":0,"type":"t","text":"b","signature":"s"},{"index":0,"type":"e"}]})"),
                   choice(R"({"content":[{"text":"Hi"},"!"]})", R"("length")")});
  EXPECT_EQ(reply.output, parse_json(R"({"role":"assistant","content":"Hi!",
    "reasoning_content":"ab","reasoning_details":[
      {"index":0,"type":"t","text":"ab","signature":"s"},{"type":"e","data":"x"},
      {"index":0,"type":"e"}]})"));
  // The finish reason "length" marks the reply as cut off without making it a failure. Digested
  // without reasoning, just role and content remain of the message.
  EXPECT_TRUE(reply.truncated);
  EXPECT_EQ(kChat.digest(reply, false).items[0],
            parse_json(R"({"role":"assistant","content":"Hi!"})"));
}

// Some servers leave them there. They are no part of what the model says.
TEST(ChatStream, TakesThoughtsOutOfTheText) {
  // Each row is the raw text, then the thoughts, then the answer. One leading block is taken out,
  // together with the blank lines behind it. A tag that is never closed, stands inside a code
  // fence or comes in the middle of the answer is ordinary text and has to stay.
  const std::vector<std::tuple<std::string, std::string, std::string>> cases = {
      {"<think>a < b</think>\n\nYes", "a < b", "Yes"},
      {"\n<think>\nHm</thin</think> <think> is a mark", "\nHm</thin", "<think> is a mark"},
      {"Hm\n</think>\n\nYes", "Hm", "Yes"},  // the template has begun them
      {"<think> is a mark", "", "<think> is a mark"},
      {"<thin", "", "<thin"},
      {"Fixed:\n```\n</think>\n```\nDone", "", "Fixed:\n```\n</think>\n```\nDone"},
      {"Write <think>a\n</think>\n, or </think>", "", "Write <think>a\n</think>\n, or </think>"}};
  for (const auto& [text, thoughts, answer] : cases) {
    const Json message = {{"content", text}};
    std::vector<std::string> pieces;
    // One letter for each event splits every tag across many pieces, so the reader must hold back
    // a possible tag until it is decided. No finish reason is sent: for plain text the closing
    // marker is enough.
    for (const char letter : text) {
      pieces.push_back(choice(write_json({{"content", std::string(1, letter)}})));
    }
    // The same text is read as a stream and as one message, and both must give the same split.
    for (const ModelReply& reply :
         {read_stream(pieces),
          read_reply(kChat, {{"choices",
                              JsonArray{{{"message", message}, {"finish_reason", "stop"}}}}})}) {
      EXPECT_EQ(reply.output["content"].text().value_or(""), answer) << text;
      EXPECT_EQ(reply.output["reasoning_content"].text().value_or(""), thoughts) << text;
    }
  }
  // Where more should follow, these are thoughts that have no end.
  const std::string begun = choice(R"({"content":"<think>Hm"})");
  // An unclosed "<think>" stays in the text if the answer simply ends, as shown above. If a call
  // follows or the length limit was hit, the model was still thinking, so "Hm" counts as
  // reasoning.
  const std::string call =
      choice(R"({"tool_calls":[{"id":"a","function":{"name":"Ls"}}]})", R"("tool_calls")");
  for (const std::string& end : {call, choice("{}", R"("length")")}) {
    EXPECT_EQ(read_stream({begun, end}).output["reasoning_content"], "Hm");
  }
}

// Text is complete with either a finish reason or "[DONE]". A call needs more: without a finish
// reason it is taken as cut off even if the marker came, since its arguments might be missing. An
// empty failure in a row means that reading must succeed.
TEST(ChatStream, TakesOnlyAWholeReply) {
  const std::string text = choice(R"({"content":"Hi"})");
  const std::string call = choice(R"({"tool_calls":[{"id":"a"}]})");
  const std::string cut = "the stream ended before its final chunk";
  const std::vector<std::tuple<std::vector<std::string>, bool, std::string>> cases = {
      // events, whether "[DONE]" came, failure
      {{text}, true, ""},
      {{text}, false, cut},
      {{call}, true, cut},
      {{}, true, cut},
      {{choice("{}", R"("stop")")}, false, ""},
      {{text, choice("{}", R"("insufficient_system_resource")")},
       true,
       "the service has broken off its answer (insufficient_system_resource)"},
      {{R"({"choices":[{"message":{"content":"Hi"}}]})"}, true, ""},
      {{choice(R"({"tool_calls":[{"function":{"arguments":{"a":1}}}]})")},
       true,
       "invalid tool argument delta: expected a JSON string fragment"},
  };
  for (const auto& [events, closed, failure] : cases) {
    EXPECT_EQ(failure_of([&] { read_stream(events, closed); }), failure);
  }
  // Two less common finish reasons must be understood as well: one means the length limit, the
  // other a refused answer.
  EXPECT_TRUE(read_stream({text, choice("{}", R"("model_length")")}).truncated);
  EXPECT_TRUE(read_stream({text, choice("{}", R"("sensitive")")}).refusal);
}

// Where names compete there is a fixed preference: prompt_tokens beats input_tokens, so 100 counts
// and not 7. A missing total is the sum, 100 + 20 = 120, and a negative cost is passed on
// unchanged.
TEST(ChatUsage, IsReadInEveryDialect) {
  const ReplyUsage plain = *parse_chat_usage(
      parse_json(R"({"prompt_tokens":100,"input_tokens":7,"completion_tokens":20,"cost":-0.5})"));
  EXPECT_EQ(plain.input_tokens, 100u);
  EXPECT_EQ(plain.total_tokens, 120u);
  EXPECT_EQ(plain.cost, -0.5);
  EXPECT_FALSE(plain.cached_tokens_available);

  // Three cached counts disagree here, and prompt_cache_hit_tokens with its 50 wins over 30 and
  // 60. A total that is given, 500, is kept and not computed from the parts.
  const ReplyUsage cached = *parse_chat_usage(parse_json(R"({"total_tokens":500,
    "input_tokens":18446744073709551615,"output_tokens":5,"prompt_cache_hit_tokens":50,
    "prompt_tokens_details":{"cached_tokens":30,"cache_write_tokens":4},"cached_tokens":60.0,
    "completion_tokens_details":{"reasoning_tokens":3}})"));
  EXPECT_EQ(cached.total_tokens, 500u);
  EXPECT_EQ(cached.cached_tokens, 50u);
  EXPECT_EQ(cached.cache_write_tokens, 4u);
  EXPECT_EQ(cached.reasoning_tokens, 3u);
  // The input count is the largest 64-bit value. Adding 5 would wrap around to 4, so the sum has
  // to stop at the maximum.
  EXPECT_EQ(parse_chat_usage(parse_json(R"({"input_tokens":18446744073709551615,
    "output_tokens":5})"))
                ->total_tokens,
            18446744073709551615u);
  EXPECT_FALSE(parse_chat_usage(nullptr));
  EXPECT_FALSE(parse_chat_usage(JsonObject()));  // that's no request without tokens
}

// Some services begin anew with their ids in every reply.
TEST(OpenAiChat, AnswersACallThoughAnEarlierOneHadItsId) {
  // The same assistant message is used twice, so both ids occur again after they were answered.
  // Looking for a result anywhere in the conversation would wrongly take the second pair as
  // answered.
  const std::string call = R"({"role":"assistant","tool_calls":[{"id":"call_0"},{"id":"call_1"}]})";
  const std::string answers =
      R"({"role":"tool","tool_call_id":"call_0","content":"a"},
         {"role":"tool","tool_call_id":"call_1","content":"b"})";
  WireItems conversation = items("[" + call + "," + answers + "," + call + "]");
  // Four items go in and two results are added, which makes six. The new ones stand behind the
  // second message, at 4 and 5, in the order of its calls.
  EXPECT_EQ(kChat.pair_calls(conversation, "interrupted"), 2u);
  ASSERT_EQ(conversation.size(), 6u);
  EXPECT_EQ(conversation[4], kChat.tool_result("call_0", "interrupted"));
  EXPECT_EQ(conversation[5], kChat.tool_result("call_1", "interrupted"));
  EXPECT_EQ(kChat.pair_calls(conversation, "interrupted"), 0u);
}

// A gateway that calls its calls as their tools, and one that keeps notes in their ids.
TEST(OpenAiChat, GivesEachCallAnIdOfItsOwn) {
  // With its prefix this id has 85 characters, more than the 40 that one of the services below
  // accepts.
  const std::string noted = "call_" + std::string(80, 'x');
  const WireItems conversation = items(
      R"([{"role":"assistant","content":"","tool_calls":[{"id":"Read"},{"id":"Read"}]},
          {"role":"tool","tool_call_id":"Read","content":"a"},
          {"role":"tool","tool_call_id":"Read","content":"b"},
          {"role":"assistant","content":"","tool_calls":[{"id":"Read"},{"id":")" +
      noted + R"("}]},
          {"role":"tool","tool_call_id":"Read","content":"c"},
          {"role":"tool","tool_call_id":")" +
      noted + R"(","content":"d"}])");
  // Collects the ids in the order of the body: those of the calls in a message, then the one its
  // result refers to. Equal positions can therefore be compared across services.
  const auto ids_for = [&](const char* address) {
    EngineSettings config;
    config.api_base = address;
    std::vector<std::string> ids;
    // The body needs a name of its own. The loop walks through an array inside it, which would be
    // gone if it were a temporary.
    const Json body = body_of(config, conversation);
    for (const Json& message : *body["messages"].array()) {
      for (const Json& call : elements(message["tool_calls"])) {
        ids.emplace_back(*call["id"].text());
      }
      if (const auto id = message["tool_call_id"].text()) ids.emplace_back(*id);
    }
    return ids;
  };
  // Repeated ids are numbered across the conversation: Read, Read_2 and, in the later turn,
  // Read_3. Results take the new ids in the order of their calls. The long id passes unchanged
  // here.
  EXPECT_THAT(
      ids_for("https://gateway.example/v1"),
      testing::ElementsAre("Read", "Read_2", "Read", "Read_2", "Read_3", noted, "Read_3", noted));
  // Position 5 is the call with the long id and position 7 its result. The shortened form is left
  // open, but it must be the same in both places, or the result would answer no call.
  const auto ids = ids_for("https://api.openai.com/v1");
  EXPECT_LE(ids.at(5).size(), 40u);
  EXPECT_EQ(ids.at(5), ids.at(7));
}

}  // namespace
}  // namespace brask
