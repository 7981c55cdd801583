// What the commands of Sparks have in common: how they read what they are called with, and the
// events that tell of a change.
#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/first_member.h"
#include "base/rpc/call.h"

namespace brask {

inline std::string spark_id_of(const Call& call) {
  return call.deciding_text("sparkId", "spark_id");
}
// Pages know themselves by another name.
inline std::string app_id_of(const Call& call) {
  return call.deciding_text("sparkId", "spark_id", "appId");
}

// A text as it was given under the first of the names that has one, also a blank one.
inline std::optional<std::string> given_text(const Json& params, MemberNames names) {
  const auto text = deciding_text(params, names);
  return text ? std::optional(std::string(*text)) : std::nullopt;
}

// Lists hear of every change; the others are told by name, with the same words.
void tell_spark_changed(const EventBus& events, const std::string& id, std::string_view action,
                        std::initializer_list<std::string_view> names, const JsonObject& more = {});

}  // namespace brask
