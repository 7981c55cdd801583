// What a turn of an external agent has used up, as it tells with its answer.
#pragma once

#include <optional>
#include <string>

#include "external_agents/client/acp_turns.h"
#include "external_agents/sessions/session_options.h"
#include "sessions/usage/usage_record.h"

namespace brask {

// Nothing when the agent tells nothing. `options` name the model where the answer doesn't. Whose
// turn it was is for the caller to fill in.
std::optional<StoredTokenUsageRecord> turn_usage(const acp::PromptResponse& answer,
                                                 const std::string& client_id,
                                                 const std::optional<AcpSessionOptions>& options);

}  // namespace brask
