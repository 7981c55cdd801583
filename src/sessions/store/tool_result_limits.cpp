/*
 * Bounds what tools have returned by two separate measures. For the disk, a result is measured in
 * bytes of its written record, shrunk when above 128 KiB, and shrunk again to a share when its
 * turn exceeds 2 MiB. For the application, one budget of characters runs by reference through
 * turns, rounds and items, so earlier results use it up first. When a turn comes back from there,
 * results that may be such a view are exchanged for the stored ones, so is_view_of() has to accept
 * whatever shorten_for_view() makes.
 */
#include "sessions/store/tool_result_limits.h"

#include <algorithm>
#include <map>

#include "base/text/first_bytes.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

constexpr std::size_t kMostOfResult = 128 * 1024;
constexpr std::size_t kMostOfTurn = 2 * 1024 * 1024;
// With more than 4,096 results (2 MiB / 512) this floor applies, and their total may exceed
// kMostOfTurn.
constexpr std::size_t kLeastShare = 512;

// What the application reads instead of the rest of a text, or of all of it.
constexpr std::string_view kCut = "\n... Output truncated for session preview";
constexpr std::string_view kOmitted = "Output omitted from session preview";

std::string elide_middle(std::string_view text, std::size_t limit) {
  if (text.size() <= limit) return std::string(text);
  constexpr std::string_view kMark = "\n… [truncated on disk] …\n";
  // The mark has 29 bytes, so a limit of 128 leaves (128 - 29) / 2 = 49 for each end. Below 29 the
  // mark stands alone, though longer than the limit, and the subtraction can't wrap around.
  const std::size_t keep = limit < kMark.size() ? 0 : (limit - kMark.size()) / 2;
  return std::string(first_bytes(text, keep)).append(kMark).append(last_bytes(text, keep));
}

void elide_middle(std::optional<std::string>& text, std::size_t limit) {
  if (text && text->size() > limit) text = elide_middle(*text, limit);
}

// Every text in the value, from front to back.
template <class Action>
void for_each_text(Json& value, const Action& action) {
  // The text is a view into the value, so an action must be done with it before it assigns.
  if (const auto text = value.text()) {
    action(value, *text);
  } else if (JsonArray* items = value.array()) {
    for (Json& item : *items) for_each_text(item, action);
  } else if (JsonObject* members = value.object()) {
    for (auto& [name, member] : *members) for_each_text(member, action);
  }
}

// Half of a picture is none, so a note takes the place of one that is too large.
constexpr std::string_view kNoPicture = "[A picture was here, too large to be kept]";

bool is_picture(const Json& value, std::size_t least) {
  if (const auto text = value.text())
    return text->size() > least && text->starts_with("data:image/");
  bool has_kind = false;
  for (const char* name : {"mime_type", "mimeType", "media_type"}) {
    has_kind |= value[name].text().value_or("").starts_with("image/");
  }
  for (const char* name : {"data_base64", "data", "data_url", "dataUrl", "url"}) {
    const auto data = value[name].text().value_or("");
    if (data.size() > least && (has_kind || data.starts_with("data:image/"))) return true;
  }
  return false;
}

void replace_pictures(Json& value, std::size_t least) {
  if (is_picture(value, least)) {
    // A string gives way to a string and an object to an object, in place, so lists keep their
    // length for the pairwise comparison in is_view_of().
    value = value.text() ? Json(kNoPicture) : Json{{"type", "text"}, {"text", kNoPicture}};
  } else if (JsonArray* items = value.array()) {
    for (Json& item : *items) replace_pictures(item, least);
  } else if (JsonObject* members = value.object()) {
    for (auto& [name, member] : *members) replace_pictures(member, least);
  }
}

void drop_pictures(ToolResultData& result, std::size_t least) {
  replace_pictures(result.result, least);
  Json* shown = result.others.find("imageAttachments");
  JsonArray* attachments = shown ? shown->array() : nullptr;
  if (!attachments) return;
  const auto dropped =
      std::erase_if(*attachments, [&](const Json& it) { return is_picture(it, least); });
  const auto text = result.result.text();
  // Attachments lie outside the result, so its text tells of their loss; a list or an object gets
  // no note.
  if (dropped != 0 && text) result.result = std::string(*text) + "\n" + std::string(kNoPicture);
}

void truncate_strings(Json& value, std::size_t limit) {
  for_each_text(value, [&](Json& place, std::string_view text) {
    if (text.size() > limit) place = elide_middle(text, limit);
  });
}

// Counts in characters, and takes what is left from the budget.
void shorten_for_view(Json& value, std::size_t& budget) {
  constexpr std::size_t kMostOfText = 16 * 1024;
  replace_pictures(value, std::min(budget, kMostOfText));
  for_each_text(value, [&](Json& place, std::string_view text) {
    const std::size_t most = std::min(budget, kMostOfText);
    std::size_t size = count_characters(text);
    // Of 16,384 characters, 41 go to kCut and 16,343 to the text. With 41 or fewer left there is
    // no room for both, and kOmitted replaces the text, even a shorter one.
    if (size > most && most > kCut.size()) {
      place = std::string(first_characters(text, most - kCut.size())).append(kCut);
      size = most;
    } else if (size > most) {
      place = kOmitted;
      size = kOmitted.size();
    }
    // kOmitted may cost more than is left; the budget then stops at zero instead of wrapping
    // around.
    budget -= std::min(budget, size);
  });
}

// Whether shorten_for_view() can have made the one of the other.
bool is_view_of(const Json& shown, const Json& whole) {
  // How large a picture could stay hung on the budget of that moment, so here any size will do.
  if (is_picture(whole, 0) && (shown == kNoPicture || shown["text"] == kNoPicture)) return true;
  const auto text = shown.text();
  const auto whole_text = whole.text();
  if (text && whole_text) {
    if (*text == *whole_text || *text == kOmitted) return true;
    return text->ends_with(kCut) &&
           whole_text->starts_with(text->substr(0, text->size() - kCut.size()));
  }
  if (shown.array() && whole.array()) {
    return std::ranges::equal(*shown.array(), *whole.array(), is_view_of);
  }
  if (shown.object() && whole.object()) {
    return std::ranges::equal(*shown.object(), *whole.object(), [](const auto& a, const auto& b) {
      return a.name == b.name && is_view_of(a.value, b.value);
    });
  }
  return shown == whole;
}

std::size_t size_of(const ToolResultData& result) { return write_record(result).size(); }

// First each text is cut on its own, which keeps the structure of the result. Only when the record
// is still above the limit does the whole result become one string. `size` is that of the record
// before any of this.
void shrink(ToolResultData& result, std::size_t size, std::size_t limit) {
  const auto shorten_texts = [&](std::size_t most) {
    elide_middle(result.result_for_assistant, most);
    elide_middle(result.error, most);
  };
  const std::size_t most_of_text = std::min<std::size_t>(limit / 4, 12 * 1024);
  drop_pictures(result, most_of_text);
  truncate_strings(result.result, most_of_text);
  for (auto& [name, member] : result.others) truncate_strings(member, most_of_text);
  shorten_texts(most_of_text);

  std::uint64_t original = size;
  // A result can be cut twice, in both passes of a turn or in a later save. The largest size known
  // has to survive that.
  if (const Json* cut = result.others.find("persistedTruncated"); cut && cut->boolean() == true) {
    const Json* before = result.others.find("originalBytes");
    if (before) original = std::max(original, before->natural().value_or(0));
  }
  result.others.set("persistedTruncated", true);
  result.others.set("originalBytes", original);
  if (size_of(result) <= limit) return;

  // It has many texts or members: only the beginning and the end of it all are left.
  const std::size_t preview =
      std::max<std::size_t>((std::max<std::size_t>(limit, 320) - 320) / 24, 37);
  // For 128 KiB the preview is (131072 - 320) / 24 = 5448 bytes for each of up to four texts: the
  // result, the one for the assistant, the error and the other members. The least, 37, leaves four
  // bytes on either side of the mark.
  const auto text = result.result.text();
  result.result = elide_middle(text ? std::string(*text) : write_json(result.result), preview);
  shorten_texts(preview);
  JsonObject others = std::move(result.others);
  others.erase("persistedTruncated");
  others.erase("originalBytes");
  result.others = {{"persistedTruncated", true}, {"originalBytes", original}};
  if (!others.empty()) {
    result.others.set("persistedExtraPreview",
                      elide_middle(write_json(std::move(others)), preview));
  }
}

}  // namespace

void cap_turn_tool_results(DialogTurnData& turn) {
  struct Sized {
    ToolResultData* result;
    std::size_t size;
  };
  std::vector<Sized> results;
  std::size_t total = 0;
  for (ModelRoundData& round : turn.model_rounds) {
    for (ToolItemData& item : round.tool_items) {
      if (!item.tool_result) continue;
      ToolResultData& result = *item.tool_result;
      std::size_t size = size_of(result);
      if (size > kMostOfResult) {
        shrink(result, size, kMostOfResult);
        size = size_of(result);
      }
      results.push_back({&result, size});
      total += size;
    }
  }
  if (total <= kMostOfTurn) return;
  // The smallest come first, so that what they leave of their shares goes to the larger ones. With
  // one result of 1,000 bytes and 39 of 120,000, the first share is 2,097,152 / 40 = 52,428, and
  // the others get 2,096,152 / 39 = 53,747 each.
  std::ranges::sort(results, {}, &Sized::size);
  std::size_t budget = kMostOfTurn;
  std::size_t left = results.size();
  for (const auto& [result, size] : results) {
    const std::size_t share = std::max(budget / left--, kLeastShare);
    if (size > share) shrink(*result, size, share);
    budget -= std::min({budget, size, share});
  }
}

void compact_tool_results_for_session_view(std::vector<DialogTurnData>& turns) {
  std::size_t budget = 512 * 1024;
  for (DialogTurnData& turn : turns) {
    for (ModelRoundData& round : turn.model_rounds) {
      for (ToolItemData& item : round.tool_items) {
        if (!item.tool_result) continue;
        item.tool_result->result_for_assistant.reset();
        shorten_for_view(item.tool_result->result, budget);
      }
    }
  }
}

void restore_shown_results(DialogTurnData& turn, const DialogTurnData& stored) {
  using Place = std::pair<std::string_view, std::string_view>;
  std::map<Place, const ToolResultData*> whole;
  for (const ModelRoundData& round : stored.model_rounds) {
    for (const ToolItemData& item : round.tool_items) {
      // The keys are views of ids in `stored`, which has to outlive the map. Of two results with
      // the same ids, the first counts.
      if (item.tool_result) whole.emplace(Place(round.id, item.id), &*item.tool_result);
    }
  }
  for (ModelRoundData& round : turn.model_rounds) {
    for (ToolItemData& item : round.tool_items) {
      const auto found = whole.find({round.id, item.id});
      if (!item.tool_result || found == whole.end()) continue;
      ToolResultData& result = *item.tool_result;
      const ToolResultData& before = *found->second;
      // A view has lost its text for the assistant. A result that has one, or that differs in more
      // than the cuts, is new and stays.
      if (result.result_for_assistant || !is_view_of(result.result, before.result)) continue;
      result.result = before.result;
      result.result_for_assistant = before.result_for_assistant;
    }
  }
}

}  // namespace brask
