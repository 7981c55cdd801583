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

}  // namespace brask
