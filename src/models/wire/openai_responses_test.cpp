/*
 * Checks the Responses wire service from the reply to the next request. Whole replies and streamed
 * events are read into a list of output items; digesting that list yields text, calls and the
 * items to send back, and pairing fills in missing results before the body is built. The stream
 * tests centre on one rule: a call may run just when its arguments are known to be complete and
 * its own. The remaining tests cover the size limit, the words of a refusal and the codes of
 * reported errors.
 */
#include <gtest/gtest.h>

#include "models/engine_settings.h"
#include "models/wire/refusal_words.h"
#include "models/wire/reply_size.h"
#include "models/wire/test_stream.h"
#include "models/wire/wire_items.h"

namespace brask {
namespace {

// Shared by all tests below, which keep their settings, conversations and open streams to
// themselves.
const WireService& kResponses = wire_service(ProviderKind::openai_responses);

WireItems items(std::string_view text) { return *parse_json(text).array(); }

TEST(OpenAiResponses, SendsAConversationWithCallsAndThoughts) {
  // Each item has a purpose. Thought r1 is sealed and may go back, while r2 is not and must drop
  // out. Call f1 is good, f2 has cut arguments, and f3 has whole arguments but is still in
  // progress.
  const ModelReply reply = kResponses.read(parse_json(R"({"status":"completed","output":[
    {"type":"reasoning","id":"r1","summary":[],"encrypted_content":"sealed","status":null},
    {"type":"reasoning","id":"r2","summary":[]},
    {"type":"message","id":"m","status":"completed","role":"assistant",
     "content":[{"type":"output_text","text":"Hi","annotations":[]}]},
    {"type":"function_call","id":"f1","call_id":"a","name":"look","arguments":"{\"x\":1}"},
    {"type":"function_call","id":"f2","call_id":"b","name":"look","arguments":"{\"x\""},
    {"type":"function_call","id":"f3","call_id":"c","name":"look","arguments":"{}",
     "status":"in_progress"}]})"));
  const ReplyDigest digest = kResponses.digest(reply, true);
  EXPECT_EQ(digest.text, "Hi");
  ASSERT_EQ(digest.calls.size(), 3u);
  EXPECT_EQ(digest.calls[0].arguments, R"({"x":1})");
  EXPECT_FALSE(digest.calls[0].refusal);
  // Both are refused for different reasons: b because its arguments do not parse, c because its
  // status says that it was not finished.
  EXPECT_TRUE(digest.calls[1].refusal && digest.calls[2].refusal);

  WireItems input = {kResponses.user_message(items(R"([{"type":"input_text","text":"What?"}])"))};
  input.insert(input.end(), digest.items.begin(), digest.items.end());
  // Just b gets a real result, which leaves a and c for pairing to answer. That explains the 2
  // below, and the 0 when it is run again.
  input.push_back(kResponses.tool_result("b", "nothing"));
  EXPECT_EQ(kResponses.pair_calls(input, "interrupted"), 2u);
  EXPECT_EQ(kResponses.pair_calls(input, "interrupted"), 0u);
  // Another service before this one began anew with its ids.
  input.push_back(items(R"([{"type":"function_call","call_id":"a","name":"look"}])")[0]);
  // This result belongs to the second call named a. In the body both must be renamed to "a_2", or
  // the service would see two calls with one id.
  input.push_back(kResponses.tool_result("a", "again"));

  EngineSettings config;
  config.model = "gpt-5";
  // The blanks must be gone in the body, where the effort is "high".
  config.reasoning_effort = " high ";
  config.reasoning_summary = "auto";
  config.service_tier = "flex";
  config.request_extra = {{"stream", false}};
  const std::vector<Json> tools = items(R"([{"name":"look","parameters":{"type":"object"}}])");
  // The ids r1, m and f1 to f3 do not appear in the expected input, although digest keeps such
  // members. The session id serves as prompt_cache_key, since none is configured, and the tool
  // gains "strict":false.
  EXPECT_EQ(kResponses.body({.config = config,
                             .instructions = "Be brief",
                             .input = input,
                             .tools = tools,
                             .session_id = "s1"}),
            parse_json(R"({
    "model":"gpt-5","instructions":"Be brief","parallel_tool_calls":true,"store":false,
    "include":["reasoning.encrypted_content"],"stream":false,"prompt_cache_key":"s1",
    "reasoning":{"effort":"high","summary":"auto"},"service_tier":"flex",
    "tools":[{"type":"function","name":"look","parameters":{"type":"object"},"strict":false}],
    "input":[
      {"type":"message","role":"user","content":[{"type":"input_text","text":"What?"}]},
      {"type":"reasoning","summary":[],"encrypted_content":"sealed"},
      {"type":"message","role":"assistant",
       "content":[{"type":"output_text","text":"Hi","annotations":[]}]},
      {"type":"function_call","call_id":"a","name":"look","arguments":"{\"x\":1}"},
      {"type":"function_call","call_id":"b","name":"look","arguments":"{}"},
      {"type":"function_call","call_id":"c","name":"look","arguments":"{}"},
      {"type":"function_call_output","call_id":"b","output":"nothing"},
      {"type":"function_call_output","call_id":"a","output":"interrupted"},
      {"type":"function_call_output","call_id":"c","output":"interrupted"},
      {"type":"function_call","call_id":"a_2","name":"look"},
      {"type":"function_call_output","call_id":"a_2","output":"again"}]})"));
}

TEST(ResponsesStream, TakesOnlyAWholeReply) {
  const std::string call = R"({"type":"function_call","call_id":"a","name":"f","arguments":"{}"})";
  // Announces a call at place 1 without finishing it. Until a done event follows, the stream has a
  // call that must not be lost unnoticed.
  const auto added =
      R"({"type":"response.output_item.added","output_index":1,"item":)" + call + "}";
  // The place is text because it is pasted into the JSON as it stands.
  const auto done = [&](const std::string& place, const std::string& item) {
    return R"({"type":"response.output_item.done","output_index":)" + place + R"(,"item":)" + item +
           "}";
  };
  const auto completed = [](const std::string& response) {
    return R"({"type":"response.completed","response":)" + response + "}";
  };
  const std::string text = R"({"type":"message","content":[]})";
  const std::string delta = R"({"type":"response.output_text.delta","delta":"Hi"})";
  // The message expected where there were text deltas but no item was ever sent.
  const std::string kHi =
      write_json(JsonArray{assistant_message(ProviderKind::openai_responses, "Hi")});
  struct Case {
    std::vector<std::string> events;
    std::string output;  // or the failure
  };
  // Finished items are sorted by their place, so 1 before 0 still gives the text first. A terminal
  // response with output of its own replaces them; an empty one does not. If the end is missing
  // altogether, finished items or plain text are accepted, but an announced call that was never
  // finished makes the reply fail.
  const Case kCases[] = {
      {{added, done("1", call), done("0", text), completed(R"({"output":[]})")},
       "[" + std::string(R"({"content":[],"type":"message"})") +
           R"(,{"arguments":"{}","call_id":"a","name":"f","type":"function_call"}])"},
      {{done("0", text), completed(R"({"status":"completed","output":[{"type":"x"}]})")},
       R"([{"type":"x"}])"},
      {{added, done("0", text), completed("{}")},
       "terminal response omitted an unfinished function call"},
      {{done("0", text), completed(R"({"status":"in_progress"})")},
       "the API returned an unfinished JSON response"},
      {{done("0", text), completed("7")}, "invalid terminal response object"},
      {{added, done("0", text)}, "the stream ended before response.completed"},
      // Gateways leave out what others send at the end.
      {{done("0", text)}, R"([{"content":[],"type":"message"}])"},
      {{delta, completed("{}")}, kHi},
      {{delta}, kHi},
  };
  // Output and failure share one string, so a row fails if an error appears where output was
  // expected, or the other way round.
  for (const Case& it : kCases) EXPECT_EQ(output_or_failure(kResponses, it.events), it.output);
  // The type of the event decides, even though the response inside calls itself completed.
  EXPECT_TRUE(read_stream(kResponses, {done("0", text), R"({"type":"response.incomplete",
    "response":{"status":"completed"}})"})
                  .truncated);
}

// Nor with those of another one, whatever the service leaves out, and however it counts.
TEST(ResponsesStream, RunsNoCallWithoutItsArguments) {
  // Two different texts, so that a mix-up between calls would show in the result.
  const std::string a = R"({"a":1})", b = R"({"b":2})";
  // The arguments are taken as JSON and not as a string, so that a row can also pass null.
  const auto call = [](const std::string& id, const Json& arguments) {
    return Json{
        {"type", "function_call"}, {"call_id", id}, {"name", "f"}, {"arguments", arguments}};
  };
  // The name says under which member the payload goes, as it differs between deltas, items,
  // arguments and responses.
  const auto event = [](const std::string& type, int place, const char* name, const Json& value) {
    return write_json({{"type", "response." + type}, {"output_index", place}, {name, value}});
  };
  const auto streamed = [&](int place, const std::string& arguments) {
    return event("function_call_arguments.delta", place, "delta", arguments);
  };
  const auto ended = [&](int place, const Json& item) {
    return event("output_item.done", place, "item", item);
  };
  const auto completed = [&](const JsonArray& output) {
    return event("completed", 0, "response", {{"output", output}});
  };
  const std::string thought = ended(0, {{"type", "reasoning"}});
  struct Case {
    std::vector<std::string> events;
    std::string runs;
  };
  // Empty arguments mean "{}" just where no streamed text contradicts them. In the first row a
  // belongs to x, so y runs with "{}". In the second nothing says whose a is, so neither call
  // runs. In the third x repeats b, but a is left without an owner, so y does not run. In the last
  // row the streamed "{}" is itself what x needs.
  const Case kCases[] = {{{thought, streamed(1, a), ended(1, call("x", a)), ended(2, call("y", "")),
                           completed({call("x", a), call("y", "")})},
                          "x" + a + " y{} "},
                         {{thought, streamed(1, a), ended(1, call("x", nullptr)),
                           ended(2, call("y", "")), completed({call("x", ""), call("y", "")})},
                          ""},
                         {{streamed(0, a), streamed(0, b), ended(0, call("x", b)),
                           ended(1, call("y", "")), completed({})},
                          "x" + b + " "},
                         {{event("function_call_arguments.done", 0, "arguments", a),
                           ended(0, call("x", "")), completed({call("x", "")})},
                          ""},
                         {{ended(0, call("x", a)), completed({call("x", "")})}, ""},
                         {{streamed(0, "{}"), ended(0, call("x", "")), completed({})}, "x{} "}};
  for (const Case& it : kCases) {
    std::string runs;
    for (const auto& found : kResponses.digest(read_stream(kResponses, it.events), true).calls) {
      // Refused calls leave no trace in the string. An empty expectation therefore says that
      // nothing would be run, whether a call was refused or not found.
      if (!found.refusal) runs += found.id + found.arguments + " ";
    }
    EXPECT_EQ(runs, it.runs) << testing::PrintToString(it.events);
  }
}

TEST(ResponsesStream, TakesNoEndOfCalls) {
  // The settings, the sink and the watchdog are declared before the reply and so outlive it, as
  // locals are destroyed in reverse order.
  const EngineSettings config;
  const EventSink ignore = [](const StreamEvent&) {};
  StreamWatchdog watchdog(config, ignore);
  const auto reply = kResponses.open_stream(watchdog, ignore);
  // The first event fills the reply with text up to 65536 bytes below the limit, so that the loop
  // can reach it quickly.
  constexpr std::size_t kRoom = 64 * 1024;
  reply->take({{"type", "response.output_text.delta"},
               {"delta", std::string(ReplySize::kMost - kRoom, 'x')}});
  Json event = {{"type", "response.function_call_arguments.delta"}};
  // These events carry no text at all, just a new index each time. They must still use up room: a
  // limit that counted text alone would let the number of calls grow without end. The error has to
  // come within the 65536 rounds.
  EXPECT_THROW(
      for (std::size_t i = 0; i < kRoom; ++i) {
        event.set("output_index", i);
        reply->take(event);
      },
      AttemptError);
}

TEST(OpenAiResponses, TellsWhyTheModelRefuses) {
  // Wraps a single content part into a complete reply, so that the two checks differ in nothing
  // but that part.
  const auto words = [](const std::string& part) {
    return refusal_words(kResponses.read(parse_json(
        R"({"status":"completed","output":[{"type":"message","role":"assistant","content":[)" +
        part + "]}]}")));
  };
  EXPECT_EQ(words(R"({"type":"refusal","refusal":"I can't help with that"})"),
            "I can't help with that");
  // Ordinary text is no refusal and yields an empty string.
  EXPECT_EQ(words(R"({"type":"output_text","text":"Of course"})"), "");
}

TEST(OpenAiResponses, KnowsWhatTheServiceReports) {
  // The code is found in the event, in its error, in the error of the response, or in that of a
  // plain reply. The fourth row is still an error, but one without a code.
  const std::pair<const char*, std::optional<std::string>> kCases[] = {
      {R"({"type":"error","code":"rate_limit_exceeded","message":"m"})", "rate_limit_exceeded"},
      {R"({"type":"error","error":{"code":"server_error"}})", "server_error"},
      {R"({"type":"response.failed","response":{"error":{"code":"x"}}})", "x"},
      {R"({"type":"response.failed","response":{}})", std::nullopt},
      {R"({"status":"failed","error":{"code":"x"}})", "x"}};
  for (const auto& [event, code] : kCases) {
    const auto error = kResponses.error_in(parse_json(event));
    ASSERT_TRUE(error) << event;
    EXPECT_EQ(error->code, code) << event;
  }
  // An error member that is null, in the event or in its response, must not turn a completed reply
  // into a failure.
  EXPECT_FALSE(kResponses.error_in(
      parse_json(R"({"type":"response.completed","response":{"error":null},"error":null})")));
}

}  // namespace
}  // namespace brask
