// The bus and the schedules of Sparks, for their pages and for the application.

#include "base/text/fill_in.h"
#include "sparks/bridges/spark_changes.h"
#include "sparks/commands/spark_commands.h"

namespace brask {

namespace {

// The answer is built only once store.require has returned, so a Spark that lacks the permission
// gets the refusal and no capability.
Json authorize(const SparkStore& store, const Call& call) {
  const std::string id = spark_id_of(call);
  const Json* asked = call.params().find("capability");
  if (!asked) throw Failure("Missing 'capability' parameter");
  // A value that isn't text is looked up as an empty name, so only an absent one gets the message
  // about the missing parameter.
  const BusCapability* capability = find_bus_capability(asked->text().value_or(""));
  if (!capability) {
    throw Failure(
        fill_in("Invalid Brask Bus capability: unknown variant `{}`, expected one of "
                "`items.read`, `items.write`, `workspace.read`, `workspace.subscribe`, "
                "`schedule.run`",
                asked->text().value_or("")));
  }
  store.require(id, capability->permission,
                fill_in("spark {} does not declare required permission for capability {}", id,
                        capability->title));
  return {{"capability", capability->name}, {"permission", to_word(capability->permission)}};
}

}  // namespace

// The handlers keep references to the store, the bus and the schedules, so all three must outlive
// the router's use of them.
void add_spark_bus_commands(Router& router, const SparkStore& store, SparkBus& bus,
                            SparkSchedules& schedules) {
  router.add("brask_spark_bus_authorize", quick_for_spark(),
             [&](Call& call) { return authorize(store, call); });
  router.add("brask_spark_bus_call", for_spark(), [&](Call& call) {
    const std::string id = app_id_of(call);
    const std::string method = call.deciding_text("method");
    // A method without parameters gets an empty object, so a caller may leave "params" out.
    const Json* params = call.params().find("params");
    return bus.call(id, method, params ? *params : Json(JsonObject()));
  });
  router.add("brask_spark_schedule_list", quick_for_spark(), [&](Call& call) -> Json {
    return {{"jobs", to_json(schedules.list(app_id_of(call)))}};
  });
  router.add("brask_spark_schedule_cancel", urgent(), [&](Call& call) {
    const std::string id = app_id_of(call);
    // The cancelling comes first: if it throws, the bus still keeps what it holds for this Spark.
    // Only a boolean true in "all" makes the bus forget; a text "true" doesn't count.
    Json answer = change_schedules(schedules, id, "cancel", call.params());
    // Whoever takes all from it wants to hear nothing more of it.
    if (call.params()["all"].boolean() == true) bus.forget(id);
    return answer;
  });
}

}  // namespace brask
