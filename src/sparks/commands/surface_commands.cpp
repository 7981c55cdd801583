#include "base/json/certain_boolean.h"
#include "base/json/text_of.h"
#include "sparks/bridges/spark_changes.h"
#include "sparks/commands/spark_commands.h"

namespace brask {

void add_spark_surface_commands(Router& router, SurfaceBridge& surfaces) {
  router.add("brask_spark_surface_mark_ready", [&](Call& call) {
    surfaces.mark_ready(certain_boolean(call.params(), "ready").value_or(false));
    return Json();
  });
  router.add("brask_spark_surface_report_result", urgent(), [&](Call& call) {
    const Json& params = call.params();
    surfaces.report(deciding_text(params, {"requestId", "request_id"}).value_or(""),
                    certain_boolean(params, "success").value_or(false), params["result"],
                    text_of(params["error"]));
    return Json();
  });
  router.add("brask_spark_agent_tools_list", [&](Call& call) {
    return surfaces.list_agent_tools(call.optional_deciding_text("sparkId", "spark_id", "appId"));
  });
  router.add("brask_spark_agent_tool_invoke", [&](Call& call) {
    const Json& params = call.params();
    const Json* arguments = params.find("params");
    return surfaces.invoke_agent_tool(
        {.spark = app_id_of(call),
         .tool = call.deciding_text("toolName", "tool_name"),
         .params = arguments ? *arguments : Json(JsonObject()),
         .wakes = first_member(params, {"autoWake", "auto_wake"}).boolean() != false,
         .timeout_ms = first_member(params, {"timeoutMs", "timeout_ms"}).natural()});
  });
}

}  // namespace brask
