// Commands about what requests to models have used up.
#pragma once

#include "base/rpc/router.h"
#include "sessions/usage/token_usage.h"
#include "settings/config/config_store.h"

namespace brask {

void add_usage_commands(Router& router, TokenUsage& usage, const ConfigStore& settings);

}  // namespace brask
