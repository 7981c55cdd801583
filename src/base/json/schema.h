// The parts of which schemas are made, such as those of what agents may say to a tool:
//
//   members({{"title", kFilledText}, {"tags", kTexts}, {"limit", kCount}}, {"title"})
#pragma once

#include <cstdint>
#include <string_view>
#include <utility>

#include "base/json/json.h"

namespace brask::schema {

inline const Json kText = {{"type", "string"}};
inline const Json kFilledText = {{"type", "string"}, {"minLength", 1}};
inline const Json kTexts = {{"type", "array"}, {"items", kText}};
inline const Json kYesOrNo = {{"type", "boolean"}};
inline const Json kCount = {{"type", "integer"}, {"minimum", 1}};

inline Json one_of(JsonArray words) { return {{"type", "string"}, {"enum", std::move(words)}}; }
inline Json number(std::uint64_t least, std::uint64_t most) {
  return {{"type", "integer"}, {"minimum", least}, {"maximum", most}};
}
inline Json list_of(Json items) { return {{"type", "array"}, {"items", std::move(items)}}; }
inline Json filled_list_of(Json items) {
  return {{"type", "array"}, {"minItems", 1}, {"items", std::move(items)}};
}

// With words for who has to fill it in.
inline Json described(Json schema, std::string_view words) {
  schema.set("description", words);
  return schema;
}

// An object with these members and no others.
inline Json members(const Json& properties = JsonObject(), JsonArray required = {}) {
  return {{"type", "object"},
          {"properties", properties},
          {"required", std::move(required)},
          {"additionalProperties", false}};
}

}  // namespace brask::schema
