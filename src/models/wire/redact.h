// Takes credentials out of texts that services, proxies and libraries write.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace brask {

struct EngineSettings;

// All that a request with this configuration could give away. Longer ones come first.
std::vector<std::string> secrets_of(const EngineSettings& config,
                                    const std::optional<std::string>& api_key);

// Puts "[REDACTED]" in the place of the secrets and of whatever else looks like one.
// What is too long to be looked through is left out whole.
std::string without_secrets(std::string_view text, const std::vector<std::string>& secrets);

}  // namespace brask
