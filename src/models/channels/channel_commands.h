// Commands that make a channel's models available here and in other coding agents.
#pragma once

#include <filesystem>

#include "base/rpc/router.h"
#include "models/catalog/model_catalog.h"

namespace brask {

// `settings` and `models` have to outlive the router; `config_file` is where the settings stand.
void add_channel_commands(Router& router, ConfigStore& settings, const DaemonModelCatalog& models,
                          const std::filesystem::path& config_file);

}  // namespace brask
