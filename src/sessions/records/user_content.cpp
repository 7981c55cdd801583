/*
 * Reduces the forms that a user message can take to one span of blocks, from which the readable
 * text is then joined, skipping what is no text.
 */
#include "sessions/records/user_content.h"

#include "base/text/trim.h"

namespace brask {

std::span<const Json> user_message_content(const Json& message) {
  if (const auto role = message["role"].text(); role && *role != "user") return {};
  // A lone block may stand in for a message: {"type":"input_text","text":"hi"} comes back as a
  // span of itself, so it must outlive the span.
  if (const auto type = message["type"].text(); type && *type != "message") return {&message, 1};
  const Json* content = message.find("content");
  if (!content) content = &message;
  if (const JsonArray* blocks = content->array()) return *blocks;
  return {content, 1};
}

std::optional<std::string_view> user_block_text(const Json& block) {
  if (const auto text = block.text()) return text;
  const auto type = block["type"].text();
  if (type && *type != "text" && *type != "input_text") return std::nullopt;
  return block["text"].text();
}

std::string readable_user_content(const Json& message) {
  std::string readable;
  for (const Json& block : user_message_content(message)) {
    const auto text = user_block_text(block);
    if (!text || is_blank(*text)) continue;
    if (!readable.empty()) readable += '\n';
    readable += *text;
  }
  return readable;
}

}  // namespace brask
