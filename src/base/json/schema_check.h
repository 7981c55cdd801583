// schema_fault: whether a value is what a schema asks for.
#pragma once

#include <optional>
#include <string>

#include "base/json/json.h"

namespace brask {

// The first thing that is wrong, such as "steps: items[2]: title: string shorter than 1". Nothing
// when all is well. Of JSON Schema it knows "type", "enum", "minimum", "maximum", the limits for
// the length of texts and arrays, "items", "properties", "required" and "additionalProperties":
// false. All else, and what is written wrongly there, asks for nothing.
std::optional<std::string> schema_fault(const Json& value, const Json& schema);

}  // namespace brask
