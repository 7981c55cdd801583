// Where the requests of a model service go.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/net/http_client.h"

namespace brask {

struct EngineSettings;

// The whole address of the configuration, or its base and `path`: "/chat/completions".
std::string resolve_endpoint(const EngineSettings& config, std::string_view path);

// The address of `path` below a base as people write it: with the version or even the whole path,
// and with a query, which stays at the end. One that ends with "#" is used exactly as it stands.
std::string address_below(std::string_view base, std::string_view path);

// The proxy that requests go through; without one the environment says which.
std::optional<HttpSettings::Proxy> proxy_of(const EngineSettings& config);

// A session's id as services want it: a UUID in its usual form, anything else as it is.
std::string session_header_value(std::string_view session_id);

}  // namespace brask
