// certain_boolean: whether somebody says yes to what can't be taken back. A "no" of another type
// must not count as a yes.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/failure.h"
#include "base/json/json.h"

namespace brask {

// Nothing where the member is missing. Throws Failure when it's neither true nor false.
inline std::optional<bool> certain_boolean(const Json& value, std::string_view name) {
  const auto boolean = value[name].boolean();
  if (!boolean && !value[name].is_null()) {
    throw Failure("'" + std::string(name) + "' has to be true or false");
  }
  return boolean;
}

}  // namespace brask
