// How the settings that aren't plain records read and write themselves. For the
// .cpp files of this folder only.
#pragma once

#include "base/json/record_code.h"
#include "settings/config/agent_identity.h"
#include "settings/config/ai_config.h"
#include "settings/config/skill_config.h"

namespace brask {

template <>
struct JsonForm<AgentId> {
  static AgentId read(JsonInput& in) {
    auto id = JsonForm<std::string>::read(in);
    return {is_legacy_agent_id(id) ? std::string(kStandardAgent) : std::move(id)};
  }
  static void write(JsonOutput& out, const AgentId& id) { out.text(id.text); }
};

// The profiles by the present ids of their agents.
JsonObject canonical_agent_profiles(const JsonObject& profiles);

// Has a document name the agents, and the models chosen for them, as it is done now, so that
// whoever looks for one finds it.
void use_present_names(Json& document);

template <>
struct JsonForm<AgentProfiles> {
  static AgentProfiles read(JsonInput& in);
  static void write(JsonOutput& out, const AgentProfiles& profiles);
};

template <>
struct JsonForm<SkillMarketConfig> {
  static SkillMarketConfig read(JsonInput& in);
  static void write(JsonOutput& out, const SkillMarketConfig& market);
};

}  // namespace brask
