// as_list: texts, numbers or other values that JSON has, as a list of it.
#pragma once

#include "base/json/json.h"

namespace brask {

JsonArray as_list(const auto& values) { return JsonArray(values.begin(), values.end()); }

}  // namespace brask
