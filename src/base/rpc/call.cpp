#include "base/rpc/call.h"

#include "base/text/trim.h"

namespace brask {

const Json& Call::first(std::initializer_list<std::string_view> names) const {
  static const Json null;
  for (const std::string_view name : names) {
    if (const Json* value = params().find(name); value && !value->is_null()) return *value;
  }
  return null;
}

std::optional<std::string> Call::filled(const Json& value) {
  const auto text = trim(value.text().value_or(""));
  return text.empty() ? std::nullopt : std::optional(std::string(text));
}

}  // namespace brask
