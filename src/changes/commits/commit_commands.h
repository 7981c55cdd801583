// Commands that propose commit messages.
#pragma once

#include "base/rpc/router.h"
#include "changes/commits/commit_message.h"
#include "models/catalog/model_catalog.h"
#include "workspaces/files/file_routing.h"

namespace brask {

// All but the last have to outlive the router.
void add_commit_commands(Router& router, const DaemonModelCatalog& models,
                         const ConfigStore& settings, const FileRouting& routing,
                         TextsOfRepository texts);

}  // namespace brask
