// execute_host_command: what this host does for the user's other devices.
#pragma once

#include <string>

#include "base/json/json.h"
#include "base/rpc/router.h"
#include "chat/live/live_sessions.h"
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
  LiveSessions& chats;
  SessionStore& sessions;
  WorkspaceStore& workspaces;
  ConfigStore& config;
  const DeviceRecord& device;
  const EventBus events;
};

// The answer, whatever becomes of it. `device_id` is who asks. Reading what there is and answering
// what agents ask is all that they may do here.
Json execute_host_command(const PeerHost& host, HostCatalogStream& stream,
                          const RemoteCommand& command, const std::string& device_id);

// Whether the command is such an answer.
bool answers_agent(const RemoteCommand& command);

}  // namespace brask
