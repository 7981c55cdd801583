// Commands about the language of the user interface.
#pragma once

#include "base/rpc/router.h"
#include "settings/config/config_store.h"

namespace brask {

// `store` has to outlive the router.
void add_language_commands(Router& router, ConfigStore& store);

}  // namespace brask
