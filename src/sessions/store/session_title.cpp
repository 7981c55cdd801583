#include "sessions/store/session_title.h"

#include <algorithm>
#include <array>

#include "base/json/first_member.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "sessions/records/user_content.h"

namespace brask {

namespace {

bool is_filled(const std::optional<std::string_view>& text) { return text && !is_blank(*text); }

// Whether an attachment, or a block of a message, is a picture.
bool is_image(const Json& value) {
  const Json& type = first_member(value, {"mimeType", "mime_type"});
  if (type.text() && !type.text()->starts_with("image/")) return false;
  constexpr std::array kPlaces = {"dataUrl",    "data_url",  "imagePath",
                                  "image_path", "image_url", "imageUrl"};
  for (const char* name : kPlaces) {
    const Json& place = value[name];
    const auto text = place.text() ? place.text() : place["url"].text();
    if (is_filled(text) && (!text->starts_with("data:") || text->starts_with("data:image/"))) {
      return true;
    }
  }
  if (type.text() && !value["id"].text().value_or("").empty()) return true;
  const Json& source = value["source"];
  return source["media_type"].text().value_or("").starts_with("image/") &&
         is_filled(source["data"].text());
}

bool is_image_block(const Json& block) {
  const auto type = block["type"].text();
  return (type == "image" || type == "image_url" || type == "input_image") && is_image(block);
}

// Whether the message holds pictures and nothing else.
bool is_image_only(const UserMessageData& message) {
  std::size_t images = 0;
  if (const Json* content = message.others.find("contentBlocks")) {
    for (const Json& block : user_message_content(*content)) {
      const auto text = user_block_text(block);
      if (is_filled(text) || (!text && !is_image_block(block))) return false;
      if (!text) ++images;
    }
  }
  const auto holds_no_other = [&](const Json* items) {
    if (!items || !items->array()) return true;
    images += items->array()->size();
    return std::ranges::all_of(*items->array(), is_image);
  };
  for (const char* name : {"images", "attachments"}) {
    if (message.metadata && !holds_no_other(message.metadata->find(name))) return false;
    if (!holds_no_other(message.others.find(name))) return false;
  }
  return images > 0;
}

}  // namespace

std::optional<std::string> title_from(const DialogTurnData& turn) {
  constexpr std::size_t kLongest = 60;
  if (turn.kind != DialogTurnKind::user_dialog) return std::nullopt;
  const UserMessageData& message = turn.user_message;
  // What the user wrote, before anything was added for the model.
  const Json* original = message.metadata ? message.metadata->find("original_text") : nullptr;
  auto text = trim(original ? original->text().value_or("") : "");
  if (text.empty()) text = trim(message.content);
  if (text.empty()) return is_image_only(message) ? std::optional("[Image]") : std::nullopt;
  const auto line = trim(text.substr(0, text.find('\n')));
  const auto title = first_characters(line, kLongest);
  return std::string(title) + (title.size() < line.size() ? "..." : "");
}

}  // namespace brask
