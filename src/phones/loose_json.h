// Reading JSON whose members go by several names: events of the host, and what its commands answer.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json/text_of.h"

namespace brask {

using OptionalText = std::optional<std::string>;

// A moment in seconds since 1970, of the first name that has one: as a text, in seconds or in
// milliseconds.
std::optional<std::int64_t> seconds_of(const Json& value, MemberNames names);

}  // namespace brask
