/*
 * Puts the user's choice of Exa or Tavily into the engine's settings, with the first stored key
 * that isn't blank.
 */
#include "models/providers/search_settings.h"

#include "base/text/trim.h"
#include "models/engine_settings.h"

namespace brask {

void add_search_settings(const WebSearchConfig& chosen, const CredentialsFile& credentials,
                         EngineSettings& config) {
  const bool is_exa = chosen.provider == "exa_search_api" || chosen.provider == "exa";
  if (!is_exa && chosen.provider != "tavily") return;
  const auto& provider = is_exa ? chosen.providers.exa_search_api : chosen.providers.tavily;
  const std::string name = is_exa ? "exa" : "tavily";
  // Set before any key is found, so without a usable one the service is still named and api_key
  // keeps its default.
  config.search = {.provider = name};
  // Keys were stored under each of these.
  for (const std::string& key : {provider.credential_id, chosen.provider, name}) {
    const auto secret = credentials.web_search.find(key);
    if (secret == credentials.web_search.end() || is_blank(secret->second)) continue;
    config.search.api_key = secret->second;
    return;
  }
}

}  // namespace brask
