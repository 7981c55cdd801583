/*
 * Gives the first non-null parameter among several names, else a static null whose reference stays
 * valid.
 */
#include "base/rpc/call.h"

namespace brask {

const Json& Call::first(std::initializer_list<std::string_view> names) const {
  static const Json null;
  for (const std::string_view name : names) {
    if (const Json* value = params().find(name); value && !value->is_null()) return *value;
  }
  return null;
}

}  // namespace brask
