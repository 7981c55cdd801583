/*
 * Answers small questions about an agent's text fields, ignoring case for the engine type and
 * preset, and outer spaces for the preset and slug.
 */
#include "rooms/protocol/mounted_agent.h"

#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "rooms/protocol/room_ids.h"

namespace brask {

template struct RecordCode<MountedAgentInfo>;

bool MountedAgentInfo::is_tavel_webhook() const {
  return equal_ignoring_case(engine_type, "tavel_webhook");
}

std::optional<std::string> MountedAgentInfo::normalize_role_preset(std::string_view text) {
  std::string preset = to_lower(trim(text));
  if (preset == "builder" || preset == "reviewer" || preset == "general") return preset;
  return std::nullopt;
}

bool MountedAgentInfo::validate_endpoint_slug(std::string_view text) {
  const std::string_view slug = trim(text);
  // The length check runs first, so slug[0] is not read from an empty text.
  return is_id(slug, 1, 48) && slug[0] != '-' && slug[0] != '_';
}

}  // namespace brask
