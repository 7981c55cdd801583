// TOML, read as JSON values.
#pragma once

#include <string_view>

#include "base/failure.h"
#include "base/json/json.h"

namespace brask {

// Reads one document. Dates and times are texts as they stand there, and so are infinite
// numbers. Throws Failure with the place of the fault.
Json parse_toml(std::string_view text);

}  // namespace brask
