// Commands that read and change the settings document.
#pragma once

#include "base/rpc/router.h"
#include "settings/config/config_store.h"

namespace brask {

// `store` has to outlive the router.
void add_config_commands(Router& router, ConfigStore& store);

}  // namespace brask
