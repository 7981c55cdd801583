#include "remote/host/peer_events.h"

#include "base/log/log.h"
#include "base/text/joined.h"
#include "remote/host/pushed_settings.h"

namespace brask {

namespace {

// As the application hears it.
Json show(const PeerCall& call) {
  call.host.events.emit(call.name, tag_peer_event_source(call.arguments, call.device_id));
  return nullptr;
}

// Another device has new settings for this one.
Json take_settings(const PeerCall& call) {
  const PeerHost& host = call.host;
  try {
    const Json* settings = call.arguments.find("patch");
    if (!settings) settings = call.arguments.find("settings");
    Json applied = {{"applied", true}, {"keys", JsonArray()}};
    if (settings && settings->object()) {
      PushedSettings pushed = judge_pushed_settings(*settings->object());
      for (auto& [key, value] : pushed.accepted) {
        host.config.set(key, std::move(value), host.events);
        applied.array("keys")->emplace_back(key);
      }
      if (!pushed.refused.empty()) {
        applied.set("applied", !pushed.accepted.empty());
        applied.set("refused", JsonArray(pushed.refused.begin(), pushed.refused.end()));
        log_warning("relay", "Device " + call.device_id + " may not change these settings here: " +
                                 joined(pushed.refused, ", "));
      }
    } else {
      host.config.reload();
    }
    host.events.emit(call.name, tag_peer_event_source(applied, call.device_id));
  } catch (const Failure& failure) {
    log_warning("relay",
                "Failed to apply remote settings from " + call.device_id + ": " + failure.what());
    return show(call);
  }
  return nullptr;
}

constexpr HostCommand kEvents[] = {{"account://settings-applied", take_settings, kTakesEffect},
                                   {"terminal_event", show},
                                   {"session-record", show},
                                   {"file-system-changed", show},
                                   {"file-watch-status-changed", show},
                                   {"workspace-catalog-changed", show},
                                   {"session-interaction-changed", show},
                                   {"permission://event", show},
                                   {"brask://chief-alert", show},
                                   {"cron://jobs-changed", show},
                                   {"relay://session-gap", show},
                                   {"relay://session-ready", show},
                                   {"brask://item-updated", show},
                                   {"brask://worker-updated", show},
                                   {"brask://bg-job-updated", show},
                                   {"brask://turn-queue-updated", show},
                                   {"brask://super-agent-updated", show},
                                   {"ai://model-catalog-updated", show},
                                   {"backend-event-toolterminalready", show},
                                   {"backend-event-toolexecutionerror", show},
                                   {"backend-event-acppermissionrequest", show},
                                   {"backend-event-toolexecutionstarted", show},
                                   {"backend-event-toolcallconfirmation", show},
                                   {"backend-event-mcpinteractionrequest", show},
                                   {"backend-event-toolexecutionprogress", show},
                                   {"backend-event-toolawaitinguserinput", show},
                                   {"backend-event-toolexecutioncompleted", show},
                                   {"backend-event-backgroundcommandlifecycle", show}};

}  // namespace

std::span<const HostCommand> peer_events() { return kEvents; }

Json execute_on_device(const PeerCall& call) {
  const Json& wanted = call.arguments;
  call.host.events.emit("account://execute-on-device",
                        tag_peer_event_source({{"agentType", wanted["agent_type"]},
                                               {"content", wanted["content"]},
                                               {"sessionId", wanted["session_id"]},
                                               {"workspacePath", wanted["workspace_path"]}},
                                              call.device_id));
  return nullptr;
}

bool is_host_event(std::string_view name) {
  return name.starts_with("host://") || name.starts_with("app-update://") ||
         name.starts_with("account://") || name == "agentic://marivex-control-request";
}

Json tag_peer_event_source(Json payload, std::string_view device_id) {
  if (!payload.object()) payload = Json{{"__marivexSourcePayload", std::move(payload)}};
  payload.set("__marivexSourceDeviceId", device_id);
  return payload;
}

}  // namespace brask
