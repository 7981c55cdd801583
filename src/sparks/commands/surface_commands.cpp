/*
 * Turns four named calls into calls on the SurfaceBridge given at registration: a surface says
 * that it is ready or reports a result, and agent tools are listed or invoked. Two small records
 * name the fields that are read from a call. The handlers keep the bridge by reference, so it has
 * to live as long as the router may run them.
 */
#include "base/json/first_member.h"
#include "base/json/record_code.h"
#include "sparks/bridges/spark_changes.h"
#include "sparks/commands/spark_commands.h"

namespace brask {

namespace {

struct SurfaceReady {
  bool ready = false;

  static void fields(auto& f, auto& it) { f("ready", it.ready); }
};

struct SurfaceReport {
  std::string request_id;
  bool success = false;
  Json result;
  std::optional<std::string> error;

  static void fields(auto& f, auto& it) {
    f("requestId", it.request_id, alias("request_id"));
    f("success", it.success);
    f("result", it.result);
    f("error", it.error);
  }
};

}  // namespace

void add_spark_surface_commands(Router& router, SurfaceBridge& surfaces) {
  router.add("brask_spark_surface_mark_ready", [&](Call& call) {
    surfaces.mark_ready(call.read<SurfaceReady>().ready);
    return Json();
  });
  router.add("brask_spark_surface_report_result", urgent(), [&](Call& call) {
    const auto report = call.read<SurfaceReport>();
    surfaces.report(report.request_id, report.success, report.result, report.error);
    return Json();
  });
  router.add("brask_spark_agent_tools_list", [&](Call& call) {
    return surfaces.list_agent_tools(call.optional_deciding_text("sparkId", "spark_id", "appId"));
  });
  router.add("brask_spark_agent_tool_invoke", [&](Call& call) {
    const Json& params = call.params();
    // The tool's own arguments lie one level deeper, under "params" in the params of the call.
    const Json* arguments = params.find("params");
    // An absent autoWake gives no boolean, and that differs from false: waking is on unless the
    // call says a literal false.
    return surfaces.invoke_agent_tool(
        {.spark = app_id_of(call),
         .tool = call.deciding_text("toolName", "tool_name"),
         .params = arguments ? *arguments : Json(JsonObject()),
         .wakes = first_member(params, {"autoWake", "auto_wake"}).boolean() != false,
         .timeout_ms = first_member(params, {"timeoutMs", "timeout_ms"}).natural()});
  });
}

}  // namespace brask
