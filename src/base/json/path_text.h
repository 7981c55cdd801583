// Reading the path of a file that somebody names. It counts as it stands, blanks at its ends
// included: "notes " is another file than "notes". Only a wholly blank one is missing.
#pragma once

#include <optional>
#include <string>

#include "base/failure.h"
#include "base/json/first_member.h"

namespace brask {

inline std::optional<std::string> path_text(const std::optional<std::string>& path) {
  return is_blank(path.value_or("")) ? std::nullopt : path;
}
inline std::optional<std::string> path_text(const Json& value) {
  return path_text(std::optional(std::string(value.text().value_or(""))));
}

// The first that is a text decides, even when it is blank.
inline std::optional<std::string> deciding_path(const Json& value, MemberNames names) {
  return path_text(Json(deciding_text(value, names)));
}
inline std::string required_path(const Json& value, MemberNames names) {
  auto path = deciding_path(value, names);
  if (!path) throw Failure("Missing '" + std::string(*names.begin()) + "' parameter");
  return *std::move(path);
}

// The first that isn't blank.
inline std::optional<std::string> first_path(const Json& value, MemberNames names) {
  for (const std::string_view name : names) {
    if (auto path = path_text(value[name])) return path;
  }
  return std::nullopt;
}

}  // namespace brask
