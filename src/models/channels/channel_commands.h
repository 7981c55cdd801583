// Commands that make a channel's models available here and in other coding agents.
#pragma once

#include <filesystem>

#include "base/rpc/router.h"
#include "settings/config/config_store.h"

namespace brask {

// `settings` has to outlive the router; `config_file` is where it keeps them.
void add_channel_commands(Router& router, ConfigStore& settings,
                          const std::filesystem::path& config_file);

}  // namespace brask
