// Commands that say which model, or pool of models, a session works with.
#pragma once

#include "base/rpc/router.h"
#include "chat/live/session_model.h"

namespace brask {

// All of them have to outlive the router.
void add_model_target_commands(Router& router, ModelPools& pools, ConfigStore& settings,
                               SessionStore& store, const DaemonModelCatalog& models);

}  // namespace brask
