#include "remote/host/peer_events.h"

#include <algorithm>

namespace brask {

bool should_fanout_peer_ui_event(std::string_view name) {
  constexpr std::string_view kNames[] = {"terminal_event",
                                         "session-record",
                                         "file-system-changed",
                                         "file-watch-status-changed",
                                         "workspace-catalog-changed",
                                         "session-interaction-changed",
                                         "permission://event",
                                         "brask://chief-alert",
                                         "cron://jobs-changed",
                                         "relay://session-gap",
                                         "relay://session-ready",
                                         "brask://item-updated",
                                         "brask://worker-updated",
                                         "brask://bg-job-updated",
                                         "brask://turn-queue-updated",
                                         "brask://super-agent-updated",
                                         "ai://model-catalog-updated",
                                         "account://settings-applied",
                                         "backend-event-toolterminalready",
                                         "backend-event-toolexecutionerror",
                                         "backend-event-acppermissionrequest",
                                         "backend-event-toolexecutionstarted",
                                         "backend-event-toolcallconfirmation",
                                         "backend-event-mcpinteractionrequest",
                                         "backend-event-toolexecutionprogress",
                                         "backend-event-toolawaitinguserinput",
                                         "backend-event-toolexecutioncompleted",
                                         "backend-event-backgroundcommandlifecycle"};
  return std::ranges::find(kNames, name) != std::end(kNames);
}

bool is_host_event(std::string_view name) {
  return name.starts_with("host://") || name.starts_with("app-update://") ||
         name == "agentic://marivex-control-request";
}

Json tag_peer_event_source(Json payload, std::string_view device_id) {
  if (!payload.object()) payload = Json{{"__marivexSourcePayload", std::move(payload)}};
  payload.set("__marivexSourceDeviceId", device_id);
  return payload;
}

}  // namespace brask
