// ReadableItems: a list in a saved document, of which some items may be of a kind that only a newer
// version knows. They cost nobody the others, and stay in the document.
#pragma once

#include <vector>

#include "base/json/json.h"

namespace brask {

template <class T>
struct ReadableItems : std::vector<T> {
  JsonArray unreadable;  // written behind the others
};

}  // namespace brask
