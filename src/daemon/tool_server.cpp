#include "daemon/tool_server.h"

#include "base/text/utf8.h"
#include "orchestration/agent_injection.h"
#include "orchestration/orchestration_commands.h"
#include "orchestration/session_tools.h"
#include "orchestration/tool_families.h"

namespace brask {

namespace {

SparkAccess spark_access(SparkServices& sparks) {
  return {.list = [&sparks](const std::optional<std::string>& spark) -> Json {
            return sparks.surfaces.list_agent_tools(spark);
          },
          .call =
              [&sparks](const SparkAccess::Call& call) {
                return sparks.surfaces.invoke_agent_tool({.spark = call.spark,
                                                          .tool = call.tool,
                                                          .params = call.params,
                                                          .wakes = call.wakes,
                                                          .timeout_ms = call.timeout_ms});
              }};
}

}  // namespace

ToolServerServices::ToolServerServices(Services& services, BackgroundWork& work,
                                       ChiefServices& chief, DesktopServices& desktop,
                                       SparkServices& sparks,
                                       ExternalAgentServices& external_agents)
    : host({worker_family(services.workspaces, work.workers, chief.store),
            item_family(work.items, services.events),
            chat_family(services.sessions, services.events), board_family(),
            memory_family(services.workspaces, services.memory), chief_family(chief.desk),
            job_family(work.jobs), browser_family(desktop.browsers),
            spark_family(spark_access(sparks))}) {
  services.session_parts.extensions.push_back(session_tools(host));
  external_agents.tool_server = [this](const AgentLaunch& launch) {
    const auto root = launch.place.root.here();
    return root ? server.endpoint(to_utf8(root->native()), launch.session_id) : std::nullopt;
  };
}

void ToolServerServices::connect(Router& router, Lifecycle& lifecycle) {
  add_orchestration_commands(router, server);
  lifecycle.start.push_back({"The tools for other agents", [this] { server.start(); }});
  lifecycle.stop.push_back({"The tools for other agents", [this] { server.stop(); }});
}

}  // namespace brask
