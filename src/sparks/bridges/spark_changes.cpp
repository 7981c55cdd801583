/*
 * Emits one payload, the caller's extra members plus id and action, first as the general event and
 * then under each given name in turn.
 */
#include "sparks/bridges/spark_changes.h"

namespace brask {

void tell_spark_changed(const EventBus& events, const std::string& id, std::string_view action,
                        std::initializer_list<std::string_view> names, const JsonObject& more) {
  JsonObject payload = more;
  payload.set("id", id);
  payload.set("sparkId", id);
  payload.set("action", action);
  events.emit("brask://sparks-changed", payload);
  for (const std::string_view name : names) events.emit(name, payload);
}

}  // namespace brask
