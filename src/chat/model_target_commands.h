// Commands that say which model, or pool of models, a session works with.
#pragma once

#include "base/rpc/router.h"
#include "chat/live/live_sessions.h"
#include "models/pools/model_pools.h"
#include "settings/config/config_store.h"

namespace brask {

// All of them have to outlive the router.
void add_model_target_commands(Router& router, ModelPools& pools, ConfigStore& settings,
                               LiveSessions& sessions);

}  // namespace brask
