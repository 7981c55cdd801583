// What the families of commands share. Lives as long as the process.
#pragma once

#include "chat/live/live_sessions.h"
#include "models/catalog/model_catalog.h"
#include "models/pools/model_pools.h"
#include "models/providers/credentials.h"
#include "models/providers/subscriptions.h"
#include "models/public_catalog/catalog_service.h"
#include "sessions/store/session_store.h"
#include "sessions/usage/token_usage.h"
#include "settings/account_identity.h"
#include "settings/config/config_store.h"
#include "settings/storage_roots.h"
#include "terminals/terminals.h"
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
  PublicCatalogService known_models{roots.user_root / "cache" / "models-dev" / "catalog.json"};
  DaemonModelCatalog models{config, known_models};
  ProviderCredentials credentials{roots.user_root / "chat_ai" / "credentials.json", {kOwnerOnly}};
  SubscriptionAccounts subscriptions{roots.user_root / "chat_ai" / "subscriptions.json"};
  WorkspaceStore workspaces{roots};
  WorkspaceExtState workspace_ext_state{workspace_ext_state_path(roots)};
  const FileRouting file_routing{workspaces, workspace_ext_state};
  FileSearches file_searches;
  Transfers transfers;
  FileWatch file_watch;
  SessionStore sessions{roots};
  TokenUsage usage{roots};
  ModelPools pools{config, roots};
  LiveSessions chats{config, sessions, models, usage};
  Terminals terminals{workspaces};
};

}  // namespace brask
