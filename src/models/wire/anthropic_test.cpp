/*
 * Tests the Messages format through its WireService, from reading replies and building request
 * bodies to putting streamed messages together. The request tests make a conversation with the
 * service's own functions or from raw JSON, hand it to body and look at the JSON that would be
 * sent. The stream tests feed in event texts and compare the output or the failure. A temporary
 * directory serves as working directory where images come from disk. Two tests reach further: one
 * asks three services about blank system prompts, the other checks efforts and output limits of
 * Claude models.
 */
#include <gtest/gtest.h>

#include <fstream>

#include "base/files/temporary_directory.h"
#include "models/engine_settings.h"
#include "models/wire/claude_models.h"
#include "models/wire/test_stream.h"

namespace brask {
namespace {

const WireService& kAnthropic = wire_service(ProviderKind::anthropic);

// The text has to be a JSON array. The list is copied out before the parsed value that owns it is
// gone.
WireItems items(std::string_view text) { return *parse_json(text).array(); }

// One conversation runs through reading, digesting, pairing and sending. Its reply holds a thought
// without a signature, which must not reach the body, and a call whose input is null, which must
// come out as an empty object.
TEST(Anthropic, SendsAConversationWithCallsAndThoughts) {
  const ModelReply reply = kAnthropic.read(parse_json(R"({"stop_reason":"tool_use","content":[
    {"type":"thinking","thinking":"hm","signature":"s"},
    {"type":"thinking","thinking":"unproven"},
    {"type":"text","text":"Hi","citations":null},
    {"type":"tool_use","id":"a","name":"look","input":{"x":1}},
    {"type":"tool_use","id":"b","name":"look","input":null}]})"));
  const ReplyDigest digest = kAnthropic.digest(reply, true);
  EXPECT_EQ(digest.text, "Hi");
  ASSERT_EQ(digest.calls.size(), 2u);
  EXPECT_EQ(digest.calls[0].arguments, R"({"x":1})");
  EXPECT_FALSE(digest.calls[0].refusal);
  EXPECT_EQ(digest.calls[1].arguments, "{}");  // nothing said counts as nothing to say

  WireItems input = {kAnthropic.user_message(items(R"([{"type":"input_text","text":"What?"},
    {"type":"input_image","image_url":"data:image/png;base64,QQ=="}])"))};
  input.push_back(digest.items.at(0));
  input.push_back(kAnthropic.tool_result("a", "one"));
  // Call b has no result yet, so one is made up with the given text, flagged as an error and put
  // right behind the reply, in front of the result of a. The second run finds both calls answered
  // and adds nothing, so pairing may be repeated.
  EXPECT_EQ(kAnthropic.pair_calls(input, "interrupted"), 1u);
  EXPECT_EQ(kAnthropic.pair_calls(input, "interrupted"), 0u);
  input.push_back(kAnthropic.user_message(items(R"([{"type":"input_text","text":"Go on"}])")));
  // Another service before this one began anew with its ids.
  input.push_back(items(R"([{"role":"assistant","content":[
    {"type":"tool_use","id":"a","name":"look","input":{}}]}])")[0]);
  // Answers the later a. In the body this result and its call both carry a_2, since an earlier
  // reply has already used a.
  input.push_back(kAnthropic.tool_result("a", "again"));

  EngineSettings config;
  config.model = "claude-opus-4-7";
  config.reasoning_summary = "auto";
  config.parallel_tool_calls = false;
  const std::vector<Json> tools = items(R"([{"name":"look","description":"Looks"}])");
  // The made-up result, the result of a and "Go on" went in as separate user items and have to
  // come out as one message. No place is settled, so the cache marks stand in front of the two
  // replies, at the image and at "Go on", and the end of the request has none.
  EXPECT_EQ(kAnthropic.body(
                {.config = config, .instructions = "Be brief", .input = input, .tools = tools}),
            parse_json(R"({
    "model":"claude-opus-4-7","max_tokens":128000,"stream":true,
    "thinking":{"type":"adaptive","display":"summarized"},"output_config":{"effort":"medium"},
    "system":[{"type":"text","text":"Be brief","cache_control":{"type":"ephemeral"}}],
    "tools":[{"name":"look","description":"Looks","input_schema":{"type":"object"}}],
    "tool_choice":{"type":"auto","disable_parallel_tool_use":true},
    "messages":[
      {"role":"user","content":[{"type":"text","text":"What?"},
        {"type":"image","source":{"type":"base64","media_type":"image/png","data":"QQ=="},
         "cache_control":{"type":"ephemeral"}}]},
      {"role":"assistant","content":[{"type":"thinking","thinking":"hm","signature":"s"},
        {"type":"text","text":"Hi"},
        {"type":"tool_use","id":"a","name":"look","input":{"x":1}},
        {"type":"tool_use","id":"b","name":"look","input":{}}]},
      {"role":"user","content":[
        {"type":"tool_result","tool_use_id":"b","content":"interrupted","is_error":true},
        {"type":"tool_result","tool_use_id":"a","content":"one"},
        {"type":"text","text":"Go on","cache_control":{"type":"ephemeral"}}]},
      {"role":"assistant","content":[{"type":"tool_use","id":"a_2","name":"look","input":{}}]},
      {"role":"user","content":[
        {"type":"tool_result","tool_use_id":"a_2","content":"again"}]}]})"));
}

// Another key stands in, which can't prove what the first has thought.
TEST(Anthropic, ThinksOnlyWhereTheLastReplyHasBegunWithAThought) {
  const Json thought = {{"type", "thinking"}, {"thinking", "hm"}, {"signature", "s"}};
  const Json call = {{"type", "tool_use"}, {"id", "a"}, {"name", "look"}, {"input", JsonObject()}};
  const Json result = {{"type", "tool_result"}, {"tool_use_id", "a"}, {"content", "one"}};
  const Json words = {{"type", "text"}, {"text", "Go on"}};
  struct Case {
    JsonArray reply, last;
    const char* thinking;
    bool thinks;
  };
  // In order: the reply opens with a thought, so the budget stays; it opens with a call, so the
  // budget goes; the same with words behind the result, as one result anywhere in the last message
  // is enough; adaptive thinking is left alone; and without a result of a tool it doesn't matter
  // how the reply begins.
  const Case kCases[] = {{{thought, call}, {result}, "enabled", true},
                         {{call}, {result}, "enabled", false},
                         {{call}, {result, words}, "enabled", false},
                         {{call}, {result}, "adaptive", true},
                         {{words}, {words}, "enabled", true}};
  for (const Case& it : kCases) {
    JsonObject body = {{"thinking", {{"type", it.thinking}, {"budget_tokens", 1024}}},
                       {"messages", JsonArray{{{"role", "user"}, {"content", JsonArray{words}}},
                                              {{"role", "assistant"}, {"content", it.reply}},
                                              {{"role", "user"}, {"content", it.last}}}}};
    // Changes the body in place, so it is enough to look whether the member is still there.
    kAnthropic.settle(body);
    EXPECT_EQ(body.find("thinking") != nullptr, it.thinks) << write_json(body);
  }
}

// As other services have said it, which take more.
TEST(Anthropic, SendsNothingThatTheServiceRefuses) {
  // The second message is blank throughout and vanishes, which makes three messages of four. The
  // third loses its blank text and keeps two calls, which share one id with a dot and a colon in
  // it.
  const WireItems input = items(R"([
    {"role":"user","content":[{"type":"text","text":"Hi"}]},
    {"role":"assistant","content":[{"type":"text","text":"\n\n"}]},
    {"role":"assistant","content":[{"type":"text","text":" "},
      {"type":"tool_use","id":"functions.Read:0","name":"Read","input":{}},
      {"type":"tool_use","id":"functions.Read:0","name":"Read","input":{}}]},
    {"role":"user","content":[
      {"type":"tool_result","tool_use_id":"functions.Read:0","content":"one"},
      {"type":"tool_result","tool_use_id":"functions.Read:0","content":"two"}]}])");
  const Json body = kAnthropic.body({.config = {}, .input = input, .tools = {}});
  const JsonArray& messages = *body["messages"].array();
  ASSERT_EQ(messages.size(), 3u);
  const JsonArray& calls = *messages[1]["content"].array();
  const JsonArray& results = *messages[2]["content"].array();
  ASSERT_EQ(calls.size(), 2u);
  // The first result has to follow the first call and the second the second, although all four ids
  // were equal. The new ids must also differ from each other, or nobody could tell which result
  // belongs to which call.
  for (std::size_t i = 0; i < 2; ++i) {
    const auto id = calls[i]["id"].text().value();
    EXPECT_EQ(id.find_first_of(".:"), id.npos) << id;
    EXPECT_EQ(results[i]["tool_use_id"], calls[i]["id"]);
  }
  EXPECT_NE(calls[0]["id"], calls[1]["id"]);
}

TEST(WireServices, SendNoBlankSystemPrompt) {
  for (const auto kind :
       {ProviderKind::anthropic, ProviderKind::openai_chat, ProviderKind::gemini}) {
    const WireService& service = wire_service(kind);
    const WireItems input = {service.user_message(items(R"([{"type":"input_text","text":"a"}])"))};
    EngineSettings config;
    config.model = "mistral-small";  // what it is sent depends on what stands before
    // No instructions are given. The search goes through the whole written body, so it finds a
    // member as well as a role of that name, and the user's text "a" can't match by chance.
    const std::string sent =
        write_json(service.body({.config = config, .input = input, .tools = {}}));
    EXPECT_EQ(sent.find("system"), sent.npos) << sent;
  }
}

// Nine messages take turns, with the user at even places and replies at odd ones. No two user
// messages are neighbours, so nothing is joined and a place in the body is the same as in the
// input.
TEST(Anthropic, KeepsThePlacesOfTheCacheInALongConversation) {
  WireItems input;
  for (int i = 0; i < 9; ++i) {
    const Json text = {{"type", "text"}, {"text", "x"}};
    input.push_back({{"role", i % 2 ? "assistant" : "user"}, {"content", JsonArray{text}}});
  }
  const auto marked = [&](const std::vector<std::size_t>& settled) {
    std::vector<std::size_t> all;
    const Json body =
        kAnthropic.body({.config = {}, .input = input, .tools = {}, .settled = settled});
    for (std::size_t i = 0; i < input.size(); ++i) {
      const Json& content = (*body["messages"].array())[i]["content"];
      // Each message has a single block, so looking at the last one misses no mark.
      if (content.array()->back().find("cache_control")) all.push_back(i);
    }
    return all;
  };
  // Nothing stands before place 0, so it sets no mark, and without one the end isn't marked
  // either. The replies at 7, 5 and 3 then mark 6, 4 and 2, which uses up the three marks before
  // the reply at 1 has its turn.
  EXPECT_EQ(marked({0}), (std::vector<std::size_t>{2, 4, 6}));
  // Both places go back to the reply at 3 and mean item 2, which counts once. The end at 8 is the
  // second mark, and the reply at 7 gives the third to 6.
  EXPECT_EQ(marked({4, 4}), (std::vector<std::size_t>{2, 6, 8}));
  // Place 2 goes back to the reply at 1 and marks 0; place 5 is a reply itself and marks 4. With
  // the end at 8 all three are spent, so no reply adds another.
  EXPECT_EQ(marked({2, 5}), (std::vector<std::size_t>{0, 4, 8}));
}

TEST(Anthropic, TellsNotesTheWayOfEachModel) {
  WireItems newer = {kAnthropic.user_message({{{"type", "input_text"}, {"text", "Hi"}}})};
  WireItems older = newer;
  // For the newer model the second note grows the system item that the first one made, so two
  // items are left. For the older one each note becomes an item of its own, which makes three.
  for (const char* note : {"one", "two"}) {
    kAnthropic.append_note(newer, "claude-opus-5", note);
    kAnthropic.append_note(older, "claude-sonnet-4-5", note);
  }
  ASSERT_EQ(newer.size(), 2u);
  EXPECT_EQ(newer[1], parse_json(R"({"role":"system","content":"one\ntwo"})"));
  EXPECT_EQ(older.size(), 3u);

  // What isn't followed by the model has to be said by the user.
  newer.push_back(newer[0]);
  EngineSettings config;
  config.model = "claude-opus-5";
  const Json body = kAnthropic.body({.config = config, .input = newer, .tools = {}});
  // The system item now has a user message behind it, so it changes its role, and three user items
  // in a row join into one. Its plain text becomes a text block on the way, since the joined
  // content is a list.
  EXPECT_EQ(body["messages"], parse_json(R"([{"role":"user","content":[{"type":"text","text":"Hi"},
    {"type":"text","text":"one\ntwo"},{"type":"text","text":"Hi"}]}])"));
}

TEST(ClaudeModels, ThinkAsHardAsTheyCan) {
  struct Case {
    const char* model;
    const char* configured;
    std::optional<std::string_view> effort;
  };
  // Vendor, team, case and surrounding blanks make no difference. An effort that a model lacks is
  // moved to one it has: xhigh becomes high for Opus 4.6, which does take max, and minimal becomes
  // low. Nothing comes back for "none" or for Opus 4.5, and then the request leaves thinking out.
  constexpr Case kCases[] = {
      {"claude-opus-4-8", "xhigh", "xhigh"},    {"vendor/Claude-Opus-4-6@team", " XHigh ", "high"},
      {"claude-opus-4-6", "max", "max"},        {"claude-sonnet-4-6", "max", "high"},
      {"claude-opus-6", "minimal", "low"},      {"claude-opus-4-7", "none", std::nullopt},
      {"claude-opus-4-5", "high", std::nullopt}};
  for (const Case& it : kCases) {
    EXPECT_EQ(thinking_effort(it.model, it.configured), it.effort) << it.model;
  }
  // Neither a region in front nor a date behind keeps the model from being recognised.
  EXPECT_EQ(usual_output_limit("us.anthropic.claude-sonnet-4-5-20250929"), 64'000u);
  EXPECT_EQ(usual_output_limit("claude-opus-4-6"), 128'000u);
}

// Both arguments go into the event as raw JSON, so the place has to be written as a number and the
// delta as an object. The same holds for the two helpers below.
std::string delta(const std::string& place, const std::string& delta) {
  return R"({"type":"content_block_delta","index":)" + place + R"(,"delta":)" + delta + "}";
}
std::string start(const std::string& place, const std::string& block) {
  return R"({"type":"content_block_start","index":)" + place + R"(,"content_block":)" + block + "}";
}
std::string stop(const std::string& place) {
  return R"({"type":"content_block_stop","index":)" + place + "}";
}
constexpr const char* kStopped = R"({"type":"message_stop"})";

TEST(AnthropicStream, PutsAMessageTogether) {
  std::string heard;
  const ModelReply reply = read_stream(
      kAnthropic,
      {R"({"type":"message_start","message":{"model":"m","usage":{"input_tokens":10,
           "cache_read_input_tokens":100,"output_tokens":1,
           "cache_creation":{"ephemeral_5m_input_tokens":3,"ephemeral_1h_input_tokens":4}}}})",
       start("0", R"({"type":"thinking","thinking":"","signature":""})"),
       delta("0", R"({"type":"thinking_delta","thinking":"h"})"),
       delta("0", R"({"type":"thinking_delta","thinking":"m"})"),
       delta("0", R"({"type":"signature_delta","signature":"s"})"), stop("0"), R"({"type":"ping"})",
       start("1", R"({"type":"text","text":""})"),
       delta("1", R"({"type":"text_delta","text":"Hel"})"),
       delta("1", R"({"type":"text_delta","text":"lo"})"), stop("1"),
       start("2", R"({"type":"tool_use","id":"a","name":"f","input":{}})"),
       delta("2", R"({"type":"input_json_delta","partial_json":"{\"x\""})"),
       delta("2", R"({"type":"input_json_delta","partial_json":":1}"})"), stop("2"),
       R"({"type":"message_delta","delta":{"stop_reason":"tool_use"},"usage":{"output_tokens":20}})",
       R"({"type":"message_delta","usage":{"cache_read_input_tokens":null,
           "input_tokens":0}})",
       kStopped},
      &heard);
  EXPECT_EQ(heard, "…hm…Hello..");
  // The pieces of the tool's input are no JSON by themselves. Joined they give {"x":1}, which
  // takes the place of the empty object from the start of the block. The ping between the blocks
  // leaves no trace.
  EXPECT_EQ(reply.output, parse_json(R"([{"type":"thinking","thinking":"hm","signature":"s"},
    {"type":"text","text":"Hello"},{"type":"tool_use","id":"a","name":"f","input":{"x":1}}])"));
  // Tokens read from and written to the cache count as input: 10 + 100 + 3 + 4 = 117. The later
  // output count of 20 replaces the first 1, which gives 137 in total. The null and the 0 in the
  // last message_delta must not wipe out what was told before.
  EXPECT_EQ(reply.usage->input_tokens, 117u);
  EXPECT_EQ(reply.usage->cached_tokens, 100u);
  EXPECT_EQ(reply.usage->cache_write_tokens, 7u);
  EXPECT_EQ(reply.usage->total_tokens, 137u);
}

TEST(AnthropicStream, TakesOnlyAWholeReply) {
  const std::string tool = start("0", R"({"type":"tool_use","id":"a","name":"f","input":{}})");
  const std::string half = delta("0", R"({"type":"input_json_delta","partial_json":"{"})");
  const std::string end = R"({"type":"message_delta","delta":{"stop_reason":"end_turn"}})";
  struct Case {
    std::vector<std::string> events;
    std::string output;  // or the failure
  };
  // In the first case the tool's input is broken JSON, but the block and the message were closed,
  // so the reply counts as whole and keeps the input as the text it was. The others break the
  // order of events: a block left open at the end, one begun twice, a piece without a block or
  // without its text, and an end that lacks message_stop or the reason for stopping.
  const Case kCases[] = {
      {{tool, half, stop("0"), end, kStopped},
       R"([{"id":"a","input":"{","name":"f","type":"tool_use"}])"},
      {{tool, half, end, kStopped}, "message_stop before tool argument block was closed"},
      {{tool, tool}, "duplicate content block start"},
      {{half}, "tool argument delta without an open tool_use block"},
      {{tool, delta("0", R"({"type":"input_json_delta"})")},
       "invalid tool input_json_delta: missing string fragment"},
      {{end}, "stream ended before message_stop"},
      {{kStopped}, "the stream ended before message_stop (no stop_reason)"},
  };
  for (const Case& it : kCases) EXPECT_EQ(output_or_failure(kAnthropic, it.events), it.output);
}

// Histories may name images by their paths.
TEST(Anthropic, SendsLocalImagesOrSaysWhyNot) {
  const TemporaryDirectory files;
  // 8 bytes of PNG signature and 16 zeros make 24, which is within the limit of 50 set below. With
  // 100 bytes more large.png has 124 and exceeds it.
  const std::string png = "\x89PNG\r\n\x1a\n" + std::string(16, '\0');
  // Each stream is a temporary that closes at the end of its statement, so the files are complete
  // before anything reads them.
  std::ofstream(files / "a.png") << png;
  std::ofstream(files / "large.png") << png << std::string(100, 'x');
  std::ofstream(files / "a.txt") << "text";
  EngineSettings config;
  config.workdir = files.path().string();
  config.image_max_bytes = 50;
  // Puts the image inside the result of a tool, one level deeper than the blocks of the message,
  // and returns what has become of it: an image with a source or a text with the reason. It is
  // returned as a copy, since body ends with the call.
  const auto sent = [&](const Json& path) {
    const Json image = {{"type", "image"}, {"path", path}};
    const Json result = {
        {"type", "tool_result"}, {"tool_use_id", "a"}, {"content", JsonArray{image}}};
    const WireItems input = {{{"role", "user"}, {"content", JsonArray{result}}}};
    const Json body = kAnthropic.body({.config = config, .input = input, .tools = {}});
    const Json& block = body["messages"].array()->front()["content"].array()->front();
    return block["content"].array()->front();
  };
  EXPECT_EQ(sent("a.png")["source"]["media_type"], "image/png");
  const std::string folder = "'" + config.workdir.text + "/";
  // A relative path is reported with the working directory in front, an absolute one as it stands.
  // /dev/zero exists on Linux but is a device, so it is refused like a file that is missing.
  const std::pair<Json, std::string> kRefused[] = {
      {nullptr, "missing or invalid source and no local image path."},
      {"none.png", folder + "none.png' does not exist or is not a regular file."},
      {"/dev/zero", "'/dev/zero' does not exist or is not a regular file."},
      {"large.png", folder + "large.png' is too large."},
      {"a.txt", folder + "a.txt' is not a supported PNG, JPEG, GIF or WEBP image."}};
  for (const auto& [path, reason] : kRefused) {
    EXPECT_EQ(sent(path)["text"], "[harness] image not sent: " + reason);
  }

  // An agent on another machine means the file there.
  config.workdir.is_remote = true;
  // The same a.png was sent above. The lambda holds config by reference, so it sees the change,
  // and now even the full path of the existing file is refused.
  for (const std::string& path : {std::string("a.png"), (files / "a.png").string()}) {
    EXPECT_EQ(sent(path)["text"], "[harness] image not sent: the image is on another machine.");
  }
}

}  // namespace
}  // namespace brask
