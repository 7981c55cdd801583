#include "settings/config/agent_identity.h"

#include <algorithm>
#include <array>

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

bool merge_agent_profile(Json& target, const Json& incoming) {
  if (incoming.is_null() || target == incoming) return true;
  if (target.is_null()) {
    target = incoming;
    return true;
  }
  if (!target.object() || !incoming.object()) return false;
  for (const auto& [name, value] : *incoming.object()) {
    if (Json* known = target.object()->find(name)) {
      if (!merge_agent_profile(*known, value)) return false;
    } else {
      target.set(name, value);
    }
  }
  return true;
}

}  // namespace brask
