// Reading a member that may stand under several names.
//
// Each function tries the names in order and gives the first member that has the type:
// what is missing, blank or of another type is passed over. A value that is no object
// has no members.
#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"
#include "base/text/trim.h"

namespace brask {

using MemberNames = std::initializer_list<std::string_view>;

// Without the white space around it.
inline std::optional<std::string> first_text(const Json& value, MemberNames names) {
  for (const std::string_view name : names) {
    const auto text = value[name].text();
    if (text && !is_blank(*text)) return std::string(trim(*text));
  }
  return std::nullopt;
}

inline std::optional<bool> first_boolean(const Json& value, MemberNames names) {
  for (const std::string_view name : names) {
    if (const auto boolean = value[name].boolean()) return boolean;
  }
  return std::nullopt;
}

inline std::optional<std::uint64_t> first_natural(const Json& value, MemberNames names) {
  for (const std::string_view name : names) {
    if (const auto natural = value[name].natural()) return natural;
  }
  return std::nullopt;
}

}  // namespace brask
