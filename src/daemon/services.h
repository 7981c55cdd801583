// What the families of commands share. Lives as long as the process.
#pragma once

#include "chat/live_sessions.h"
#include "sessions/store/session_store.h"
#include "settings/account_identity.h"
#include "settings/config/config_store.h"
#include "settings/storage_roots.h"
#include "workspaces/catalog/workspace_ext_state.h"
#include "workspaces/catalog/workspace_store.h"
#include "workspaces/files/file_routing.h"
#include "workspaces/search/file_search_commands.h"
#include "workspaces/transfers/transfer_commands.h"
#include "workspaces/watching/file_watch.h"

namespace brask {

struct Services {
  explicit Services(const StorageRoots& roots) : roots(roots) {}

  const StorageRoots roots;
  ConfigStore config{config_path(roots)};
  AccountIdentity account{account_identity_path(roots)};
  WorkspaceStore workspaces{roots};
  FileSearches file_searches;
  Transfers transfers;
  FileWatch file_watch;
  WorkspaceExtState workspace_ext_state{workspace_ext_state_path(roots)};
  const FileRouting file_routing{workspaces, workspace_ext_state};
  SessionStore sessions{roots};
  LiveSessions chats{config, sessions};
};

}  // namespace brask
