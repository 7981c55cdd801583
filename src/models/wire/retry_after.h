// When a service wants to be asked again, in seconds.
#pragma once

#include <optional>

#include "base/json/json.h"
#include "base/net/http_client.h"

namespace brask {

// From the headers, or else from the reply itself.
std::optional<double> retry_after(const HttpHead& head, const Json& reply);

}  // namespace brask
