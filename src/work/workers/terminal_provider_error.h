// Telling an agent's last words from those of a model service that has refused to answer: some
// programs pass these on as if the agent had said them.
#pragma once

#include <optional>
#include <string_view>

namespace brask {

// "provider_quota_reached" or "provider_error_banner". Nothing for what an agent would say.
std::optional<std::string_view> detect_terminal_provider_error(std::string_view last_words);

}  // namespace brask
