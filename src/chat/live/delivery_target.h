// Where deliveries go: prompts that tell what delegated work has come to. The assistant that had
// delegated it sums it up for the user, in the conversation where the work was asked for.
#pragma once

#include <string>
#include <string_view>

#include "settings/config/language.h"

namespace brask {

class SessionStore;

// What the metadata of such a prompt say of its origin.
inline constexpr std::string_view kDeliveryOrigin = "brask-super-agent-delivery";
// The same of one that tells of the end of a background job.
inline constexpr std::string_view kJobOrigin = "brask_bg_job";
// What the user sees in place of a text that is meant for the assistant.
inline constexpr Wording kDeliveryLabel = {"Delivery", "「协作交付」", "「協作交付」"};

inline constexpr std::string_view kNoDeliveryTarget = "Chief delivery target no longer exists";

// Throws Failure unless the session is a conversation of that assistant on this machine, in the
// workspace of that id, and still in use.
void require_delivery_target(SessionStore& sessions, const std::string& session_id,
                             const std::string& workspace_id);

// What has become of such a prompt, for those who want to know.
struct DeliveryLog {
  std::string delegation_id;
  std::string mission_id;
  std::string chief_session_id = {};
  std::string status = {};
  std::string reason = {};
  std::string turn_id = {};
};
void log_delivery(const DeliveryLog& it);

}  // namespace brask
