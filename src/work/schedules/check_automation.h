// What has to be right about an automation before it is stored.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "work/schedules/automation_records.h"

namespace brask {

// Gives the digest of the secret for a webhook: `known` when the secret is only masked. Throws
// Failure with what the user has to mend.
std::optional<std::string> validate_automation_input(const AutomationInput& input, std::int64_t now,
                                                     const std::optional<std::string>& known);

}  // namespace brask
