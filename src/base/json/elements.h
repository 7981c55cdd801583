// elements: what stands in an array, for loops.
//
//   for (const Json& image : elements(message["images"])) …
#pragma once

#include <span>

#include "base/json/json.h"

namespace brask {

// A value that is no array has none. They belong to the value, and aren't copied.
inline std::span<const Json> elements(const Json& value) {
  const JsonArray* all = value.array();
  return all ? std::span<const Json>(*all) : std::span<const Json>();
}
std::span<const Json> elements(Json&& gone) = delete;  // before the loop begins

}  // namespace brask
