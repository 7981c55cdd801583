// Commands that make, list, open, change and delete chat sessions.
#pragma once

#include "base/rpc/router.h"
#include "models/catalog/model_catalog.h"
#include "sessions/store/session_store.h"
#include "sessions/store/session_turns.h"
#include "sessions/usage/token_usage.h"
#include "settings/config/config_store.h"

namespace brask {

class FileRouting;

// They all have to outlive the router.
void add_session_commands(Router& router, SessionStore& store, SessionTurns& turns,
                          const ConfigStore& settings, const DaemonModelCatalog& models,
                          TokenUsage& usage, const FileRouting& files);

}  // namespace brask
