/*
 * Collects the permission rules when constructed, those for all agents and those of each profile,
 * and joins them when an agent's are asked for. A list that can't be read doesn't stop
 * construction: its error is stored beside it and thrown by `of`, so it affects just the agents it
 * applies to.
 */
#include "settings/config/permission_config.h"

#include "base/json/record_code.h"
#include "settings/config/agent_identity.h"

namespace brask {

template struct RecordCode<PermissionRule>;

void PermissionRules::add(const Json& rules, Listed& to) {
  // Missing rules are no fault.
  if (rules.is_null()) return;
  try {
    if (!rules.array()) throw JsonError("the rules are no list");
    for (const Json& rule : *rules.array()) to.rules.push_back(from_json<PermissionRule>(rule));
  } catch (const JsonError& error) {
    // Rules read before the bad one stay in the list, but `of` throws on a non-empty fault before
    // it takes them.
    to.fault = error.what();
  }
}

PermissionRules::PermissionRules(const Json& document) {
  add(document["tool_permissions"]["policy"]["rules"], for_all_);
  if (const JsonObject* profiles = document["ai"]["agent_profiles"].object()) {
    for (const auto& [name, profile] : *profiles) {
      // Profiles whose names share a canonical id add to the same list.
      add(profile["tool_permission_rules"], own_[canonical_agent_config_id(name)]);
    }
  }
}

std::vector<PermissionRule> PermissionRules::of(std::string_view agent) const {
  std::vector<PermissionRule> rules;
  const auto take = [&](const Listed& listed) {
    if (!listed.fault.empty()) throw Failure(listed.fault);
    rules.insert(rules.end(), listed.rules.begin(), listed.rules.end());
  };
  take(for_all_);
  const auto own = own_.find(canonical_agent_config_id(agent));
  if (own != own_.end()) take(own->second);
  return rules;
}

}  // namespace brask
