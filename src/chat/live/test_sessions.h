// For tests: conversations without a daemon, in a directory that goes with them.
#pragma once

#include "base/files/temporary_directory.h"
#include "base/rpc/event_bus.h"
#include "chat/live/live_sessions.h"
#include "chat/live/session_parts.h"
#include "chat/requests/binding_rules.h"
#include "models/catalog/model_catalog.h"
#include "sessions/store/session_store.h"
#include "sessions/store/session_turns.h"
#include "sessions/usage/token_usage.h"
#include "settings/config/config_store.h"
#include "workspaces/files/file_routing.h"

namespace brask {

// All that outlives a LiveSessions.
struct SessionSurroundings {
  // Has to stay first: members are built in this order and destroyed in reverse, so the directory
  // is there before the stores that have their files in it, and until they are gone.
  const TemporaryDirectory files;
  const EventBus events{64};
  ConfigStore config{files / "app.json"};
  PublicCatalogService known{files / "catalog.json"};
  DaemonModelCatalog models{config, known};
  TokenUsage usage{StorageRoots::from_user_root(files.path())};
  WorkspaceStore workspaces{StorageRoots::from_user_root(files.path())};
  const WorkspaceExtState written_down{workspace_ext_state_path(workspaces.roots())};
  const FileRouting routing{workspaces, written_down};
  const StoredRules rules{workspaces.roots(), config};
  // Empty unless a test fills it: no extensions, and no way to reach another machine.
  SessionParts parts;
};

// The surroundings are a base class so that they are complete before the members here are built,
// and outlive them.
struct TestSessions : SessionSurroundings {
  SessionStore store{workspaces};
  SessionTurns turns{store};
  // Last, because it is built from the other members and has to be destroyed before them.
  LiveSessions sessions{config, store, turns, models, usage, routing, rules.all, parts};
};

}  // namespace brask
