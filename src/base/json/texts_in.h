// texts_in: the texts of a list.
#pragma once

#include <string>
#include <vector>

#include "base/json/json.h"

namespace brask {

// Whatever else is in the list is left out. A value that is no list has no texts.
inline std::vector<std::string> texts_in(const Json& value) {
  std::vector<std::string> texts;
  if (const JsonArray* items = value.array()) {
    for (const Json& item : *items) {
      if (const auto text = item.text()) texts.emplace_back(*text);
    }
  }
  return texts;
}

}  // namespace brask
