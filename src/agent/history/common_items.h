// The form between all formats: a conversation goes from one to another in two steps. It is
// that of the Responses format, of which only messages, calls and their results are made.
#pragma once

#include "base/json/text_of.h"
#include "models/wire/wire_items.h"

namespace brask {

WireItems common_from_chat(const WireItems& messages);
WireItems common_from_anthropic(const WireItems& messages);
WireItems common_from_gemini(const WireItems& contents);

WireItems common_to_chat(const WireItems& items);
WireItems common_to_anthropic(const WireItems& items);
WireItems common_to_gemini(const WireItems& items);

// These make common items.
inline Json common_message(std::string_view role, JsonArray content) {
  return {{"type", "message"}, {"role", role}, {"content", std::move(content)}};
}
inline Json common_call(std::string_view id, std::string_view name, std::string_view arguments) {
  return {{"type", "function_call"}, {"call_id", id}, {"name", name}, {"arguments", arguments}};
}
inline Json common_result(std::string_view id, std::string_view output) {
  return {{"type", "function_call_output"}, {"call_id", id}, {"output", output}};
}

// Parts of what a user says, or a tool shows, from any format: texts and images.
JsonArray common_parts(const Json& parts);

// What a common item is.
enum class CommonKind { call, result, thought, user, assistant, system, unknown };
CommonKind kind_of(const Json& item);

// The arguments of a common call; an empty object for what is none.
Json arguments_of(const Json& call);

// Stands for an image that only some services could fetch.
inline constexpr std::string_view kImageLeftOut =
    "[harness] an image that was not inline data was left out when the transcript changed format";

}  // namespace brask
