/*
 * Finds and removes the sealed parts of conversation items in several wire formats, and clears a
 * whole context of seals that aren't the configuration's own. For that, drop_foreign_seals
 * compares the seal noted in an item's entry with the one that seal_of gives. It works in place
 * and keeps items and origins in step, which must be equally long when it is called.
 */
#include "agent/history/seals.h"

#include <algorithm>

#include "models/engine_settings.h"
#include "models/wire/rate_limit.h"

namespace brask {

namespace {

bool is_sealed_thought(const Json& block) {
  return (block["type"] == "thinking" && block["signature"].text()) ||
         block["type"] == "redacted_thinking";
}

bool any_of(const Json& list, auto condition) {
  return list.array() && std::ranges::any_of(*list.array(), condition);
}

bool is_signed_part(const Json& part) { return part.find("thoughtSignature") != nullptr; }

bool is_encrypted(const Json& item) {
  return item["type"] == "reasoning" && item["encrypted_content"].text();
}

}  // namespace

bool has_seal(const Json& item) {
  return is_encrypted(item) || any_of(item["content"], is_sealed_thought) ||
         any_of(item["parts"], is_signed_part) || item.find("reasoning_details");
}

Json without_seals(Json item) {
  if (is_encrypted(item)) return nullptr;
  JsonObject* members = item.object();
  if (!members) return item;
  members->erase("reasoning_details");
  if (Json* content = members->find("content"); content && content->array()) {
    std::erase_if(*content->array(), is_sealed_thought);
    // An item with no content left goes as a whole, even if its list was empty from the start.
    if (content->array()->empty()) return nullptr;
  }
  if (Json* parts = members->find("parts"); parts && parts->array()) {
    for (Json& part : *parts->array()) {
      if (is_signed_part(part)) part.object()->erase("thoughtSignature");
    }
  }
  return item;
}

std::string seal_of(const EngineSettings& config) {
  return route_of(config, std::string(config.address()), config.resolve_api_key());
}

void drop_foreign_seals(ModelContext& context, const EngineSettings& config,
                        std::string_view refused_up_to) {
  const std::string own = seal_of(config);
  const auto last_refused = std::ranges::find_if(context.origins, [&](const SessionEntry* origin) {
    return origin && !refused_up_to.empty() && origin->id == refused_up_to;
  });
  // Counts the items up to the named entry: found at index 2, it gives 3, and items 0 to 2 lose
  // their seals whoever made them. An empty or unknown name gives 0.
  const std::size_t refused =
      last_refused == context.origins.end() ? 0 : last_refused - context.origins.begin() + 1;
  std::size_t kept = 0;
  for (std::size_t i = 0; i < context.items.size(); ++i) {
    const auto* said = context.origins[i] ? context.origins[i]->kind.as<WireItem>() : nullptr;
    // Outside the refused range, an item that doesn't say who sealed it keeps its seals.
    if (said && (i < refused || (said->sealed_by && said->sealed_by != own))) {
      context.items[i] = without_seals(std::move(context.items[i]));
      if (context.items[i].is_null()) continue;
    }
    // Closes the gaps: when item 1 of three is dropped, item 2 moves to place 1.
    if (kept != i) {
      context.items[kept] = std::move(context.items[i]);
      context.origins[kept] = context.origins[i];
    }
    ++kept;
  }
  context.items.resize(kept);
  context.origins.resize(kept);
}

}  // namespace brask
