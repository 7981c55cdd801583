#include "agent/history/convert_items.h"

#include <algorithm>

namespace brask {

namespace {

std::string text_or(const Json& value, std::string_view otherwise = "") {
  return std::string(value.text().value_or(otherwise));
}

bool is_text_part(const Json& part) {
  const auto type = part["type"].text();
  return type == "text" || type == "input_text" || type == "output_text";
}

// A part of what a user said, as chat completions have it. Nothing for what they can't take.
std::optional<Json> chat_part(const Json& part) {
  if (is_text_part(part)) {
    const std::string text = text_or(part["text"]);
    if (text.empty()) return std::nullopt;
    return Json({{"type", "text"}, {"text", text}});
  }
  const Json& url = part["image_url"];
  const std::string address = text_or(url.text() ? url : url["url"]);
  if (address.empty()) return std::nullopt;
  return Json({{"type", "image_url"}, {"image_url", {{"url", address}}}});
}

std::optional<Json> chat_user_message(const Json& content) {
  if (content.text()) return Json({{"role", "user"}, {"content", content}});
  if (!content.array()) return std::nullopt;
  JsonArray parts;
  for (const Json& part : *content.array()) {
    if (auto converted = chat_part(part)) parts.push_back(*std::move(converted));
  }
  if (std::ranges::all_of(parts, is_text_part)) {
    return Json({{"role", "user"}, {"content", text_of_content(parts)}});
  }
  return Json({{"role", "user"}, {"content", std::move(parts)}});
}

// The message that an assistant's next call or text belongs to, if the last one is its own.
Json* last_of_assistant(WireItems& messages) {
  if (messages.empty() || std::as_const(messages.back())["role"].text() != "assistant") {
    return nullptr;
  }
  return &messages.back();
}

void add_call(WireItems& messages, const Json& item) {
  Json call = {
      {"id", text_or(item["call_id"])},
      {"type", "function"},
      {"function",
       {{"name", text_or(item["name"])}, {"arguments", text_or(item["arguments"], "{}")}}}};
  Json* message = last_of_assistant(messages);
  if (!message) {
    messages.push_back({{"role", "assistant"}, {"content", ""}});
    message = &messages.back();
  }
  Json& calls = (*message)["tool_calls"];
  if (calls.is_null()) calls = JsonArray();
  calls.array()->push_back(std::move(call));
}

void add_assistant_text(WireItems& messages, const std::string& text) {
  if (text.empty()) return;
  Json* message = last_of_assistant(messages);
  if (message && !std::as_const(*message).find("tool_calls")) {
    (*message)["content"] = text_or((*message)["content"]) + text;
  } else {
    messages.push_back({{"role", "assistant"}, {"content", text}});
  }
}

WireItems responses_to_chat(const WireItems& items) {
  WireItems messages;
  for (const Json& item : items) {
    const auto type = item["type"].text();
    const auto role = item["role"].text();
    const Json& content = item["content"];
    if (type == "function_call_output") {
      messages.push_back({{"role", "tool"},
                          {"tool_call_id", text_or(item["call_id"])},
                          {"content", text_of_content(item["output"])}});
    } else if (type == "function_call") {
      add_call(messages, item);
    } else if (type == "reasoning") {
      continue;
    } else if (role == "system" || role == "developer") {
      messages.push_back({{"role", "user"}, {"content", text_of_content(content)}});
    } else if (role == "user") {
      if (auto message = chat_user_message(content)) messages.push_back(*std::move(message));
    } else if (role == "assistant") {
      add_assistant_text(messages, text_of_content(content));
    }
  }
  return messages;
}

}  // namespace

std::string text_of_content(const Json& content) {
  if (const auto text = content.text()) return std::string(*text);
  std::string all;
  if (const auto* parts = content.array()) {
    for (const Json& part : *parts) {
      if (is_text_part(part)) all += text_or(part["text"]);
    }
  }
  return all;
}

WireItems convert_items(const WireItems& items, ProviderKind from, ProviderKind to) {
  if (from == to) return items;
  if (from == ProviderKind::openai_responses && to == ProviderKind::openai_chat) {
    return responses_to_chat(items);
  }
  throw Failure("This conversation was held with another kind of model service (" +
                std::string(to_word(from)) + "); it can't go on with " + std::string(to_word(to)));
}

}  // namespace brask
