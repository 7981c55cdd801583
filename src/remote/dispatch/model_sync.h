// Giving another machine the models that the user has set up here, for jobs that run there.
#pragma once

#include <optional>
#include <string>

#include "base/json/json.h"
#include "settings/config/config_store.h"
#include "ssh/ssh_connections.h"

namespace brask {

// Changes the settings of the program there, and nothing but its models. Throws Failure.
void sync_models(const ConfigStore& config, const SshConnections& ssh,
                 const std::string& connection_id);

// The settings there, if any, with the models of the settings here. Throws Failure.
std::string merge_models(const std::optional<std::string>& there, const Json& here);

}  // namespace brask
