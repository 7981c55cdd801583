/*
 * Derives a name for a session from its stored turns, and a name and number for a branch from the
 * names around it. title_from() turns one user message into a short line and falls back on
 * kImageTitle when is_image_only() finds pictures without words. title_of_session() applies it to
 * the first turn files, and show_title() uses that result to replace a placeholder in the metadata
 * it is handed. branch_title() reads no turns: it works from session names and the base title
 * recorded in the source's forkOrigin.
 */
#include "sessions/store/session_title.h"

#include <algorithm>
#include <array>

#include "base/json/first_member.h"
#include "base/text/numbers.h"
#include "base/text/shortened.h"
#include "base/text/trim.h"
#include "sessions/records/user_content.h"
#include "sessions/store/turn_files.h"

namespace brask {

namespace {

bool is_filled(const std::optional<std::string_view>& text) { return text && !is_blank(*text); }

// Whether an attachment, or a block of a message, is a picture.
bool is_image(const Json& value) {
  // A declared type other than image/ settles the matter, whatever the fields below hold. Without
  // a type they decide alone.
  const Json& type = first_member(value, {"mimeType", "mime_type"});
  if (type.text() && !type.text()->starts_with("image/")) return false;
  constexpr std::array kPlaces = {"dataUrl",    "data_url",  "imagePath",
                                  "image_path", "image_url", "imageUrl"};
  for (const char* name : kPlaces) {
    const Json& place = value[name];
    // A place holds either the address itself or an object with a url. A data: address of another
    // type, say data:text/plain, does not count, but the places after it are still tried.
    const auto text = place.text() ? place.text() : place["url"].text();
    if (is_filled(text) && (!text->starts_with("data:") || text->starts_with("data:image/"))) {
      return true;
    }
  }
  // A type that gets this far starts with image/, so an id is enough, even without data or
  // address.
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
      // Blank text neither counts nor rules the message out. A block without text has to be a
      // picture.
      const auto text = user_block_text(block);
      if (is_filled(text) || (!text && !is_image_block(block))) return false;
      if (!text) ++images;
    }
  }
  const auto holds_no_other = [&](const Json* items) {
    // A missing list, or a value that is no array, rules nothing out. A picture named in several
    // lists is counted again each time, which does not matter, since only zero or more than zero
    // is asked for.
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

// The number of "Plan (4)" among the branches of "Plan".
std::optional<std::uint64_t> branch_number(std::string_view title, std::string_view base) {
  title = trim(title);
  if (!title.starts_with(base)) return std::nullopt;
  title.remove_prefix(base.size());
  if (!title.starts_with(" (") || !title.ends_with(")")) return std::nullopt;
  // With base "Plan", " (4)" is left of "Plan (4)": four characters, of which substr(2, 1) is "4".
  // Zero is no branch number.
  const auto number = parse_number<std::uint64_t>(title.substr(2, title.size() - 3));
  return number == 0 ? std::nullopt : number;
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
  if (text.empty()) {
    return is_image_only(message) ? std::optional(std::string(kImageTitle)) : std::nullopt;
  }
  // The text is trimmed and not empty, so its first line has words in it. Without a line break,
  // find() gives npos and substr() takes everything.
  return shortened(trim(text.substr(0, text.find('\n'))), kLongest, "...");
}

std::optional<std::string> title_of_session(const std::filesystem::path& sessions,
                                            const std::string& session_id) {
  std::optional<std::string> found;
  for (const ViewTurn& view : read_session_turn_files(sessions, session_id, 2)) {
    const auto title = title_from(view.turn);
    // The first title with words stays. "[Image]" gives way to the title of the second turn, if
    // that has one.
    if (title && (!found || found == kImageTitle)) found = title;
  }
  return found;
}

void show_title(const std::filesystem::path& sessions, SessionMetadata& session) {
  if (session.session_name != kImageTitle || session.custom("titleSource").text() != "generated" ||
      session.custom("titleUserEdited").boolean() == true) {
    return;
  }
  if (auto title = title_of_session(sessions, session.session_id)) {
    session.session_name = *std::move(title);
  }
}

BranchTitle branch_title(const SessionMetadata& source, std::span<const SessionRecord> others) {
  const std::string_view title = trim(source.session_name);
  const std::string_view known = trim(source.custom("forkOrigin")["baseTitle"].text().value_or(""));
  // The recorded base counts only while the title still is that base with a number. A renamed
  // branch starts a family under its new name.
  const bool is_branch = !known.empty() && branch_number(title, known);
  BranchTitle next{.base = std::string(is_branch ? known : title)};
  const auto count = [&](std::string_view name) {
    if (const auto number = branch_number(name, next.base)) {
      // From "Plan (3)" with base "Plan" comes 4, and another session "Plan (6)" raises it to 7.
      // Gaps are not filled, and names of other families change nothing.
      next.number = std::max(next.number, *number + 1);
    }
  };
  count(title);
  for (const SessionRecord& other : others) count(other->session_name);
  return next;
}

}  // namespace brask
