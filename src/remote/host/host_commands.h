// execute_host_command: what this host does for the user's other devices.
#pragma once

#include <string>
#include <string_view>

#include "base/json/json.h"
#include "base/rpc/router.h"
#include "relay/device_deeds.h"
#include "relay/device_record.h"
#include "remote/host/catalog_stream.h"
#include "remote/protocol/remote_command.h"
#include "sessions/store/session_store.h"
#include "settings/config/config_store.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

// What other devices may reach. All of it has to outlive whoever uses it.
struct PeerHost {
  const Router& commands;
  SessionStore& sessions;
  WorkspaceStore& workspaces;
  ConfigStore& config;
  const DeviceRecord& device;
  DeviceDeeds& deeds;
  const EventBus events;
};

// A command or event of another device, on its way to what it does here.
struct PeerCall {
  const PeerHost& host;
  HostCatalogStream& stream;
  const std::string& device_id;  // of the other device
  std::string_view name;
  const Json& arguments;
};

struct HostCommand {
  std::string_view name;
  Json (*run)(const PeerCall& call);
  // A command that takes effect needs the user's leave to control this machine, and counts only
  // once: a relay may keep a message and bring it again at any time.
  bool takes_effect = false;
};
inline constexpr bool kTakesEffect = true;

bool takes_effect(const RemoteCommand& command);

// Does what another device wants, if it's something that other devices may have done here. Gives
// the answer, which is null where nobody waits for one. Throws Failure.
Json execute_host_command(const PeerHost& host, HostCatalogStream& stream,
                          const RemoteCommand& command, const std::string& device_id);

}  // namespace brask
