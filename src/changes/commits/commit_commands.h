// Commands that propose commit messages.
#pragma once

#include "base/rpc/router.h"
#include "models/catalog/model_catalog.h"

namespace brask {

// Both have to outlive the router.
void add_commit_commands(Router& router, const DaemonModelCatalog& models,
                         const ConfigStore& settings);

}  // namespace brask
