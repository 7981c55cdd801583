// The parts of which schemas are made, such as those of what agents may say to a tool:
//
//   members({{"title", kFilledText}, {"tags", kTexts}, {"limit", kCount}}, {"title"})
#pragma once

#include "base/json/json.h"

namespace brask::schema {

inline const Json kText = {{"type", "string"}};
inline const Json kFilledText = {{"type", "string"}, {"minLength", 1}};
inline const Json kTexts = {{"type", "array"}, {"items", kText}};
inline const Json kYesOrNo = {{"type", "boolean"}};
inline const Json kCount = {{"type", "integer"}, {"minimum", 1}};

inline Json one_of(JsonArray words) { return {{"type", "string"}, {"enum", std::move(words)}}; }

// An object with these members and no others.
inline Json members(const Json& properties = JsonObject(), JsonArray required = {}) {
  return {{"type", "object"},
          {"properties", properties},
          {"required", std::move(required)},
          {"additionalProperties", false}};
}

}  // namespace brask::schema
