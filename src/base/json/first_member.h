// Reading a member that may stand under several names, which are tried in order. A value
// that is no object has no members.
#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"
#include "base/text/trim.h"

namespace brask {

using MemberNames = std::initializer_list<std::string_view>;

// The first that is there at all, whatever it is; null when there is none.
inline const Json& first_member(const Json& value, MemberNames names) {
  static const Json none;
  for (const std::string_view name : names) {
    if (const Json* member = value.find(name)) return *member;
  }
  return none;
}

// A text without the white space around it. Nothing when it is blank or no text.
inline std::optional<std::string> trimmed_text(const Json& value) {
  const std::string_view text = trim(value.text().value_or(""));
  return text.empty() ? std::nullopt : std::optional(std::string(text));
}

// The first that is a text decides, as it stands, blank or not.
inline std::optional<std::string_view> deciding_text(const Json& value, MemberNames names) {
  for (const std::string_view name : names) {
    if (const auto text = value[name].text()) return text;
  }
  return std::nullopt;
}
// The same without the white space around it; when that leaves nothing, there is none.
inline std::optional<std::string> filled_deciding_text(const Json& value, MemberNames names) {
  return trimmed_text(Json(deciding_text(value, names)));
}

// These pass over what is of another type, and the first one over blank texts as well.
inline std::optional<std::string> first_text(const Json& value, MemberNames names) {
  for (const std::string_view name : names) {
    if (auto text = trimmed_text(value[name])) return text;
  }
  return std::nullopt;
}

inline std::optional<bool> first_boolean(const Json& value, MemberNames names) {
  for (const std::string_view name : names) {
    if (const auto boolean = value[name].boolean()) return boolean;
  }
  return std::nullopt;
}

inline std::optional<std::int64_t> first_integer(const Json& value, MemberNames names) {
  for (const std::string_view name : names) {
    if (const auto integer = value[name].integer()) return integer;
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
