// Gemini: the generateContent format, in which a conversation is a list of contents with
// parts. Results of tools are told by the names of the tools, too.
#include <algorithm>

#include "base/json/elements.h"
#include "base/json/first_member.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "base/text/without_slashes.h"
#include "models/engine_settings.h"
#include "models/wire/endpoint.h"
#include "models/wire/gemini_reply.h"
#include "models/wire/gemini_request.h"
#include "models/wire/image_part.h"
#include "models/wire/tool_call.h"
#include "models/wire/wire_items.h"
#include "models/wire/wire_service.h"

namespace brask {

namespace {

Json text_part(std::string_view text) { return {{"text", text}}; }

// Nothing for what says nothing.
std::optional<Json> user_part(const Json& part) {
  const Json& type = part["type"];
  if (type == "input_image") {
    const auto image = inline_image(part);
    if (!image) return text_part("[harness] image not sent: the service takes no addresses.");
    return Json{{"inlineData", {{"mimeType", image->media_type}, {"data", image->data}}}};
  }
  if (type == "input_text" || type == "text") {
    const auto text = part["text"].text().value_or("");
    return text.empty() ? std::nullopt : std::optional(text_part(text));
  }
  const bool is_sendable = part.find("text") || part.find("inlineData");
  return is_sendable ? std::optional(part) : std::nullopt;
}

class Gemini final : public WireService {
 public:
  Json user_message(const std::vector<Json>& parts) const override {
    JsonArray sendable;
    for (const Json& part : parts) {
      if (auto made = user_part(part)) sendable.push_back(*std::move(made));
    }
    if (sendable.empty()) sendable.push_back(text_part(""));
    return {{"role", "user"}, {"parts", std::move(sendable)}};
  }

  Json tool_result(std::string_view call_id, std::string_view output) const override {
    const std::size_t end = call_id.find("::");
    const bool is_named = end != call_id.npos;
    const std::string_view id = is_named ? call_id.substr(end + 2) : call_id;
    Json response = {{"name", is_named ? call_id.substr(0, end) : "tool"},
                     {"response", {{"output", output}}}};
    if (!id.empty()) response.set("id", id);
    const Json part = {{"functionResponse", std::move(response)}};
    return {{"role", "user"}, {"parts", JsonArray{part}}};
  }

  void append_note(WireItems& items, std::string_view, std::string_view text) const override {
    if (!items.empty() && std::as_const(items.back())["role"] == "user") {
      if (JsonArray* parts = items.back().array("parts")) return parts->push_back(text_part(text));
    }
    items.push_back({{"role", "user"}, {"parts", JsonArray{text_part(text)}}});
  }

  ReplyDigest digest(const ModelReply& reply, bool keep_reasoning) const override {
    ReplyDigest digest;
    JsonArray parts;
    for (const Json& part : elements(reply.output)) {
      if (!part.object()) continue;
      const bool is_thought = part["thought"] == true;
      if (is_thought && !keep_reasoning) continue;
      Json& kept = parts.emplace_back(part);
      if (is_thought) continue;
      if (const auto text = part["text"].text()) {
        digest.text += *text;
        continue;
      }
      const Json& call = part["functionCall"];
      if (!call.object()) continue;
      const std::string name(call["name"].text().value_or(""));
      std::string id(call["id"].text().value_or(""));
      if (id.empty()) id = "gcall_" + std::to_string(digest.calls.size() + 1);
      const Json& arguments = call["args"];
      digest.calls.push_back(
          extract_tool_call(named_call_id(shown_tool_name(name), id), name,
                            arguments.is_null() ? "" : write_json(arguments), reply,
                            call.find("partialArgs") || call["willContinue"] == true));
      kept.member("functionCall").set("id", id);
      kept.member("functionCall").set("name", shown_tool_name(name));
      if (!arguments.object() || digest.calls.back().arguments == "{}") {
        kept.member("functionCall").set("args", JsonObject());
      }
    }
    if (!parts.empty()) digest.items.push_back({{"role", "model"}, {"parts", std::move(parts)}});
    return digest;
  }

  std::string endpoint(const EngineSettings& config) const override {
    std::string url(config.address());
    if (!is_blank(config.request_url.value_or(""))) {
      const bool is_stream = url.find("streamGenerateContent") != url.npos;
      if (config.stream && is_stream && url.find("alt=sse") == url.npos) {
        url += url.find('?') == url.npos ? "?alt=sse" : "&alt=sse";
      }
      return url;
    }
    if (url.ends_with('#')) return address_below(url, "");
    url.resize(without_slashes_at_end(url).size());
    if (!url.ends_with("/v1beta") && !url.ends_with("/v1")) url += "/v1beta";

    constexpr std::string_view kFolder = "models/";
    const std::string name = config.deployment_model();
    std::string_view model = trim(name);
    while (model.starts_with(kFolder)) model.remove_prefix(kFolder.size());
    return url + "/models/" + std::string(model) +
           (config.stream ? ":streamGenerateContent?alt=sse" : ":generateContent");
  }

  HttpHeaders headers(const EngineSettings& config,
                      const std::optional<std::string>& api_key) const override {
    HttpHeaders headers = {{"Accept", config.stream ? "text/event-stream" : "application/json"}};
    const bool has_own_login = std::ranges::any_of(config.custom_headers, [](const auto& header) {
      return equal_ignoring_case(trim(header.first), "authorization");
    });
    if (api_key && !is_blank(*api_key) && !has_own_login) {
      headers.emplace_back("x-goog-api-key", *api_key);
    }
    return headers;
  }

  Json body(const ModelRequest& request) const override { return gemini_request(request); }

  std::optional<ReportedError> error_in(const Json& event) const override {
    const Json& error = event["error"];
    if (error.is_null()) return std::nullopt;
    return ReportedError{write_json(event),
                         std::optional<std::string>(deciding_text(error, {"status", "code"}))};
  }

  ModelReply read(const Json& reply) const override { return read_gemini_reply(reply); }

  std::unique_ptr<StreamedReply> open_stream(StreamWatchdog& watchdog,
                                             const EventSink& on_event) const override {
    return std::make_unique<StreamedGeminiReply>(watchdog, on_event);
  }

  std::string_view conversation_member() const override { return "contents"; }
};

}  // namespace

const WireService& gemini_service() {
  static const Gemini service;
  return service;
}

}  // namespace brask
