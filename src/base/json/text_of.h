// text_of: texts in JSON, for whoever keeps them longer than the value that holds them.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json/first_member.h"

namespace brask {

// Nothing when it is no text.
inline std::optional<std::string> text_of(const Json& value) {
  return std::optional<std::string>(value.text());
}
// The text that stands under the first of the names that has one, even when it is blank.
inline std::optional<std::string> text_of(const Json& value, MemberNames names) {
  return std::optional<std::string>(deciding_text(value, names));
}

inline std::string text_or(const Json& value, std::string_view otherwise = "") {
  return std::string(value.text().value_or(otherwise));
}

}  // namespace brask
