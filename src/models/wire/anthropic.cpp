// Anthropic: the Messages format, in which a message is a list of blocks. Results of tools
// are blocks of the user's messages.
#include "base/json/elements.h"
#include "base/json/first_member.h"
#include "models/engine_settings.h"
#include "models/public_catalog/vendor_endpoints.h"
#include "models/wire/anthropic_reply.h"
#include "models/wire/anthropic_request.h"
#include "models/wire/claude_models.h"
#include "models/wire/endpoint.h"
#include "models/wire/image_part.h"
#include "models/wire/tool_call.h"
#include "models/wire/wire_items.h"
#include "models/wire/wire_service.h"

namespace brask {

namespace {

Json user_block(const Json& part) {
  // Whatever isn't an image is taken for text, and a part without one gives an empty text instead
  // of failing.
  if (part["type"] != "input_image") {
    return {{"type", "text"}, {"text", part["text"].text().value_or("")}};
  }
  const auto image = inline_image(part);
  if (!image) {
    return {{"type", "image"}, {"source", {{"type", "url"}, {"url", image_address(part)}}}};
  }
  return {
      {"type", "image"},
      {"source", {{"type", "base64"}, {"media_type", image->media_type}, {"data", image->data}}}};
}

// `call_id` has to be the id of a tool_use block in the assistant's message before it: the service
// pairs them by that.
Json result_block(std::string_view call_id, std::string_view output) {
  return {{"type", "tool_result"}, {"tool_use_id", call_id}, {"content", output}};
}

// Looks at the block's own members only, so nulls further down stay.
Json without_nulls(const Json& block) {
  if (!block.object()) return block;
  std::vector<JsonMember> members;
  for (const JsonMember& member : *block.object()) {
    if (!member.value.is_null()) members.push_back(member);
  }
  return JsonObject::of(std::move(members));
}

// Puts the engine's messages into the Messages format and turns replies into items for the next
// request. It has no fields, so one constant object can serve all configurations. What a stream
// gathers is held by the StreamedAnthropicMessage that open_stream makes for it.
class Anthropic final : public WireService {
 public:
  Json user_message(const std::vector<Json>& parts) const override {
    JsonArray blocks;
    for (const Json& part : parts) blocks.push_back(user_block(part));
    return {{"role", "user"}, {"content", std::move(blocks)}};
  }

  Json tool_result(std::string_view call_id, std::string_view output) const override {
    return {{"role", "user"}, {"content", JsonArray{result_block(call_id, output)}}};
  }

  void append_note(WireItems& items, std::string_view model, std::string_view text) const override {
    const bool as_system = takes_system_notes(model) && !items.empty();
    // For a model that takes no system notes, or with nothing before the note, this stays null.
    // Neither test below matches then, and the note goes in as a user message.
    const Json last = as_system ? items.back() : Json();
    if (const auto note = last["content"].text(); note && last["role"] == "system") {
      // Notes that follow each other grow into one system message, a line break between them.
      items.back().set("content", std::string(*note) + "\n" + std::string(text));
    } else if (last["role"] == "user") {
      // A new system message is added only right after one of the user. After an assistant's
      // message the note takes the user form.
      items.push_back({{"role", "system"}, {"content", text}});
    } else {
      items.push_back(user_message({text_part(text)}));
    }
  }

  std::size_t pair_calls(WireItems& items, std::string_view result) const override {
    // All the ids handed over are answered in one user message, with a block for each, and marked
    // as errors because `result` only stands in for a real output.
    return answer_calls(items, [&](const std::vector<std::string>& ids) -> WireItems {
      JsonArray blocks;
      for (const std::string& id : ids) {
        blocks.push_back(result_block(id, result));
        blocks.back().set("is_error", true);
      }
      return {{{"role", "user"}, {"content", std::move(blocks)}}};
    });
  }

  // Draws two things from one reply: the assistant message to send back later, and the text and
  // calls in it. Both have to agree on the ids of the calls.
  ReplyDigest digest(const ModelReply& reply, bool keep_reasoning) const override {
    ReplyDigest digest;
    JsonArray blocks;
    for (const Json& block : elements(reply.output)) {
      const Json& type = block["type"];
      if (!keep_reasoning && (type == "thinking" || type == "redacted_thinking")) continue;
      // The reference holds only for this round, since the next emplace_back may move the blocks.
      Json& kept = blocks.emplace_back(without_nulls(block));
      if (type == "text") digest.text += block["text"].text().value_or("");
      if (type != "tool_use") continue;
      const Json& input = block["input"];
      digest.calls.push_back(extract_tool_call(block["id"].text().value_or(""),
                                               block["name"].text().value_or(""),
                                               input.is_null() ? "" : write_json(input), reply));
      // The id and name are taken from the extracted call, not from the block, so that a result
      // given under that id finds its tool_use.
      kept.set("id", digest.calls.back().id);
      kept.set("name", shown_tool_name(digest.calls.back().name));
      // The input sent back has to be an object. One that stayed a text, because it couldn't be
      // parsed, is replaced by an empty object here, while the call above was made from the text.
      if (!input.object() || digest.calls.back().arguments == "{}") kept.set("input", JsonObject());
    }
    // A reply of which no block is kept adds no message, rather than one with empty content.
    if (!blocks.empty()) {
      digest.items.push_back({{"role", "assistant"}, {"content", std::move(blocks)}});
    }
    return digest;
  }

  std::string endpoint(const EngineSettings& config) const override {
    return resolve_endpoint(config, "/v1/messages");
  }

  HttpHeaders headers(const EngineSettings& config,
                      const std::optional<std::string>& api_key) const override {
    HttpHeaders headers = {{"anthropic-version", "2023-06-01"}};
    // The endpoint decides which of the two headers carries the key, never both. Without a key
    // neither is sent.
    if (api_key && takes_bearer_token(endpoint(config))) {
      headers.emplace_back("Authorization", "Bearer " + *api_key);
    } else if (api_key) {
      headers.emplace_back("x-api-key", *api_key);
    }
    return headers;
  }

  Json body(const ModelRequest& request) const override { return anthropic_request(request); }
  void settle(JsonObject& body) const override { leave_out_impossible_thinking(body); }

  std::optional<ReportedError> error_in(const Json& event) const override {
    // Either sign is enough: the type, or an error member that isn't null.
    if (event["type"] != "error" && event["error"].is_null()) return std::nullopt;
    // The details may stand in the error member or in the event itself. The message keeps the
    // whole event in both cases.
    const Json& error = event["error"].is_null() ? event : event["error"];
    return ReportedError{write_json(event),
                         std::optional<std::string>(first_member(error, {"type", "code"}).text())};
  }

  ModelReply read(const Json& reply) const override { return read_anthropic_message(reply); }

  std::unique_ptr<StreamedReply> open_stream(StreamWatchdog& watchdog,
                                             const EventSink& on_event) const override {
    return std::make_unique<StreamedAnthropicMessage>(watchdog, on_event);
  }

  std::string_view conversation_member() const override { return "messages"; }
};

}  // namespace

const WireService& anthropic_service() {
  // Made at the first call, once even when threads race for it, and kept to the end of the
  // program, so the reference stays good.
  static const Anthropic service;
  return service;
}

}  // namespace brask
