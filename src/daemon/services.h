// What the families of commands share. Lives as long as the process.
#pragma once

#include "chat/live_sessions.h"
#include "sessions/store/session_store.h"
#include "settings/account_identity.h"
#include "settings/config/config_store.h"
#include "settings/storage_roots.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

struct Services {
  explicit Services(const StorageRoots& roots) : roots(roots) {}

  const StorageRoots roots;
  ConfigStore config{config_path(roots)};
  AccountIdentity account{account_identity_path(roots)};
  WorkspaceStore workspaces{roots};
  SessionStore sessions{roots};
  LiveSessions chats{config, sessions};
};

}  // namespace brask
