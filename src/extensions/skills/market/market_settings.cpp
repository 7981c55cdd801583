/*
 * Reads the marketplaces from the stored settings document, first under one spelling of the path
 * and then under the other, and falls back to the defaults when neither can be read. It works on a
 * copy, brings the names to the form that GlobalConfig expects, and parses the result as part of a
 * GlobalConfig.
 */
#include "extensions/skills/market/skill_market.h"
#include "settings/config/key_path.h"

namespace brask {

namespace {

// The application writes some names in another way.
void rename(Json& value, const char* from, const char* to) {
  const Json* old = value.find(from);
  if (!old) return;
  // Copied first, because `old` points into the object that the erase changes. A value already
  // under the new name wins.
  const Json moved = *old;
  value.object()->erase(from);
  if (!value.find(to)) value[to] = moved;
}

}  // namespace

SkillMarketConfig skill_markets(const ConfigStore& settings) {
  const auto document = settings.document();
  for (const char* path : {"app.skill_market", "app.skillMarket"}) {
    const Json* stored = find_at_path(*document, path);
    if (!stored || !stored->object()) continue;
    Json market = *stored;
    rename(market, "skillhubUrl", "skillhub_url");
    rename(market, "apiToken", "api_token");
    if (JsonArray* sources = market["sources"].array()) {
      for (Json& source : *sources) {
        if (source.object()) rename(source, "apiToken", "api_token");
      }
    } else {
      market.object()->erase("sources");
    }
    try {
      return from_json<GlobalConfig>({{"app", {{"skill_market", market}}}}).app.skill_market;
    } catch (const JsonError&) {
      continue;  // the usual ones serve as well
    }
  }
  return {};
}

}  // namespace brask
