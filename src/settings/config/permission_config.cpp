#include "settings/config/permission_config.h"

#include "base/json/record_code.h"

namespace brask {

template struct RecordCode<PermissionRule>;

std::vector<PermissionRule> permission_rules(const Json& document) {
  const Json& found = document["tool_permissions"]["policy"]["rules"];
  std::vector<PermissionRule> rules;
  if (found.is_null()) return rules;
  if (!found.array()) throw JsonError("the rules are no list");
  for (const Json& rule : *found.array()) rules.push_back(from_json<PermissionRule>(rule));
  return rules;
}

}  // namespace brask
