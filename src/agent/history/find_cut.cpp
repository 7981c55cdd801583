#include "agent/history/find_cut.h"

#include <map>

#include "agent/history/context_size.h"
#include "models/wire/wire_items.h"

namespace brask {

std::optional<std::size_t> find_cut(const ModelContext& context, ProviderKind kind,
                                    std::uint64_t keep_tokens, std::uint64_t most_tokens) {
  const WireItems& items = context.items;
  const std::size_t begin = context.summary ? 1 : 0;
  std::map<std::string, int> unmatched;  // results from here on, without their calls
  std::uint64_t kept = 0;
  std::optional<std::size_t> cut;
  bool only_user = true;  // so far
  for (std::size_t i = items.size(); i-- > begin;) {
    const Json& item = items[i];
    const ItemCalls calls(item);
    if (only_user && !calls.answered.empty() && (i + 1 == items.size() || context.origins[i + 1])) {
      return i + 1;
    }
    const bool is_said = item["role"] == "user" && calls.answered.empty();
    only_user = only_user && is_said;

    for (const std::string& id : calls.answered) ++unmatched[id];
    for (const std::string& id : calls.made) {
      const auto result = unmatched.find(id);
      if (result != unmatched.end() && --result->second == 0) unmatched.erase(result);
    }
    kept += estimate_item_tokens(item, kind);
    if (kept > most_tokens) return cut.value_or(items.size());
    const bool begins_reply = is_of_model(item) && i > 0 && !is_of_model(items[i - 1]);
    if (i == begin || !context.origins[i] || !unmatched.empty() || !(begins_reply || is_said)) {
      continue;
    }
    cut = i;
    if (kept >= keep_tokens) break;
  }
  return cut;
}

}  // namespace brask
