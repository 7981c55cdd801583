#include "models/wire/openai_chat.h"

#include <algorithm>
#include <ranges>

#include "base/net/url.h"
#include "base/text/trim.h"
#include "models/wire/attempt_error.h"
#include "models/wire/endpoint.h"
#include "models/wire/rejected_member.h"

namespace brask {

namespace {

Json user_part(const Json& part) {
  if (part["type"] == "input_image") {
    return {{"type", "image_url"}, {"image_url", {{"url", part["image_url"]}}}};
  }
  return {{"type", "text"}, {"text", part["text"].text().value_or("")}};
}

// The calls of an assistant's message.
const JsonArray& calls_of(const Json& item) {
  static const JsonArray kNone;
  const JsonArray* calls = item["role"] == "assistant" ? item["tool_calls"].array() : nullptr;
  return calls ? *calls : kNone;
}

}  // namespace

Json OpenAiChat::user_message(const std::vector<Json>& parts) const {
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
    if (!std::exchange(first, false)) content += "\n\n";
    content += *text;
  }
  return {{"role", "user"}, {"content", content}};
}

Json OpenAiChat::tool_result(std::string_view call_id, std::string_view output) const {
  return {{"role", "tool"}, {"tool_call_id", call_id}, {"content", output}};
}

void OpenAiChat::append_note(WireItems& items, std::string_view, std::string_view text) const {
  items.push_back({{"role", "user"}, {"content", text}});
}

std::size_t OpenAiChat::pair_calls(WireItems& items, std::string_view result) const {
  // Goes back from the end, since a result answers the last call before it that has its id.
  std::set<std::string> answered;
  WireItems paired;
  std::size_t added = 0;
  for (Json& item : std::views::reverse(items)) {
    const auto answer = std::as_const(item)["tool_call_id"].text();
    if (answer && std::as_const(item)["role"] == "tool") answered.emplace(*answer);
    for (const Json& call : std::views::reverse(calls_of(item))) {
      const auto id = call["id"].text();
      if (!id || answered.contains(std::string(*id))) continue;
      paired.push_back(tool_result(*id, result));
      ++added;
    }
    for (const Json& call : calls_of(item)) {
      answered.erase(std::string(call["id"].text().value_or("")));
    }
    paired.push_back(std::move(item));
  }
  std::ranges::reverse(paired);
  items = std::move(paired);
  return added;
}

std::string OpenAiChat::endpoint(const CorvaleConfig& config) const {
  if (is_blank(config.api_base) && is_blank(config.request_url.value_or(""))) {
    const Json error = {
        {"message", "openai-chat needs api_base, e.g. https://openrouter.ai/api/v1"}};
    throw AttemptError(AttemptError::Retry::never, 400, write_json({{"error", error}}));
  }
  return resolve_endpoint(config, "/chat/completions");
}

HttpHeaders OpenAiChat::headers(const ModelRequest& request, const std::string& endpoint,
                                const std::optional<std::string>& api_key) const {
  HttpHeaders headers;
  if (api_key) headers.emplace_back("Authorization", "Bearer " + *api_key);
  const std::string host = url_host(endpoint).value_or("");
  if (host == "openrouter.ai" || host.ends_with(".openrouter.ai")) {
    headers.emplace_back("x-session-id", session_header_value(request.session_id));
  }
  return headers;
}

std::optional<std::string> OpenAiChat::rejected_member(std::string_view error) const {
  return rejected_optional_member(error);
}

}  // namespace brask
