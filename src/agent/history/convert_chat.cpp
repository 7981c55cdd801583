// Conversations from and to chat completions.
#include <algorithm>

#include "agent/history/common_items.h"
#include "base/json/elements.h"
#include "models/wire/own_call_ids.h"

namespace brask {

namespace {

// Used for calls and for results alike, since a shortened id has to be the same on both sides to
// match.
std::string call_id_of(const Json& item) { return short_call_id(text_or(item["call_id"])); }

// Expects parts as common_parts makes them, which are either texts or images; whatever isn't an
// image is read as text.
Json chat_part(const Json& part) {
  if (part["type"] != "input_image") return {{"type", "text"}, {"text", part["text"]}};
  return {{"type", "image_url"}, {"image_url", {{"url", part["image_url"]}}}};
}

// A string is passed on as it is, and content that is neither string nor array gives no message.
// An array of texts alone is flattened into one string; as soon as an image is among them, the
// list of parts is kept.
std::optional<Json> chat_user_message(const Json& content) {
  if (content.text()) return Json{{"role", "user"}, {"content", content}};
  if (!content.array()) return std::nullopt;
  const JsonArray parts = common_parts(content);
  // This holds for an empty list too, so an array whose parts were all left out still gives a user
  // message.
  if (std::ranges::all_of(parts, [](const Json& part) { return part["type"] == "input_text"; })) {
    return Json{{"role", "user"}, {"content", text_of_content(parts)}};
  }
  JsonArray converted;
  std::ranges::transform(parts, std::back_inserter(converted), chat_part);
  return Json{{"role", "user"}, {"content", std::move(converted)}};
}

// The message that an assistant's next call or text belongs to, if the last one is its own.
Json* last_of_assistant(WireItems& messages) {
  const bool is_own = !messages.empty() && std::as_const(messages.back())["role"] == "assistant";
  return is_own ? &messages.back() : nullptr;
}

// Calls in a row gather in one assistant message, together with the text before them. If the last
// message is from someone else, such as a tool, a new one with empty content is made to carry the
// call.
void add_call(WireItems& messages, const Json& item) {
  Json call = {
      {"id", call_id_of(item)},
      {"type", "function"},
      {"function",
       {{"name", text_or(item["name"])}, {"arguments", text_or(item["arguments"], "{}")}}}};
  Json* message = last_of_assistant(messages);
  if (!message) {
    messages.push_back({{"role", "assistant"}, {"content", ""}});
    message = &messages.back();
  }
  Json& calls = message->member("tool_calls");
  // Null means that the message has had text but no call so far; a second call finds the array of
  // the first.
  if (calls.is_null()) calls = JsonArray();
  calls.array()->push_back(std::move(call));
}

// Results have to follow the message with their calls at once, so what was said behind a call
// stands in front of it.
void add_assistant_text(WireItems& messages, const std::string& text) {
  if (text.empty()) return;
  if (Json* message = last_of_assistant(messages)) {
    // The texts are joined without a separator: "A", "B", a call and then "C" give the content
    // "ABC" and one entry in tool_calls.
    message->set("content", text_or(std::as_const(*message)["content"]) + text);
  } else {
    messages.push_back({{"role", "assistant"}, {"content", text}});
  }
}

}  // namespace

WireItems common_from_chat(const WireItems& messages) {
  WireItems items;
  for (const Json& message : messages) {
    // A message without a role gets "" here, matches no branch and is left out.
    const auto role = message["role"].text().value_or("");
    const Json& content = message["content"];
    if (role == "system" || role == "developer") {
      items.push_back(common_message("developer", {text_part(text_of_content(content))}));
    } else if (role == "user") {
      JsonArray parts =
          content.text() ? JsonArray{text_part(*content.text())} : common_parts(content);
      if (!parts.empty()) items.push_back(common_message("user", std::move(parts)));
    } else if (role == "tool") {
      items.push_back(common_result(text_or(message["tool_call_id"]), text_of_content(content)));
    } else if (role == "assistant") {
      // A chat message doesn't say whether its text came before or after its calls, so the text is
      // put first. Null content, common beside calls, gives no message item.
      if (const std::string text = text_of_content(content); !text.empty()) {
        const Json part = {{"type", "output_text"}, {"text", text}};
        items.push_back(common_message("assistant", {part}));
      }
      for (const Json& call : elements(message["tool_calls"])) {
        const Json& function = call["function"];
        // The arguments stay the string that the model wrote, even if it isn't valid JSON;
        // arguments_of deals with that where a format needs an object.
        items.push_back(common_call(text_or(call["id"]), text_or(function["name"]),
                                    text_or(function["arguments"], "{}")));
      }
    }
  }
  return items;
}

WireItems common_to_chat(const WireItems& items) {
  WireItems messages;
  for (const Json& item : items) {
    const Json& content = item["content"];
    switch (kind_of(item)) {
      case CommonKind::result:
        // Each result is a message of its own, right behind the previous item's message.
        messages.push_back({{"role", "tool"},
                            {"tool_call_id", call_id_of(item)},
                            {"content", text_of_content(item["output"])}});
        break;
      case CommonKind::call:
        add_call(messages, item);
        break;
      case CommonKind::system:
        // Instructions go on as a user message here, and their role as system or developer is
        // lost.
        messages.push_back({{"role", "user"}, {"content", text_of_content(content)}});
        break;
      case CommonKind::user:
        if (auto message = chat_user_message(content)) messages.push_back(*std::move(message));
        break;
      case CommonKind::assistant:
        add_assistant_text(messages, text_of_content(content));
        break;
      default:
        break;
    }
  }
  return messages;
}

}  // namespace brask
