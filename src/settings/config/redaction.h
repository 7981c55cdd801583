// Keeping the secrets among the settings out of events and logs.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"

namespace brask {

inline constexpr std::string_view kRedacted = "[REDACTED]";

// Whether a member of that name holds a secret: "apiKey" does, "hotkey" doesn't.
bool is_sensitive_config_key(std::string_view key);

// The value with every secret in it masked; all of it when the path names one.
Json redact_config_value(std::string_view path, const Json& value);

// The application sends back what it has been shown: entries of a list whose secrets are masked get
// those of the stored entry with the same id.
Json with_stored_secrets(const Json& stored, const Json& incoming);

// Where `incoming` would put the mask in the place of a real secret, if anywhere.
std::optional<std::string> find_redacted_overwrite(const Json& existing, const Json& incoming,
                                                   const std::string& path = "");

}  // namespace brask
