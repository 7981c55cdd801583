#include "extensions/agents/subagent_list.h"

#include <algorithm>

#include "agent/subagents/subagent_catalog.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "extensions/mode_settings_path.h"
#include "settings/config/chosen_settings.h"
#include "settings/config/key_path.h"

namespace brask {

template struct RecordCode<SubagentInfo>;

namespace {

using Texts = std::vector<std::string>;

struct Exposure {
  const char* id;
  const char* exposure;
  Texts allowed;
  Texts denied;
  bool is_review = false;
};

// Those that aren't here are for everybody.
const Exposure& exposure_of(const std::string& id) {
  static const Texts kReviewers = {"Review",   "review",    "DeepReview", "Standard",
                                   "standard", "Autopilot", "autopilot"};
  static const Texts kFixers = {"Standard",  "standard",   "Autopilot",
                                "autopilot", "CodeReview", "DeepReview"};
  static const Texts kSwarm = {"SwarmPlanner", "Standard", "standard", "Autopilot", "autopilot"};
  static const Texts kPlanner = {"SwarmPlanner"};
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

bool is_manageable(const Exposure& it, const std::string& parent) {
  if (contains(it.denied, parent)) return false;
  return std::string_view(it.exposure) == "public" || contains(it.allowed, parent);
}

bool is_visible(const Exposure& it, const std::string& parent) {
  return is_manageable(it, parent) && std::string_view(it.exposure) != "hidden";
}

// What the user has chosen for the agents that work for this one. A choice of another form than
// these have makes all of them worthless.
std::map<std::string, std::string> switches_for(const Json& settings, const std::string& parent) {
  const Json* found = find_at_path(settings, mode_settings_path(parent) + ".subagent_overrides");
  std::map<std::string, std::string> switches;
  if (!found || !found->object()) return switches;
  for (const auto& [id, state] : *found->object()) {
    if (!state.text()) return {};
    switches.emplace(std::string_view(id), *state.text());
  }
  return switches;
}

Texts tools_of(const SubagentSpec& spec) {
  Texts tools;
  for (const auto& tool : subagent_tools(spec)) tools.push_back(tool->name());
  return tools;
}

void apply_switch(SubagentInfo& info, const std::map<std::string, std::string>& switches,
                  const std::string& level, const char* otherwise) {
  info.effective_enabled = info.default_enabled;
  info.state_reason = otherwise;
  const auto chosen = switches.find(info.id);
  if (chosen == switches.end()) return;
  info.override_state = chosen->second;
  if (chosen->second != "enabled" && chosen->second != "disabled") return;
  info.effective_enabled = chosen->second == "enabled";
  info.state_reason = chosen->second + "_by_" + level + "_override";
}

SubagentInfo info_of(const SubagentSpec& spec, const Exposure& exposure) {
  SubagentInfo info{.key = "builtin::builtin::" + spec.id,
                    .id = spec.id,
                    .name = spec.name,
                    .description = spec.description,
                    .is_readonly = spec.readonly,
                    .is_review = exposure.is_review,
                    .default_tools = tools_of(spec),
                    .prompt_cache_scope_key = spec.id,
                    .source = "builtin",
                    .subagent_source = "builtin",
                    .model = spec.preferred_model.value_or("inherit"),
                    .visibility = {exposure.exposure, exposure.allowed, exposure.denied}};
  info.tool_count = info.default_tools.size();
  return info;
}

SubagentInfo info_of(const CustomAgentDetail& agent) {
  return {.key = agent.level + "::marivex::" + agent.agent_id,
          .id = agent.agent_id,
          .name = agent.name,
          .description = agent.description,
          .is_readonly = agent.readonly,
          .is_review = agent.review,
          .tool_count = agent.tools.size(),
          .default_tools = agent.tools,
          .prompt_cache_scope_key = agent.agent_id,
          .source = agent.level,
          .subagent_source = agent.level,
          .path = agent.path,
          .model = agent.model,
          .model_is_explicit = agent.model_is_explicit,
          .visibility = {}};
}

}  // namespace

std::vector<SubagentInfo> list_subagents(const Json& settings,
                                         const std::vector<CustomAgentDetail>& users,
                                         SubagentListing listing, const std::string& parent) {
  const bool for_all = listing == SubagentListing::all;
  const auto switches =
      for_all ? std::map<std::string, std::string>() : switches_for(settings, parent);
  const auto models = ChosenSettings(settings).subagent_models;
  std::vector<SubagentInfo> all;
  const auto add = [&](SubagentInfo info) {
    if (listing != SubagentListing::visible || info.effective_enabled) {
      all.push_back(std::move(info));
    }
  };
  for (const SubagentSpec& spec : builtin_subagent_specs()) {
    const Exposure& exposure = exposure_of(spec.id);
    if (!for_all && !is_manageable(exposure, parent)) continue;
    SubagentInfo info = info_of(spec, exposure);
    info.default_enabled = for_all || is_visible(exposure, parent);
    apply_switch(info, switches, "user",
                 info.default_enabled ? "builtin_default_visible" : "builtin_default_hidden");
    if (const auto model = models.find(spec.id); model != models.end()) {
      info.model = model->second;
      info.model_is_explicit = true;
    }
    add(std::move(info));
  }
  for (const CustomAgentDetail& agent : users) {
    if (agent.is_mode()) continue;
    SubagentInfo info = info_of(agent);
    apply_switch(info, switches, agent.level, "custom_default_enabled");
    add(std::move(info));
  }
  return all;
}

std::set<std::string> all_existing_agent_ids(const std::vector<CustomAgentDetail>& users) {
  std::set<std::string> ids = {"standard", "deepreview", "marivex", "memoryphase2"};
  for (const SubagentSpec& spec : builtin_subagent_specs()) ids.insert(to_lower(spec.id));
  for (const CustomAgentDetail& agent : users) ids.insert(to_lower(agent.agent_id));
  return ids;
}

}  // namespace brask
