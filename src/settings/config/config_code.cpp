/*
 * Reads older forms of the settings and turns them into the present one. Agent profiles are
 * brought under present ids by canonical_agent_profiles, which serves both use_present_names,
 * working on a raw document, and the typed reader. The market's reader takes a list of sources or
 * the former single source, and its writer knows only the list, so what has been read in the old
 * form is written in the new one.
 */
#include "settings/config/config_code.h"

#include <utility>

namespace brask {

namespace {

// The former form of the market had one source, whose parts stood in its place.
struct Wire {
  // Optional, so that an empty list differs from none: [] gives a market without sources, while a
  // missing list leads on to the provider or to the default sources.
  std::optional<std::vector<SkillMarketSource>> sources;
  std::optional<std::string> provider;
  std::string skillhub_url;
  std::string api_token;

  static void fields(auto& f, auto& it) {
    f("sources", it.sources);
    f("provider", it.provider);
    f("skillhub_url", it.skillhub_url);
    f("api_token", it.api_token);
  }
};

}  // namespace

JsonObject canonical_agent_profiles(const JsonObject& profiles) {
  JsonObject canonical;
  // What stands under the present name came last, and holds where an old one contradicts it. Of old
  // ones the first does.
  for (const bool is_present : {true, false}) {
    for (const auto& [name, profile] : profiles) {
      const std::string id = canonical_agent_config_id(name);
      // Lets through only the names that belong to this round: first those that already are the
      // present id, then the old ones. An old profile thus finds the present one in place and is
      // merged into it, whatever their order in the file.
      if ((id == std::string_view(name)) != is_present) continue;
      Json copy = profile;
      // Corrected only where it is there, so a profile without the entry doesn't gain one.
      if (copy.find("profile_id")) copy.set("profile_id", id);
      if (Json* known = canonical.find(id)) {
        merge_agent_profile(*known, copy);
      } else {
        canonical.set(id, std::move(copy));
      }
    }
  }
  return canonical;
}

void use_present_names(Json& document) {
  const Json& ai = std::as_const(document)["ai"];
  if (const Json& profiles = ai["agent_profiles"]; profiles.object()) {
    Json canonical = canonical_agent_profiles(*profiles.object());
    if (canonical != profiles) document.member("ai").set("agent_profiles", std::move(canonical));
  }
  const Json* const models = ai.find("agent_model_defaults");
  // Selections in the present form win outright; the old defaults are then neither converted nor
  // merged in.
  if (!models || ai.find("agent_model_selections")) return;
  try {
    document.member("ai").set(
        "agent_model_selections",
        to_json(AgentModelSelections::from_legacy(from_json<AgentModelDefaultsConfig>(*models))));
  } catch (const JsonError&) {  // whoever reads the settings hears of it
  }
}

AgentProfiles JsonForm<AgentProfiles>::read(JsonInput& in) {
  const Json value = in.value();
  AgentProfiles profiles;
  if (value.is_null()) return profiles;
  if (!value.object()) fail_type(in, ValueInput(value).next(), "a map");
  for (const auto& [id, stored] : canonical_agent_profiles(*value.object())) {
    if (stored.is_null()) continue;
    ValueInput profile(stored);
    auto& read = profiles[std::string(id)];
    read = JsonForm<AgentProfileConfig>::read(profile);
    // The key decides, whatever "profile_id" the stored profile carried.
    read.profile_id = id;
  }
  return profiles;
}

void JsonForm<AgentProfiles>::write(JsonOutput& out, const AgentProfiles& profiles) {
  JsonForm<std::map<std::string, AgentProfileConfig>>::write(out, profiles);
}

SkillMarketConfig JsonForm<SkillMarketConfig>::read(JsonInput& in) {
  Wire wire = JsonForm<Wire>::read(in);
  SkillMarketConfig market;
  if (wire.sources) {
    // An old entry that names the default provider adds nothing, so the market keeps the sources
    // it starts with. Any other provider replaces them with one source.
    market.sources = *std::move(wire.sources);
  } else if (wire.provider && *wire.provider != SkillMarketSource().provider) {
    market.sources = {{.id = "legacy-market",
                       .name = *wire.provider,
                       .provider = *wire.provider,
                       .url = wire.skillhub_url,
                       .enabled = true,
                       .api_token = wire.api_token}};
  }
  return market;
}

void JsonForm<SkillMarketConfig>::write(JsonOutput& out, const SkillMarketConfig& market) {
  out.begin(Json::Kind::object);
  // Written even when the list is empty, so that reading it back gives an empty market and not the
  // default sources.
  out.name("sources");
  JsonForm<std::vector<SkillMarketSource>>::write(out, market.sources);
  out.end();
}

}  // namespace brask
