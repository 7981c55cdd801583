// Where the requests of a model service go.
#pragma once

#include <string>
#include <string_view>

#include "models/engine_config.h"

namespace brask {

// The full address of the configuration, or its base and `path`: "/chat/completions". Where
// the configuration has no base either, the usual one of the service.
std::string resolve_endpoint(const CorvaleConfig& config, std::string_view usual_base,
                             std::string_view path);

// A session's id as services want it: a UUID in its usual form, anything else as it is.
std::string session_header_value(std::string_view session_id);

}  // namespace brask
