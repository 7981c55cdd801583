#include "models/wire/tool_call.h"

#include "base/crypto/random.h"
#include "base/json/json_or_null.h"
#include "base/text/trim.h"

namespace brask {

bool is_json_object(std::string_view text) { return json_or_null(text).object() != nullptr; }

namespace {

// A chat is kept in files that hold the arguments a few levels further in, and can be read again
// only up to kMostJsonLevels.
constexpr int kMostLevels = 100;

bool is_too_deep(std::string_view json) {
  int level = 0;
  bool is_in_text = false;
  for (std::size_t at = 0; at < json.size(); ++at) {
    const char c = json[at];
    if (is_in_text && c == '\\') {
      ++at;
    } else if (c == '"') {
      is_in_text = !is_in_text;
    } else if (!is_in_text) {
      level += c == '{' || c == '[' ? 1 : c == '}' || c == ']' ? -1 : 0;
      if (level > kMostLevels) return true;
    }
  }
  return false;
}

}  // namespace

ExtractedToolCall extract_tool_call(std::string_view id, std::string_view name,
                                    std::string_view arguments, const ModelReply& reply,
                                    bool is_part) {
  const bool cut = is_part || reply.truncated || reply.refusal;
  ExtractedToolCall call{is_blank(id) ? "call_" + new_hex_id() : std::string(id),
                         std::string(name),
                         std::string(arguments),
                         {}};
  // Some services say nothing where a tool takes nothing.
  if (!cut && (is_blank(arguments) || trim(arguments) == "null")) call.arguments = "{}";
  if (reply.truncated) {
    const std::uint64_t tokens = reply.usage ? reply.usage->output_tokens : 0;
    call.refusal = "the answer ended at its limit" +
                   (tokens > 0 ? " of " + std::to_string(tokens) + " tokens" : std::string()) +
                   ", in the middle of a tool call, which was not run. Write long files in parts";
  } else if (cut) {
    call.refusal = "the tool call was truncated or refused; it was not run";
  } else if (!is_json_object(call.arguments)) {
    call.refusal =
        "missing or malformed tool arguments: expected a complete JSON object; the tool was not "
        "run";
  } else if (is_too_deep(arguments)) {
    call.refusal = "the tool arguments have more than " + std::to_string(kMostLevels) +
                   " levels within each other; the tool was not run";
    call.arguments = "{}";
  } else if (is_blank(id)) {
    call.refusal = "missing tool call ID; the tool was not run";
  } else if (is_blank(name)) {
    call.refusal = "missing tool name; the tool was not run";
  }
  return call;
}

std::string_view shown_tool_name(std::string_view name) { return is_blank(name) ? "tool" : name; }

}  // namespace brask
