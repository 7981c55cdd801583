// The web search that the user has set up, in the form in which the engine's tools take it.
#pragma once

#include "models/providers/credentials.h"
#include "settings/config/web_config.h"

namespace brask {

struct EngineSettings;

// Changes nothing when the chosen service is none that agents can search with.
void add_search_settings(const WebSearchConfig& chosen, const CredentialsFile& credentials,
                         EngineSettings& config);

}  // namespace brask
