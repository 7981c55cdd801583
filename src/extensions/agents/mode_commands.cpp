#include "agent/tool_effects.h"
#include "base/json/record_code.h"
#include "base/json/texts_in.h"
#include "base/text/fill_in.h"
#include "extensions/agents/agent_commands.h"
#include "extensions/agents/subagent_list.h"
#include "extensions/agents/subagent_switches.h"
#include "extensions/mode_settings_path.h"
#include "settings/config/key_path.h"

namespace brask {

struct ModeInfoDto {
  std::string id;
  std::string name;
  std::string description;
  bool is_readonly = false;
  std::size_t tool_count = 0;
  std::vector<std::string> default_tools;
  std::string prompt_cache_scope_key;
  std::string config_profile_id;
  std::optional<std::string> config_profile_label;
  std::vector<std::string> config_profile_member_mode_ids;
  std::string source = "builtin";
  std::optional<std::string> path;
  std::string model = "primary";
  std::optional<std::size_t> manageable_subagent_count;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("name", it.name);
    f("description", it.description);
    f("isReadonly", it.is_readonly);
    f("toolCount", it.tool_count);
    f("defaultTools", it.default_tools);
    f("promptCacheScopeKey", it.prompt_cache_scope_key);
    f("configProfileId", it.config_profile_id);
    f("configProfileLabel", it.config_profile_label);
    f("configProfileMemberModeIds", it.config_profile_member_mode_ids);
    f("source", it.source);
    f("path", it.path);
    f("model", it.model);
    f("manageableSubagentCount", it.manageable_subagent_count);
  }
};

template struct RecordCode<ModeInfoDto>;

namespace {

ModeInfoDto mode_info(std::string id, std::string name, std::string description,
                      std::vector<std::string> tools) {
  return {.id = id,
          .name = std::move(name),
          .description = std::move(description),
          .tool_count = tools.size(),
          .default_tools = std::move(tools),
          .prompt_cache_scope_key = id,
          .config_profile_id = id,
          .config_profile_member_mode_ids = {id}};
}

std::vector<ModeInfoDto> available_modes(const std::vector<CustomAgentDetail>& agents) {
  std::vector<ModeInfoDto> modes = {mode_info("Standard", "Standard",
                                              "Default Brask coding and general assistance mode",
                                              default_tools_for_kind("mode"))};
  modes.front().config_profile_label = "Standard";
  for (const CustomAgentDetail& agent : agents) {
    if (!agent.is_mode()) continue;
    modes.push_back(mode_info(agent.agent_id, agent.name, agent.description, agent.tools));
    modes.back().is_readonly = agent.readonly;
    modes.back().source = agent.level;
    modes.back().path = agent.path;
    modes.back().model = agent.model;
  }
  return modes;
}

Json to_json(const std::vector<std::string>& texts) {
  return JsonArray(texts.begin(), texts.end());
}

// A profile as the application shows it. What it doesn't show stays in the settings.
Json profile_view(const std::string& id, const Json* stored) {
  static const Json none;
  const Json& profile = stored ? *stored : none;
  const std::vector<std::string> usual = default_tools_for_kind("mode");
  const std::vector<std::string> enabled = tools_without(
      tools_without(usual, unticked_tools(profile)), texts_in(profile["removed_tools"]));
  const auto list = [&](const char* name) {
    const Json* value = profile.find(name);
    return value ? *value : Json(JsonArray());
  };
  return {{"profile_id", id},
          {"enabled_tools", to_json(enabled)},
          {"default_tools", to_json(usual)},
          {"disabled_user_skills", list("disabled_user_skills")},
          {"enabled_user_skills", list("enabled_user_skills")}};
}

Json all_profiles(const Json& settings) {
  JsonObject views;
  views.set("Standard", profile_view("Standard", nullptr));
  const Json* profiles = find_at_path(settings, "ai.agent_profiles");
  if (!profiles || !profiles->object()) return views;
  for (const auto& [name, profile] : *profiles->object()) {
    const std::string id{std::string_view(name)};
    views.set(id, profile_view(id, &profile));
  }
  return views;
}

Json set_profile(const Call& call, ConfigStore& settings) {
  const std::string id = call.filled_text("agentId", "agent_id");
  const Json* config = call.params().find("config");
  if (!config) throw Failure("Missing 'config' parameter");
  settings.update(
      mode_settings_path(id),
      [&](const Json* now) {
        Json profile = *config;
        if (!profile.object()) return profile;
        profile.set(kOfferedTools, to_json(default_tools_for_kind("mode")));
        if (!now || !now->object()) return profile;
        // Who saves what he was shown doesn't mean to allow what else is switched off.
        const Json shown = profile_view(id, nullptr);
        for (const auto& [name, value] : *now->object()) {
          if (!shown.find(name) && !std::as_const(profile).find(name)) profile.set(name, value);
        }
        if (const auto removed = texts_in(std::as_const(profile)["removed_tools"]);
            !removed.empty()) {
          const auto ticked = texts_in(std::as_const(profile)["enabled_tools"]);
          profile.set("removed_tools", to_json(tools_without(removed, ticked)));
        }
        return profile;
      },
      call.events());
  return fill_in("Agent profile for '{}' set successfully", id);
}

}  // namespace

constexpr Taking kSavesSettings = saves("settings");

void add_mode_commands(Router& router, ConfigStore& settings, const UserPlaces& places,
                       const ProjectRoots& projects) {
  for (const char* name : {"list_agent_tool_names", "get_available_tools"}) {
    router.add(name, [](Call&) {
      return JsonArray{"Read",
                       "ReadFiles",
                       "Edit",
                       "Write",
                       "Delete",
                       "LS",
                       "Ls",
                       "FileStats",
                       "Glob",
                       "Grep",
                       "ExecCommand",
                       "Bash",
                       "AskUserQuestion",
                       "TodoWrite",
                       "WebFetch"};
    });
  }
  router.add("get_available_modes", [&](Call& call) {
    const auto agents = scan_custom_agents(places.user_root, projects.of(call));
    auto modes = available_modes(agents);
    if (call.value("includeSubagentCounts", "include_subagent_counts").boolean() == true) {
      const auto document = settings.document();
      for (ModeInfoDto& mode : modes) {
        mode.manageable_subagent_count =
            list_subagents(*document, agents, SubagentListing::manageable, mode.id).size();
      }
    }
    return brask::to_json(modes);
  });
  router.add("get_agent_profile_configs",
             [&](Call&) { return all_profiles(*settings.document()); });
  router.add("get_agent_profile_config", [&](Call& call) {
    const std::string id = call.filled_text("agentId", "agent_id");
    const auto document = settings.document();
    return profile_view(id, find_at_path(*document, mode_settings_path(id)));
  });
  router.add("set_agent_profile_config", kSavesSettings,
             [&](Call& call) { return set_profile(call, settings); });
  router.add("reset_agent_profile_config", kSavesSettings, [&](Call& call) {
    const std::string id = call.filled_text("agentId", "agent_id");
    settings.remove(mode_settings_path(id), call.events());
    return fill_in("Agent profile for '{}' reset successfully", id);
  });
}

}  // namespace brask
