#include "settings/config/agent_identity.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/text/ascii.h"
#include "base/text/trim.h"

namespace brask {

bool is_legacy_agent_id(std::string_view id) {
  static constexpr std::array<std::string_view, 10> kLegacy = {
      "claw",     "ultra",    "cowork",   "agentic",  "minimal",
      "standard", "balanced", "ultimate", "creative", "computeruse"};
  return std::ranges::find(kLegacy, to_lower(trim(id))) != kLegacy.end();
}

std::string canonical_agent_config_id(std::string_view id) {
  return std::string(id == "coding_shared" || is_legacy_agent_id(id) ? kStandardAgent : id);
}

namespace {

bool restricts(std::string_view member) {
  return member == "removed_tools" || member == "disabled_user_skills" ||
         member == "tool_permission_rules";
}

}  // namespace

bool merge_agent_profile(Json& target, const Json& incoming) {
  if (incoming.is_null() || target == incoming) return true;
  if (target.is_null()) {
    target = incoming;
    return true;
  }
  if (!target.object() || !incoming.object()) return false;
  bool agrees = true;
  for (const auto& [name, value] : *incoming.object()) {
    Json* const known = target.object()->find(name);
    if (!known) {
      target.set(name, value);
    } else if (known->array() && value.array() && restricts(name)) {
      // Of two permission rules the last one decides: that of `target`.
      JsonArray both = *value.array();
      for (const Json& item : *known->array()) {
        std::erase(both, item);
        both.push_back(item);
      }
      *known = std::move(both);
    } else {
      agrees &= merge_agent_profile(*known, value);
    }
  }
  return agrees;
}

}  // namespace brask
