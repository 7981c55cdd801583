// Commands about models and who serves them: what is configured, what the world offers, and
// whether it works.
#pragma once

#include "base/rpc/router.h"
#include "models/catalog/model_catalog.h"
#include "models/public_catalog/catalog_service.h"
#include "settings/activity.h"
#include "settings/config/config_store.h"

namespace brask {

// All have to outlive the router.
void add_provider_commands(Router& router, const ConfigStore& settings,
                           const DaemonModelCatalog& models, PublicCatalogService& known,
                           Activity& activity);

}  // namespace brask
