// The commands about stored sessions. Each family stands in the file of its name:
// add_usage_commands() in usage_commands.cpp.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "base/rpc/router.h"

namespace brask {

class ConfigStore;
class DaemonModelCatalog;
class FileRouting;
class SessionStore;
class SessionTurns;
class TokenUsage;

// What these get has to outlive the router.
//
// Making, listing, opening, changing and deleting them.
void add_session_commands(Router& router, SessionStore& store, SessionTurns& turns,
                          const ConfigStore& settings, const DaemonModelCatalog& models,
                          TokenUsage& usage, const FileRouting& files);

// The turn that is going on in a session, if any.
using ActiveTurn = std::function<std::optional<std::string>(const std::string& session_id)>;
// Lists for the user, searches, and reports.
void add_session_catalog_commands(Router& router, SessionStore& store, SessionTurns& turns,
                                  TokenUsage& usage, ActiveTurn active_turn);
// What requests to models have used up.
void add_usage_commands(Router& router, TokenUsage& usage, const DaemonModelCatalog& models);

}  // namespace brask
