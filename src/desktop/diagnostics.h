// What people send along when something has gone wrong.
#pragma once

#include <filesystem>
#include <functional>

#include "base/rpc/router.h"
#include "settings/config/config_store.h"

namespace brask {

// Bundles and logs lie in `directory`. `state` tells how the rest of the daemon is doing.
void add_diagnostics_commands(Router& router, const std::filesystem::path& directory,
                              const ConfigStore& config, std::function<JsonObject()> state);

}  // namespace brask
