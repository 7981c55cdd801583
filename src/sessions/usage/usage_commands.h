// Commands about what requests to models have used up.
#pragma once

#include "base/rpc/router.h"
#include "models/catalog/model_catalog.h"
#include "sessions/usage/token_usage.h"

namespace brask {

void add_usage_commands(Router& router, TokenUsage& usage, const DaemonModelCatalog& models);

}  // namespace brask
