#include <set>

#include "remote/control/relay_commands.h"

namespace brask {

namespace {

struct PeerState {
  std::atomic<bool> is_ready = false;  // the application, for what other devices want of it
  Guarded<std::set<std::string>> controllers;
};

bool flag(const Call& call, const std::string& name) {
  const auto value = call.params()[name].boolean();
  if (!value) throw Failure("Missing '" + name + "' boolean parameter");
  return *value;
}

}  // namespace

void add_peer_commands(Router& router, const RelayBridge& relay) {
  const auto state = std::make_shared<PeerState>();
  router.add("peer_host_bridge_ready", [state](Call& call) -> Json {
    state->is_ready = flag(call, "ready");
    call.events().emit("peer-host://bridge-ready", {{"ready", state->is_ready.load()}});
    return nullptr;
  });
  router.add("peer_mode_ping", [state, &relay](Call&) -> Json {
    return {{"capabilities",
             {{"cancel_tool", true}, {"peer_attachment_status_v1", true}, {"tool_catalog", true}}},
            {"device_id", relay.host().device.get().device_id},
            {"host_type", "desktop"},
            {"host_ui_ready", state->is_ready.load()},
            {"ok", true},
            {"peer", true},
            {"surface_registry_digest", "brask-daemon-v1"}};
  });
  for (const std::string action : {"attach", "detach"}) {
    router.add("peer_control_" + action, [state, action, &relay](Call& call) -> Json {
      const std::string id = call.deciding_text("controllerDeviceId", "controller_device_id");
      // Nothing that a removed device says gets this far, so it's the user who wants it back.
      if (action == "attach") relay.let_in(id);
      std::size_t count = 0;
      {
        const auto controllers = state->controllers.lock();
        if (action == "attach") {
          controllers->insert(id);
        } else {
          controllers->erase(id);
        }
        count = controllers->size();
      }
      call.events().emit("peer-host://controllers-changed",
                         {{"action", action}, {"controllerDeviceId", id}, {"count", count}});
      return nullptr;
    });
  }
  // The application says so, and nobody here asks.
  router.add("peer_controller_set_active", [](Call& call) -> Json {
    flag(call, "active");
    return nullptr;
  });
  // Nothing is asked of the application in this way, so no answer can be right.
  router.add("peer_host_invoke_complete", [](Call& call) -> Json {
    throw Failure("unknown peer host invoke id: " + call.deciding_text("id"));
  });
}

}  // namespace brask
