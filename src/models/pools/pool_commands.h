// Commands about pools of models.
#pragma once

#include "base/rpc/router.h"
#include "models/pools/model_pools.h"

namespace brask {

void add_model_pool_commands(Router& router, ModelPools& pools);

}  // namespace brask
