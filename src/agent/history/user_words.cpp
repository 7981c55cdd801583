/*
 * Finds what the user has said in their own words, so that it can outlast a compaction.
 * words_of_user() tells it from the program's remarks and gives text and images of one item.
 * lasting_entries() picks the entries of the summed-up part whose words should stay, and gives
 * only their ids. lasting_words() later fetches the words by these ids and cuts them to the size
 * that is allowed.
 */
#include "agent/history/user_words.h"

#include <algorithm>
#include <array>
#include <ranges>

#include "agent/history/common_items.h"
#include "agent/history/context_size.h"
#include "agent/history/convert_items.h"
#include "agent/truncate_middle.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

constexpr std::size_t kMostImages = 4;

// How the previews of remarks begin that stand in the user's place.
bool is_remark(std::string_view preview) {
  constexpr std::array<std::string_view, 4> kRemarks = {
      "[harness]", "[verify-feedback]", "[batch-feedback]", "[tool visual attachment: "};
  return std::ranges::any_of(kRemarks, [&](auto remark) { return preview.starts_with(remark); });
}

}  // namespace

std::optional<UserWords> words_of_user(const WireItem& item) {
  constexpr std::size_t kPreview = 120;
  const auto& hint = item.display_hint;
  if (!hint || hint->role != "user" || hint->tool_name || item.wire["role"] != "user") {
    return std::nullopt;
  }
  const std::string_view preview = hint->preview ? std::string_view(*hint->preview) : "";
  if (is_remark(preview)) return std::nullopt;
  UserWords words;
  std::string all;
  // One format for all providers, so that images can be told from text by a single type.
  for (const Json& message :
       convert_items({item.wire}, item.provider, ProviderKind::openai_responses)) {
    for (Json& part : common_parts(message["content"])) {
      if (part["type"] == "input_image") {
        words.images.push_back(std::move(part));
      } else {
        all += std::as_const(part)["text"].text().value_or("");
      }
    }
  }
  // The program's own texts, such as reminders, stand before it.
  const bool is_whole = count_characters(preview) < kPreview && all.ends_with(preview);
  // A preview below 120 characters is the whole message and is taken from the end: of "reminder
  // fix it" with the preview "fix it", the last 6 characters. A longer one shows only the
  // beginning, so the text runs from where it is first found. When it is not found, all of the
  // text counts. An empty preview gives an empty text.
  const std::size_t begin = is_whole ? all.size() - preview.size() : all.find(preview);
  words.text = begin == all.npos ? all : all.substr(begin);
  return words;
}

LastingEntries lasting_entries(std::span<const SessionEntry* const> branch,
                               const std::optional<std::string>& kept_from,
                               const std::set<std::string>& without_images) {
  LastingEntries lasting;
  const SessionEntry* last = nullptr;  // that says something of the user
  std::size_t images = 0;
  // Going backwards, the part that stays comes first. With nothing to stay, everything is summed
  // up from the start.
  bool is_summed_up = !kept_from;
  for (const SessionEntry* entry : branch | std::views::reverse) {
    const auto* item = entry->kind.as<WireItem>();
    if (const auto words = item ? words_of_user(*item) : std::nullopt) {
      if (!last) last = entry;
      // `last` may lie in the part that stays; then only earlier messages of its turn are taken.
      // Without a turn id it is that one message alone.
      const bool is_of_turn = entry == last || (entry->turn_id && entry->turn_id == last->turn_id);
      if (is_summed_up && is_of_turn && !words->text.empty()) lasting.texts.push_back(entry->id);
      // The number is checked before an entry is added, so its images may go over the limit: 3 and
      // then 3 more make 6. lasting_words() cuts that down.
      if (is_summed_up && !words->images.empty() && !without_images.contains(entry->id) &&
          images < kMostImages) {
        lasting.images.push_back(entry->id);
        images += words->images.size();
      }
    }
    // Comes after the checks, since the entry `kept_from` itself stays and needs no repeating.
    is_summed_up = is_summed_up || entry->id == kept_from;
  }
  // Found from the last to the first; turned round to stand as they were said.
  std::ranges::reverse(lasting.texts);
  std::ranges::reverse(lasting.images);
  return lasting;
}

UserWords lasting_words(const LastingEntries& entries,
                        const std::function<const SessionEntry*(const std::string&)>& find,
                        std::uint64_t most_tokens) {
  const auto words_in = [&](const std::string& id) {
    const SessionEntry* entry = find(id);  // its line may be damaged
    const auto* item = entry ? entry->kind.as<WireItem>() : nullptr;
    return (item ? words_of_user(*item) : std::nullopt).value_or(UserWords());
  };
  UserWords lasting;
  for (const std::string& id : entries.texts) {
    const std::string text = words_in(id).text;
    const std::uint64_t tokens = estimate_item_tokens(text, ProviderKind::openai_chat);
    // Each text gets an equal share. With 3'000 tokens for 3 texts that is 1'000 each, and a text
    // of 8'000 characters estimated at 2'000 tokens keeps 8'000 * 1'000 / 2'000 + 1 = 4'001. The +
    // 1 keeps it apart from the 0 that is passed for a text within its share.
    const std::uint64_t most = std::max<std::uint64_t>(1, most_tokens / entries.texts.size());
    const std::size_t kept = tokens > most ? count_characters(text) * most / tokens + 1 : 0;
    if (!lasting.text.empty()) lasting.text += "\n\n";
    lasting.text += truncate_middle(text, kept);
  }
  for (const std::string& id : entries.images) {
    std::ranges::move(words_in(id).images, std::back_inserter(lasting.images));
  }
  // The oldest images stand in front and go first.
  const std::size_t surplus = lasting.images.size() - std::min(lasting.images.size(), kMostImages);
  lasting.images.erase(lasting.images.begin(), lasting.images.begin() + surplus);
  return lasting;
}

}  // namespace brask
