/*
 * Walks a conversation from its newest item to its oldest and notes each place where it may be
 * split, until enough tokens stand behind one. end_of_seen first finds where the last reply ends,
 * and find_cut then takes no place behind that. One pass sums up sizes, matches tool results with
 * their calls and moves the cut further to the front.
 */
#include "agent/history/find_cut.h"

#include <map>

#include "agent/history/context_size.h"
#include "models/wire/wire_items.h"

namespace brask {

namespace {

// Where the last reply ends, if tools have answered to it since; otherwise the end.
std::size_t end_of_seen(const WireItems& items) {
  bool has_results = false;
  for (std::size_t i = items.size(); i-- > 0;) {
    if (is_of_model(items[i])) return has_results ? i + 1 : items.size();
    has_results = has_results || !ItemCalls(items[i]).answered.empty();
  }
  return items.size();
}

}  // namespace

std::optional<std::size_t> find_cut(const ModelContext& context, ProviderKind kind,
                                    std::uint64_t keep_tokens, std::uint64_t most_tokens) {
  const WireItems& items = context.items;
  const std::size_t begin = context.summary ? 1 : 0;
  const std::size_t seen = end_of_seen(items);
  std::map<std::string, int> unmatched;  // results from here on, without their calls
  std::uint64_t kept = 0, lasting = 0;   // `lasting` can't be shortened
  std::optional<std::size_t> cut;
  for (std::size_t i = items.size(); i-- > begin;) {
    const Json& item = items[i];
    const ItemCalls calls(item);
    for (const std::string& id : calls.answered) ++unmatched[id];
    for (const std::string& id : calls.made) {
      const auto result = unmatched.find(id);
      // An id stays in the map until its results are matched; a call that was never answered finds
      // no entry and is passed over.
      if (result != unmatched.end() && --result->second == 0) unmatched.erase(result);
    }
    const std::uint64_t size = estimate_item_tokens(item, kind);
    kept += size;
    // Fresh tool results count for `kept` but not here, so a long one can't push the last reply
    // out.
    if (i < seen || calls.answered.empty()) lasting += size;
    if (lasting > most_tokens) return cut.value_or(items.size());
    const bool is_said = item["role"] == "user" && calls.answered.empty();
    const bool begins_reply = is_of_model(item) && i > 0 && !is_of_model(items[i - 1]);
    if (i == begin || i >= seen || !context.origins[i] || !unmatched.empty() ||
        !(begins_reply || is_said)) {
      continue;
    }
    cut = i;
    if (kept >= keep_tokens) break;
  }
  return cut;
}

}  // namespace brask
