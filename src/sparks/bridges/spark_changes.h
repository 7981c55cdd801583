// What the commands of Sparks have in common: the ids that they are called with, and the events
// that tell of a change.
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

#include "base/rpc/call.h"

namespace brask {

inline std::string spark_id_of(const Call& call) {
  return call.deciding_text("sparkId", "spark_id");
}
// Pages know themselves by another name.
inline std::string app_id_of(const Call& call) {
  return call.deciding_text("sparkId", "spark_id", "appId");
}

// Lists hear of every change; the others are told by name, with the same words.
void tell_spark_changed(const EventBus& events, const std::string& id, std::string_view action,
                        std::initializer_list<std::string_view> names, const JsonObject& more = {});

}  // namespace brask
