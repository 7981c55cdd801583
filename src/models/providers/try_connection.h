// Whether a model service works the way the user has set it up.
#pragma once

#include "base/json/json.h"
#include "models/providers/provider_access.h"
#include "models/public_catalog/catalog_service.h"

namespace brask {

// Asks the model for a few words, or the service for its models when none is chosen. Whatever
// goes wrong is in the result, for the application. `count` hears what that has used up.
Json try_connection(const ProviderAccess& access, const PublicCatalogService& known,
                    const CountReply& count);

}  // namespace brask
