// Telling an agent's last words from those of a model service that has refused to answer: some
// programs pass these on as if the agent had said them.
#pragma once

#include <optional>
#include <string_view>

namespace brask {

// "provider_quota_reached" or "provider_error_banner". Nothing for what an agent would say.
std::optional<std::string_view> detect_terminal_provider_error(std::string_view last_words);
// The same for what an engine has said. Ours says by itself when a service has failed, so only
// agents of other programs ("acp:…") are looked at.
std::optional<std::string_view> detect_terminal_provider_error(std::string_view engine,
                                                               std::string_view last_words);

}  // namespace brask
