/*
 * Puts together the list of agents that a parent agent can hand tasks to, from the built-in specs
 * and the agents that users have described. A fixed table decides which built-in agents a parent
 * can have at all and which of them start switched on. The user's overrides for that parent then
 * turn single agents on or off, but can't bring in one that the table withholds. Each agent that
 * is left becomes a JSON entry that tells its state and the reason for it.
 */
#include "extensions/agents/subagent_list.h"

#include <algorithm>
#include <map>

#include "agent/subagents/subagent_catalog.h"
#include "base/json/as_list.h"
#include "base/text/ascii.h"
#include "extensions/mode_settings_path.h"
#include "settings/config/chosen_settings.h"
#include "settings/config/key_path.h"

namespace brask {

namespace {

using Texts = std::vector<std::string>;

// Serves as the level of built-in agents too, by which they are later told from the users' own.
constexpr const char* kBuiltIn = "builtin";

// For which parents an agent is there. `denied` counts for every exposure, while `allowed` matters
// only where it isn't "public". "hidden" differs from "restricted" in that the agent starts
// switched off.
struct Exposure {
  const char* id;
  const char* exposure;
  Texts allowed;
  Texts denied;
  bool is_review = false;
};

// Those that aren't here are for everybody.
const Exposure& exposure_of(const std::string& id) {
  // Ids are compared letter by letter, so an id that occurs in two spellings has to be listed in
  // both.
  static const Texts kReviewers = {"Review",   "review",    "DeepReview", "Standard",
                                   "standard", "Autopilot", "autopilot"};
  static const Texts kFixers = {"Standard",  "standard",   "Autopilot",
                                "autopilot", "CodeReview", "DeepReview"};
  static const Texts kSwarm = {"SwarmPlanner", "Standard", "standard", "Autopilot", "autopilot"};
  static const Texts kPlanner = {"SwarmPlanner"};
  // Static, as the function hands out references to its entries, which list_subagents() goes on
  // using.
  static const std::vector<Exposure> kAll = {
      {"Explore", "public", {}, kPlanner},
      {"GeneralPurpose", "public", {}, kPlanner},
      {"ResearchSpecialist", "public", {}, kPlanner},
      {"ReviewWorker", "restricted", kReviewers, {}, true},
      {"ReviewJudge", "restricted", kReviewers, {}, true},
      {"ReviewFixer", "hidden", kFixers, {}},
      {"SwarmPlanner", "public", {}, {"SwarmWorker", "SwarmReviewer"}},
      {"SwarmWorker", "hidden", kSwarm, {}},
      {"SwarmReviewer", "hidden", kSwarm, {}, true},
      {"Verifier", "public", {}, kPlanner}};
  static const Exposure kOthers = {"", "public", {}, {}};
  const auto found = std::ranges::find(kAll, id, &Exposure::id);
  return found == kAll.end() ? kOthers : *found;
}

bool contains(const Texts& texts, const std::string& text) {
  return std::ranges::find(texts, text) != texts.end();
}

// A denial goes before everything else. SwarmWorker, for instance, is manageable for SwarmPlanner,
// which is in its allowed list, but not for Explore, which isn't.
bool is_manageable(const Exposure& it, const std::string& parent) {
  if (contains(it.denied, parent)) return false;
  return std::string_view(it.exposure) == "public" || contains(it.allowed, parent);
}

// Whether an agent is on where the user has chosen nothing. For Standard, ReviewWorker is on,
// while ReviewFixer can be managed but stays off until it is enabled.
bool is_visible(const Exposure& it, const std::string& parent) {
  return is_manageable(it, parent) && std::string_view(it.exposure) != "hidden";
}

// What the user has chosen for the agents that work for this one. A choice of another form than
// these have makes all of them worthless.
std::map<std::string, std::string> switches_for(const Json& settings, const std::string& parent) {
  // The overrides lie within the parent's mode profile, so resetting that profile clears them as
  // well.
  const Json* found = find_at_path(settings, mode_settings_path(parent) + ".subagent_overrides");
  std::map<std::string, std::string> switches;
  if (!found || !found->object()) return switches;
  for (const auto& [id, state] : *found->object()) {
    if (!state.text()) return {};
    switches.emplace(std::string_view(id), *state.text());
  }
  return switches;
}

// As one that a user has described.
CustomAgentDetail described(const SubagentSpec& spec, const Exposure& exposure,
                            const std::map<std::string, std::string>& models) {
  const auto model = models.find(spec.id);
  const bool is_chosen = model != models.end();
  CustomAgentDetail agent;
  agent.agent_id = spec.id;
  agent.name = spec.name;
  agent.description = spec.description;
  agent.readonly = spec.readonly;
  agent.review = exposure.is_review;
  for (const auto& tool : subagent_tools(spec)) agent.tools.push_back(tool->name());
  agent.level = kBuiltIn;
  agent.model = is_chosen ? model->second : spec.preferred_model.value_or("inherit");
  // Follows from there being a choice, not from its value: choosing the very model that the spec
  // prefers still counts as explicit.
  agent.model_is_explicit = is_chosen;
  return agent;
}

Json info_of(const CustomAgentDetail& agent, const Exposure& exposure) {
  const std::string origin = agent.level == kBuiltIn ? kBuiltIn : "marivex";
  // The level is part of the key, so agents with the same id on different levels stay apart.
  // Explore gives "builtin::builtin::Explore"; an agent `helper` of the level `user` would give
  // "user::marivex::helper".
  Json info = {{"key", agent.level + "::" + origin + "::" + agent.agent_id},
               {"id", agent.agent_id},
               {"name", agent.name},
               {"description", agent.description},
               {"isReadonly", agent.readonly},
               {"isReview", agent.review},
               {"toolCount", agent.tools.size()},
               {"defaultTools", as_list(agent.tools)},
               {"promptCacheScopeKey", agent.agent_id},
               {"source", agent.level},
               {"subagentSource", agent.level},
               {"model", agent.model},
               {"modelIsExplicit", agent.model_is_explicit},
               {"visibility",
                {{"exposure", exposure.exposure},
                 {"allowedParentAgentIds", as_list(exposure.allowed)},
                 {"deniedParentAgentIds", as_list(exposure.denied)},
                 {"showInGlobalRegistry", true}}},
               {"supportsFollowUp", true}};
  // described() sets no path, so built-in agents go without this member.
  if (!agent.path.empty()) info.set("path", agent.path);
  return info;
}

}  // namespace

JsonArray list_subagents(const Json& settings, const std::vector<CustomAgentDetail>& users,
                         SubagentListing listing, const std::string& parent) {
  const bool for_all = listing == SubagentListing::all;
  // Overrides belong to one parent. When all agents are wanted there is none, and the defaults
  // stand.
  const auto switches =
      for_all ? std::map<std::string, std::string>() : switches_for(settings, parent);
  // Unlike the switches, the chosen models don't depend on the parent.
  const auto models = ChosenSettings(settings).subagent_models;
  JsonArray all;
  // `is_usual` says whether it is switched on where nobody has chosen, and `reason` why.
  const auto add = [&](const CustomAgentDetail& agent, const Exposure& exposure, bool is_usual,
                       std::string reason) {
    Json info = info_of(agent, exposure);
    bool is_on = is_usual;
    if (const auto chosen = switches.find(agent.agent_id); chosen != switches.end()) {
      const std::string& state = chosen->second;
      info.set("overrideState", state);
      // Another state is still shown as overrideState, but leaves the default and its reason in
      // force.
      if (state == "enabled" || state == "disabled") {
        is_on = state == "enabled";
        // Switching off a built-in agent gives "disabled_by_user_override"; for a user's agent its
        // level stands in the middle.
        reason = state + "_by_" + (agent.level == kBuiltIn ? "user" : agent.level) + "_override";
      }
    }
    // Checked after the override, so that a hidden agent that was enabled is listed and a usual
    // one that was disabled is not.
    if (listing == SubagentListing::visible && !is_on) return;
    info.set("defaultEnabled", is_usual);
    info.set("effectiveEnabled", is_on);
    info.set("stateReason", reason);
    all.push_back(std::move(info));
  };
  for (const SubagentSpec& spec : builtin_subagent_specs()) {
    const Exposure& exposure = exposure_of(spec.id);
    // Comes before any override is looked at. For SwarmPlanner, Explore is passed over even if an
    // override says "enabled".
    if (!for_all && !is_manageable(exposure, parent)) continue;
    // In the full listing hidden agents count as switched on as well, because there is no parent
    // to judge by.
    const bool is_usual = for_all || is_visible(exposure, parent);
    add(described(spec, exposure, models), exposure, is_usual,
        is_usual ? "builtin_default_visible" : "builtin_default_hidden");
  }
  for (const CustomAgentDetail& agent : users) {
    // Modes are left out here. The agent's own id isn't looked up in the table, so sharing an id
    // with a built-in agent doesn't bring that agent's limits.
    if (!agent.is_mode()) add(agent, exposure_of(""), true, "custom_default_enabled");
  }
  return all;
}

std::set<std::string> all_existing_agent_ids(const std::vector<CustomAgentDetail>& users) {
  // Fixed names that are taken besides those of the agents. Users' modes count as well, unlike in
  // list_subagents(). A name has to be put in small letters before it is looked up here.
  std::set<std::string> ids = {"standard", "deepreview", "marivex", "memoryphase2"};
  for (const SubagentSpec& spec : builtin_subagent_specs()) ids.insert(to_lower(spec.id));
  for (const CustomAgentDetail& agent : users) ids.insert(to_lower(agent.agent_id));
  return ids;
}

}  // namespace brask
