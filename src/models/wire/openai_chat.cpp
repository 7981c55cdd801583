// OpenAiChat: the Chat Completions format, which most model services speak.
//
// A conversation is a list of messages, each with a "role". What is made of it for a request
// differs from vendor to vendor; the conversation itself stays the same.
#include <algorithm>

#include "base/net/url.h"
#include "models/engine_settings.h"
#include "models/wire/attempt_error.h"
#include "models/wire/chat_reply.h"
#include "models/wire/chat_request.h"
#include "models/wire/endpoint.h"
#include "models/wire/rejected_member.h"
#include "models/wire/tool_call.h"
#include "models/wire/wire_items.h"
#include "models/wire/wire_service.h"

namespace brask {

namespace {

Json user_part(const Json& part) {
  // The address moves one level down, into an object of its own. Any other part becomes text, and
  // one without text an empty text, so no part is dropped.
  if (part["type"] == "input_image") {
    return {{"type", "image_url"}, {"image_url", {{"url", part["image_url"]}}}};
  }
  return {{"type", "text"}, {"text", part["text"].text().value_or("")}};
}

class OpenAiChat final : public WireService {
 public:
  Json user_message(const std::vector<Json>& parts) const override {
    // Text alone goes as one plain string, and the list of parts is used only when something else
    // is among them. No parts at all also count as text and give an empty string.
    const bool text_only =
        std::ranges::all_of(parts, [](const Json& part) { return part["type"] == "input_text"; });
    if (!text_only) {
      JsonArray content;
      std::ranges::transform(parts, std::back_inserter(content), user_part);
      return {{"role", "user"}, {"content", std::move(content)}};
    }
    std::string content;
    bool first = true;
    for (const Json& part : parts) {
      const auto text = part["text"].text();
      if (!text) continue;
      // The gap stands between texts only: "a" and "b" give "a\n\nb", and a part without text adds
      // no gap.
      if (!std::exchange(first, false)) content += "\n\n";
      content += *text;
    }
    return {{"role", "user"}, {"content", content}};
  }

  Json tool_result(std::string_view call_id, std::string_view output) const override {
    return {{"role", "tool"}, {"tool_call_id", call_id}, {"content", output}};
  }

  void append_note(WireItems& items, std::string_view, std::string_view text) const override {
    // A note is sent as one more user message; the second argument isn't used.
    items.push_back({{"role", "user"}, {"content", text}});
  }

  ReplyDigest digest(const ModelReply& reply, bool keep_reasoning) const override {
    JsonObject message = {{"role", "assistant"}, {"content", ""}};
    // Works on a copy, so that leaving out the reasoning and mending calls don't touch the reply.
    // Output that isn't an object gives an empty assistant message.
    if (const JsonObject* output = reply.output.object()) message = *output;
    if (!keep_reasoning) {
      for (const char* name : {"reasoning_content", "reasoning", "reasoning_details"}) {
        message.erase(name);
      }
    }
    ReplyDigest digest;
    if (const Json* content = message.find("content")) digest.text = text_of_content(*content);
    Json* const calls = message.find("tool_calls");
    if (calls && calls->array()) {
      // Each call is read into the digest and then written back into the message, so that what is
      // carried out and what the next request shows are the same.
      for (Json& call : *calls->array()) {
        const Json& function = std::as_const(call)["function"];
        digest.calls.push_back(extract_tool_call(std::as_const(call)["id"].text().value_or(""),
                                                 function["name"].text().value_or(""),
                                                 arguments_in(function), reply));
        // What is malformed would be refused by the service, too.
        if (digest.calls.back().refusal && call.object()) {
          // The id comes from the digest, so that a result sent for this call names an id which
          // the message contains. The arguments become an empty object, as the malformed ones
          // can't be sent.
          call.set("id", digest.calls.back().id);
          call.set("function",
                   {{"name", shown_tool_name(digest.calls.back().name)}, {"arguments", "{}"}});
        } else if (call.object()) {
          call.member("function").set("arguments", digest.calls.back().arguments);
        }
      }
    }
    // The message is moved last, because `calls` points into it.
    digest.items.push_back(std::move(message));
    return digest;
  }

  std::string endpoint(const EngineSettings& config) const override {
    if (config.address().empty()) {
      // Has the form of a service's own error, {"error": {"message": ...}}, which readable_refusal
      // takes apart. Trying again can't help until the settings change.
      const Json error = {
          {"message", "the model has no base_url, such as https://openrouter.ai/api/v1"}};
      throw AttemptError(AttemptError::Retry::never, 400, write_json({{"error", error}}));
    }
    return resolve_endpoint(config, "/chat/completions");
  }

  HttpHeaders headers(const EngineSettings&,
                      const std::optional<std::string>& api_key) const override {
    return bearer(api_key);
  }

  std::optional<std::string> session_header(const EngineSettings&,
                                            const std::string& endpoint) const override {
    const std::string host = url_host(endpoint).value_or("");
    // The dot before the name matters: a subdomain passes, but a host that merely ends in the same
    // letters doesn't. An endpoint without a readable host gets no session header.
    if (host != "openrouter.ai" && !host.ends_with(".openrouter.ai")) return std::nullopt;
    return "x-session-id";
  }

  Json body(const ModelRequest& request) const override { return chat_request(request); }

  std::optional<std::string> rejected_member(std::string_view error) const override {
    return rejected_optional_member(error);
  }

  ModelReply read(const Json& reply) const override { return read_chat_reply(reply); }

  std::unique_ptr<StreamedReply> open_stream(StreamWatchdog& watchdog,
                                             const EventSink& on_event) const override {
    return std::make_unique<StreamedChatReply>(watchdog, on_event);
  }

  std::string_view conversation_member() const override { return "messages"; }
};

}  // namespace

const WireService& openai_chat_service() {
  // The class has no fields, so one object serves all requests; it is made on the first call.
  static const OpenAiChat service;
  return service;
}

}  // namespace brask
