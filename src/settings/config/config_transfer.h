// Taking all settings out, putting them back in, and telling whether they can be used.
#pragma once

#include <functional>
#include <string>

#include "base/rpc/router.h"
#include "settings/config/config_store.h"

namespace brask {

// Where the settings note in which state the file of MCP servers was saved here, so that edits by
// hand are noticed. It means nothing on another machine, or at another time.
inline constexpr const char* kSavedMcpServers = "mcp_servers_saved";
// Stands there when the user has imported others: then those of the file don't count.
inline constexpr const char* kImportedMcpServers = "imported";

// `mcp_servers` gives the document of the user's MCP servers, wherever it stands.
void add_config_transfer_commands(Router& router, ConfigStore& store, const std::string& version,
                                  std::function<Json()> mcp_servers);

}  // namespace brask
