// memory_of: about how much memory a value takes.
#pragma once

#include <cstddef>
#include <string_view>

#include "base/json/json.h"

namespace brask {

// With all that it holds. Much cheaper than writing it.
inline std::size_t memory_of(const Json& value) {
  std::size_t size = sizeof(Json);
  if (const auto text = value.text()) {
    size += text->size();
  } else if (const JsonArray* items = value.array()) {
    for (const Json& item : *items) size += memory_of(item);
  } else if (const JsonObject* members = value.object()) {
    for (const auto& [name, member] : *members) {
      size += sizeof(JsonName) + std::string_view(name).size() + memory_of(member);
    }
  }
  return size;
}

}  // namespace brask
