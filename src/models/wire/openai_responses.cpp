// OpenAiResponses: the Responses format, in which every call, result and thought of a
// conversation is an item of its own.
#include "models/engine_settings.h"
#include "models/wire/endpoint.h"
#include "models/wire/rejected_member.h"
#include "models/wire/responses_reply.h"
#include "models/wire/responses_request.h"
#include "models/wire/tool_call.h"
#include "models/wire/wire_items.h"
#include "models/wire/wire_service.h"

namespace brask {

namespace {

// Builds a new object from the listed members that the item has. A missing one is skipped, not
// filled with null, and whatever is not listed, such as a status, is left behind.
Json only(const Json& item, std::initializer_list<std::string_view> names) {
  JsonObject kept;
  for (const std::string_view name : names) {
    if (const Json* member = item.find(name)) kept.set(name, *member);
  }
  return kept;
}

// Calls and results form one unbroken run. Any other item ends it, which is the moment when
// pair_calls puts in the missing results.
bool is_call_or_result(const Json& item) {
  return item["type"] == "function_call" || item["type"] == "function_call_output";
}

// Has no data members and its methods are const, so one instance serves all conversations. What
// changes lives in the items, replies and streams that callers hold.
class OpenAiResponses final : public WireService {
 public:
  Json user_message(const std::vector<Json>& parts) const override {
    return {{"type", "message"}, {"role", "user"}, {"content", parts}};
  }

  Json tool_result(std::string_view call_id, std::string_view output) const override {
    return {{"type", "function_call_output"}, {"call_id", call_id}, {"output", output}};
  }

  // The model makes no difference here, hence the parameter without a name: a note is a developer
  // message whichever model it is for.
  void append_note(WireItems& items, std::string_view, std::string_view text) const override {
    const Json part = text_part(text);
    items.push_back({{"type", "message"}, {"role", "developer"}, {"content", JsonArray{part}}});
  }

  // A result stands behind all the calls that were made at once, and behind their results.
  std::size_t pair_calls(WireItems& items, std::string_view result) const override {
    // Has to come before the loop, which moves the items away. For each position it lists the ids
    // of calls that have no result.
    const auto unanswered = unanswered_calls(items);
    WireItems paired;
    std::vector<std::string> waiting;
    std::size_t added = 0;
    // Writes the results still owed and forgets them, so that no call is answered twice.
    const auto answer = [&] {
      for (const std::string& id : waiting) paired.push_back(tool_result(id, result));
      added += waiting.size();
      waiting.clear();
    };
    for (std::size_t i = 0; i < items.size(); ++i) {
      // Answers go in before the item that ends the run. Calls a, b, c with a result for b and
      // then a message become a, b, c, result b, result a, result c, message.
      if (!is_call_or_result(items[i])) answer();
      paired.push_back(std::move(items[i]));
      waiting.insert(waiting.end(), unanswered[i].begin(), unanswered[i].end());
    }
    // A run that reaches the end of the conversation has no item behind it to set this off.
    answer();
    items = std::move(paired);
    return added;
  }

  ReplyDigest digest(const ModelReply& reply, bool keep_reasoning) const override {
    ReplyDigest digest;
    if (!reply.output.array()) return digest;
    for (const Json& item : *reply.output.array()) {
      const Json& type = item["type"];
      if (type == "function_call") {
        // A call without a status counts as complete. With another one, such as "in_progress", it
        // is refused even if its arguments happen to parse.
        const bool is_whole = item["status"].text().value_or("completed") == "completed";
        digest.calls.push_back(extract_tool_call(item["call_id"].text().value_or(""),
                                                 item["name"].text().value_or(""),
                                                 arguments_in(item), reply, !is_whole));
        // Refers into the vector, so it may be used just until the next call is added.
        const ExtractedToolCall& call = digest.calls.back();
        Json kept = only(item, {"type", "id", "call_id", "name"});
        // A refused call stays in the conversation, so that its result has something to refer to,
        // but with an empty object in place of the broken arguments.
        kept.set("arguments", call.refusal ? "{}" : call.arguments);
        // What is malformed would be refused by the service, too.
        if (call.refusal) {
          kept.set("call_id", call.id);
          kept.set("name", shown_tool_name(call.name));
        }
        digest.items.push_back(std::move(kept));
      } else if (type == "reasoning") {
        // It goes back only as the service has sealed it.
        if (!keep_reasoning || item["encrypted_content"].text().value_or("").empty()) continue;
        digest.items.push_back(
            only(item, {"type", "id", "summary", "encrypted_content", "content"}));
      } else if (type == "message" && item["role"] != "user") {
        // A message without content still gets an empty array, and one without a role is the
        // assistant's. The text of several messages is joined with nothing between.
        const Json* content = item.find("content");
        Json kept = only(item, {"type", "id"});
        kept.set("role", item["role"].text().value_or("assistant"));
        kept.set("content", content ? *content : Json(JsonArray()));
        digest.text += text_of_content(kept["content"]);
        digest.items.push_back(std::move(kept));
      } else {
        // Kinds not handled above, and user messages, go back unchanged and add nothing to the
        // text.
        digest.items.push_back(item);
      }
    }
    return digest;
  }

  std::string endpoint(const EngineSettings& config) const override {
    return resolve_endpoint(config, "/responses");
  }

  HttpHeaders headers(const EngineSettings&,
                      const std::optional<std::string>& api_key) const override {
    return bearer(api_key);
  }

  // The header is used just where a cache key is configured; the endpoint plays no part.
  std::optional<std::string> session_header(const EngineSettings& config,
                                            const std::string&) const override {
    return config.prompt_cache_key ? std::optional<std::string>("session_id") : std::nullopt;
  }

  Json body(const ModelRequest& request) const override { return responses_request(request); }

  std::optional<std::string> rejected_member(std::string_view error) const override {
    return rejected_optional_member(error);
  }

  std::optional<ReportedError> error_in(const Json& event) const override {
    const auto code = [](const Json& error) {
      return std::optional<std::string>(error["code"].text());
    };
    // The code may stand in the event itself or in a nested error object; the outer one is
    // preferred.
    if (event["type"] == "error") {
      return ReportedError{write_json(event), code(event.find("code") ? event : event["error"])};
    }
    const Json& error = event["response"]["error"];
    // A failed response is an error even without details, and then has an empty object and no
    // code. A null error in any other response is none.
    if (event["type"] == "response.failed" || !error.is_null()) {
      const Json known = error.is_null() ? Json(JsonObject()) : error;
      return ReportedError{write_json({{"error", known}}), code(known)};
    }
    return ReportedError::in_member(event);
  }

  ModelReply read(const Json& reply) const override { return read_response(reply); }

  std::unique_ptr<StreamedReply> open_stream(StreamWatchdog& watchdog,
                                             const EventSink& on_event) const override {
    return std::make_unique<StreamedResponse>(watchdog, on_event);
  }

  std::string_view conversation_member() const override { return "input"; }
};

}  // namespace

// Built at the first call and kept until the program ends, so the reference may be stored.
const WireService& openai_responses_service() {
  static const OpenAiResponses service;
  return service;
}

}  // namespace brask
