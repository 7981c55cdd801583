// only_filled: an object without the members that say nothing, which are null or lists without
// items.
//
//   return only_filled({{"id", agent.id}, {"color", agent.color}, {"tools", agent.tools}});
#pragma once

#include <vector>

#include "base/json/json.h"

namespace brask {

inline JsonObject only_filled(JsonObject all) {
  std::vector<JsonMember> filled;
  for (JsonMember& member : all) {
    const JsonArray* const list = member.value.array();
    if (!member.value.is_null() && !(list && list->empty())) filled.push_back(std::move(member));
  }
  return JsonObject::of(std::move(filled));
}

}  // namespace brask
