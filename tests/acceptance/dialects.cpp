/*
 * Writes one and the same ModelSays as a scripted event stream in four wire formats, and lists the
 * four writers in kDialects beside the provider name, the base path and the error for a
 * conversation that is too long. Each writer sends the thought first, then the pieces of text,
 * then the calls, and reports the tokens on the way or at the end. A reply that breaks off does so
 * between text and calls, so calls given with `breaks_off` aren't written. A test can thus expect
 * the same outcome from each format.
 */
#include "dialects.h"

namespace brask {

namespace {

// So that the client has read what was said when the connection breaks.
constexpr auto kRead = std::chrono::milliseconds(100);

// The second newline makes the blank line that ends a server-sent event; without it the client
// would take the next chunk for more of the same event.
std::string event(const Json& data) { return "data: " + write_json(data) + "\n\n"; }

ScriptedReply say_in_chat(const ModelSays& said) {
  ScriptedReply reply = event_stream();
  if (!said.thought.empty()) reply.delta({{"reasoning_content", said.thought}});
  for (const std::string& text : said.text) reply.delta({{"content", text}});
  if (said.breaks_off) return reply.pause(kRead).reset();
  // Each call goes whole into a delta of its own, told apart by its index. The arguments are a
  // string that holds JSON, not an object.
  for (std::size_t i = 0; i < said.calls.size(); ++i) {
    const auto& [id, name, arguments] = said.calls[i];
    const Json function = {{"name", name}, {"arguments", write_json(arguments)}};
    const Json call = {{"index", i}, {"id", id}, {"type", "function"}, {"function", function}};
    reply.delta({{"tool_calls", JsonArray{call}}});
  }
  const Json usage = {{"prompt_tokens", said.input_tokens}, {"completion_tokens", 5}};
  // The reason follows from the calls: "stop" without any, "tool_calls" with at least one.
  return reply.finish(said.calls.empty() ? "stop" : "tool_calls", usage).end();
}

ScriptedReply say_in_responses(const ModelSays& said) {
  ScriptedReply reply = event_stream();
  // Index of the output item being written. It moves on only when an item is done: with a thought,
  // the message is 1 and the first call 2; without one, the message is 0.
  std::uint64_t place = 0;
  const auto tell = [&](const char* type, Json data) {
    data.set("type", type);
    data.set("output_index", place);
    reply.chunk(event(data));
  };
  if (!said.thought.empty()) {
    tell("response.output_item.added", {{"item", {{"type", "reasoning"}}}});
    tell("response.reasoning_summary_part.added", {});
    tell("response.reasoning_summary_text.delta", {{"delta", said.thought}});
    tell("response.reasoning_summary_part.done", {});
    const Json summary = {{"type", "summary_text"}, {"text", said.thought}};
    // The finished item repeats the thought that went out as a delta, so a client that added up
    // both would have it twice.
    tell("response.output_item.done", {{"item",
                                        {{"type", "reasoning"},
                                         {"id", "rs_1"},
                                         {"summary", JsonArray{summary}},
                                         {"encrypted_content", "sealed"}}}});
    ++place;
  }
  // Gathers the pieces, since the finished message repeats them as one text: "Hel" and "lo" come
  // again as "Hello".
  std::string whole;
  for (const std::string& text : said.text) {
    whole += text;
    tell("response.output_text.delta", {{"delta", text}});
  }
  // Comes before the message is done, so the client is left with deltas and no finished item.
  if (said.breaks_off) return reply.pause(kRead).reset();
  if (!whole.empty()) {
    const Json text = {{"type", "output_text"}, {"text", whole}, {"annotations", JsonArray()}};
    tell("response.output_item.done", {{"item",
                                        {{"type", "message"},
                                         {"id", "msg_1"},
                                         {"role", "assistant"},
                                         {"status", "completed"},
                                         {"content", JsonArray{text}}}}});
    ++place;
  }
  for (const auto& [id, name, arguments] : said.calls) {
    // The item and the call have different ids: "call_1" gives the item "fc_call_1". The call is
    // announced without arguments, which are added below for the finished item.
    Json call = {{"type", "function_call"}, {"id", "fc_" + id}, {"call_id", id}, {"name", name}};
    tell("response.output_item.added", {{"item", call}});
    tell("response.function_call_arguments.delta", {{"delta", write_json(arguments)}});
    tell("response.function_call_arguments.done", {});
    call.set("arguments", write_json(arguments));
    call.set("status", "completed");
    tell("response.output_item.done", {{"item", call}});
    ++place;
  }
  const Json usage = {{"input_tokens", said.input_tokens}, {"output_tokens", 5}};
  tell("response.completed", {{"response", {{"status", "completed"}, {"usage", usage}}}});
  return reply.end();
}

ScriptedReply say_in_messages(const ModelSays& said) {
  ScriptedReply reply = event_stream();
  // The type stands twice, in the event line and in the data, and both come from the one argument.
  const auto tell = [&](const char* type, Json data) {
    data.set("type", type);
    reply.chunk("event: " + std::string(type) + "\n" + event(data));
  };
  std::uint64_t place = 0;
  // Writes a block from start to stop. `place` rises with the stop, so each block's deltas carry
  // the index of its start.
  const auto add_block = [&](const Json& block, const std::vector<Json>& deltas) {
    tell("content_block_start", {{"index", place}, {"content_block", block}});
    for (const Json& delta : deltas) {
      tell("content_block_delta", {{"index", place}, {"delta", delta}});
    }
    // In a reply that breaks off the text block stays open, while a thought before it is still
    // closed. `place` then stays too, which is harmless as no block follows.
    const bool is_half = said.breaks_off && block["type"] == "text";
    if (!is_half) tell("content_block_stop", {{"index", place++}});
  };
  const Json usage = {{"input_tokens", said.input_tokens}, {"output_tokens", 1}};
  // The input tokens are told here, with 1 as a first count for the output; message_delta gives
  // the final 5.
  tell("message_start", {{"message", {{"model", "stand-in"}, {"usage", usage}}}});
  if (!said.thought.empty()) {
    add_block({{"type", "thinking"}, {"thinking", ""}, {"signature", ""}},
              {{{"type", "thinking_delta"}, {"thinking", said.thought}},
               {{"type", "signature_delta"}, {"signature", "proof"}}});
  }
  if (!said.text.empty()) {
    std::vector<Json> deltas;
    for (const std::string& text : said.text) {
      deltas.push_back({{"type", "text_delta"}, {"text", text}});
    }
    add_block({{"type", "text"}, {"text", ""}}, deltas);
  }
  if (said.breaks_off) return reply.pause(kRead).reset();
  for (const auto& [id, name, arguments] : said.calls) {
    // Cut behind the first character, so that neither part is JSON by itself and the client has to
    // join them: {"path":"a.txt"} comes as { and "path":"a.txt"}. An empty object still gives two
    // parts, { and }.
    const std::string input = write_json(arguments);
    add_block({{"type", "tool_use"}, {"id", id}, {"name", name}, {"input", JsonObject()}},
              {{{"type", "input_json_delta"}, {"partial_json", input.substr(0, 1)}},
               {{"type", "input_json_delta"}, {"partial_json", input.substr(1)}}});
  }
  tell("message_delta", {{"delta", {{"stop_reason", said.calls.empty() ? "end_turn" : "tool_use"}}},
                         {"usage", {{"output_tokens", 5}}}});
  tell("message_stop", JsonObject());
  return reply.end();
}

ScriptedReply say_in_contents(const ModelSays& said) {
  ScriptedReply reply = event_stream();
  // Each chunk is a complete answer with the same usage in it, so a client must take the last
  // count and not the sum. Only the closing chunk has a reason.
  const auto tell = [&](const JsonArray& parts, const char* reason = nullptr) {
    Json candidate = {{"content", {{"role", "model"}, {"parts", parts}}}};
    if (reason) candidate.set("finishReason", reason);
    const Json usage = {{"promptTokenCount", said.input_tokens}, {"candidatesTokenCount", 5}};
    reply.chunk(event({{"candidates", JsonArray{candidate}}, {"usageMetadata", usage}}));
  };
  if (!said.thought.empty()) tell({{{"text", said.thought}, {"thought", true}}});
  for (const std::string& text : said.text) tell({{{"text", text}}});
  if (said.breaks_off) return reply.pause(kRead).reset();
  for (const auto& [id, name, arguments] : said.calls) {
    // Here the arguments are an object, not a string, and the call comes in one piece.
    tell({{{"functionCall", {{"name", name}, {"args", arguments}, {"id", id}}},
           {"thoughtSignature", "proof"}}});
  }
  // The reason is STOP even after calls, unlike in the other three formats, so only the parts tell
  // that there are calls.
  tell({}, "STOP");
  return reply.end();
}

}  // namespace

// The order matters to the test: it reads the stored history through the first entry and measures
// the other three against that entry's play. `too_long` has to be valid JSON, as the test parses
// it before it is sent.
const std::array<Dialect, 4> kDialects = {{
    {"openai", "/v1", say_in_chat,
     R"({"error":{"message":"This model's maximum context length is 8192 tokens",)"
     R"("type":"invalid_request_error","code":"context_length_exceeded"}})"},
    {"openai-responses", "/v1", say_in_responses,
     R"({"error":{"message":"Your input exceeds the context window of this model",)"
     R"("type":"invalid_request_error","code":"context_length_exceeded"}})"},
    {"anthropic", "", say_in_messages,
     R"({"type":"error","error":{"type":"invalid_request_error",)"
     R"("message":"prompt is too long: 210000 tokens > 200000 maximum"}})"},
    {"gemini", "", say_in_contents,
     R"({"error":{"code":400,"status":"INVALID_ARGUMENT",)"
     R"("message":"The input token count (1100000) exceeds the maximum number of tokens allowed"}})"},
}};

// All four models live on the one server and differ in provider and base path only. The id lets a
// turn choose its dialect by the provider's name.
Json Dialect::model(const ModelServer& server) const {
  return {{"id", provider},           {"provider", provider},
          {"model_name", "stand-in"}, {"base_url", server.url(base)},
          {"api_key", "secret-key"},  {"context_window", 128'000},
          {"enabled", true}};
}

}  // namespace brask
