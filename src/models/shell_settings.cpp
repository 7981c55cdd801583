/*
 * Instantiates the JSON code of HooksConfig and reads a permission policy from its name.
 */
#include "models/shell_settings.h"

#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"

namespace brask {

template struct RecordCode<HooksConfig>;

std::optional<BashPermissionPolicy> parse_permission_policy(std::string_view name) {
  const std::string word = to_lower(trim(name));
  // These short names aren't in words(), so they are matched before from_word.
  if (word == "ask") return BashPermissionPolicy::always_ask;
  if (word == "auto" || word == "allow") return BashPermissionPolicy::auto_approve;
  return from_word<BashPermissionPolicy>(word);
}

}  // namespace brask
