// The commands about models. Each family stands in the file of its name: add_channel_commands() in
// channel_commands.cpp.
#pragma once

#include <filesystem>

#include "base/rpc/router.h"

namespace brask {

struct Activity;
class ConfigStore;
class DaemonModelCatalog;
class ModelPools;
class PublicCatalogService;

// What these get has to outlive the router.
//
// Which models are configured, what the world offers, and whether it works.
void add_provider_commands(Router& router, const ConfigStore& settings,
                           const DaemonModelCatalog& models, PublicCatalogService& known,
                           Activity& activity);
// Making a channel's models available here and in other coding agents. `config_file` is where the
// settings stand.
void add_channel_commands(Router& router, ConfigStore& settings, const DaemonModelCatalog& models,
                          const std::filesystem::path& config_file);
void add_model_pool_commands(Router& router, ModelPools& pools);

}  // namespace brask
