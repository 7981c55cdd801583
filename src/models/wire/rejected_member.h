// Services that speak the format of OpenAI differ in the optional members that they
// take. What one of them refuses is left out from then on.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace brask {

// The optional member of a request that an error message complains about, if it is one
// that the request can do without, or that the message itself names another for.
std::optional<std::string> rejected_optional_member(std::string_view error);

// The limit of an answer has two names, and models that think take only the newer one. Null for any
// other member.
const char* other_limit_name(std::string_view name);

}  // namespace brask
