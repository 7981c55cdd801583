#include "settings/config/permission_config.h"

#include "base/json/record_code.h"
#include "settings/config/agent_identity.h"

namespace brask {

template struct RecordCode<PermissionRule>;

std::vector<PermissionRule> permission_rules(const Json& document, std::string_view agent) {
  std::vector<PermissionRule> rules;
  const auto add = [&](const Json& found) {
    if (found.is_null()) return;
    if (!found.array()) throw JsonError("the rules are no list");
    for (const Json& rule : *found.array()) rules.push_back(from_json<PermissionRule>(rule));
  };
  add(document["tool_permissions"]["policy"]["rules"]);
  if (const JsonObject* profiles = document["ai"]["agent_profiles"].object()) {
    const std::string id = canonical_agent_config_id(agent);
    for (const auto& [name, profile] : *profiles) {
      if (canonical_agent_config_id(name) == id) add(profile["tool_permission_rules"]);
    }
  }
  return rules;
}

}  // namespace brask
