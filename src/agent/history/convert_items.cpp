/*
 * Converts a conversation between service formats in two steps: first into common items, which are
 * shaped like those of openai_responses, then into the target format. Each format thus needs one
 * converter in and one out instead of one for each pair. The helpers here serve those converters:
 * common_parts reads message parts of several formats, kind_of sorts items, and arguments_of turns
 * the arguments of a call into an object.
 */
#include "agent/history/convert_items.h"

#include "agent/history/common_items.h"
#include "base/json/elements.h"
#include "models/wire/image_part.h"

namespace brask {

namespace {

// No value means that the part is left out: empty texts, images without an address and unknown
// types.
std::optional<Json> common_part(const Json& part) {
  const auto type = part["type"].text().value_or("");
  if (type == "text" || type == "input_text" || type == "output_text") {
    const std::string text = text_or(part["text"]);
    return text.empty() ? std::nullopt : std::optional(text_part(text));
  }
  std::string address;
  if (type == "image") {
    const Json& source = part["source"];
    if (!source.object()) return std::nullopt;
    // An image given by other means than base64 leaves a note in its place.
    if (source["type"] != "base64") return text_part(kImageLeftOut);
    address =
        "data:" + text_or(source["media_type"], "image/png") + ";base64," + text_or(source["data"]);
  } else if (type == "image_url" || type == "input_image") {
    address = image_address(part);
  }
  if (address.empty()) return std::nullopt;
  return Json{{"type", "input_image"}, {"image_url", address}};
}

}  // namespace

JsonArray common_parts(const Json& parts) {
  JsonArray common;
  for (const Json& part : elements(parts)) {
    if (auto made = common_part(part)) common.push_back(*std::move(made));
  }
  return common;
}

// The type is looked at before the role. Messages are known by role alone, so
// {"role":"assistant","content":"B"} counts without a type.
CommonKind kind_of(const Json& item) {
  using enum CommonKind;
  const auto type = item["type"].text();
  const auto role = item["role"].text();
  if (type == "function_call") return call;
  if (type == "function_call_output") return result;
  if (type == "reasoning") return thought;
  if (role == "user") return user;
  if (role == "assistant") return assistant;
  return role == "system" || role == "developer" ? system : unknown;
}

Json arguments_of(const Json& call) {
  try {
    Json arguments = parse_json(text_or(call["arguments"], "{}"));
    // Valid JSON isn't enough: "[1]" parses, but as an array, and gives an empty object just like
    // broken text.
    if (arguments.object()) return arguments;
  } catch (const JsonError&) {  // as a model may write it
  }
  return JsonObject();
}

WireItems convert_items(const WireItems& items, ProviderKind from, ProviderKind to) {
  // Nothing is rewritten here, so thoughts and original ids stay.
  if (from == to) return items;
  const auto to_common = [&]() -> WireItems {
    switch (from) {
      case ProviderKind::openai_chat:
        return common_from_chat(items);
      case ProviderKind::anthropic:
        return common_from_anthropic(items);
      case ProviderKind::gemini:
        return common_from_gemini(items);
      case ProviderKind::openai_responses:
        // These items are in the common form already.
        break;
    }
    return items;
  };
  switch (to) {
    case ProviderKind::openai_chat:
      return common_to_chat(to_common());
    case ProviderKind::anthropic:
      return common_to_anthropic(to_common());
    case ProviderKind::gemini:
      return common_to_gemini(to_common());
    case ProviderKind::openai_responses:
      break;
  }
  return to_common();
}

}  // namespace brask
