// Commands that propose commit messages.
#pragma once

#include "base/rpc/router.h"
#include "changes/commits/commit_message.h"
#include "models/catalog/model_catalog.h"

namespace brask {

// The first two have to outlive the router.
void add_commit_commands(Router& router, const DaemonModelCatalog& models,
                         const ConfigStore& settings, TextsOfRepository texts);

}  // namespace brask
