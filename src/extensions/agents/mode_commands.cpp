/*
 * Answers the commands that list tool names and modes, and those that show, store and reset what
 * the user has set up for a mode. What is read goes from the settings document through
 * profile_view(), which fills in defaults; what is written goes to mode_settings_path(id) together
 * with the call's events. A stored profile holds more than is shown: set_profile() adds the tools
 * that were on offer and keeps hidden members, and unticked_tools() relies on the former when the
 * profile is read again.
 */
#include "base/json/as_list.h"
#include "base/json/texts_in.h"
#include "base/text/fill_in.h"
#include "extensions/agents/subagent_list.h"
#include "extensions/agents/subagent_switches.h"
#include "extensions/commands.h"
#include "extensions/mode_settings_path.h"
#include "extensions/project_roots.h"
#include "extensions/user_places.h"
#include "settings/config/config_store.h"
#include "settings/config/key_path.h"

namespace brask {

namespace {

// Describes a mode as if it were built in and writable. available_modes() then overwrites what
// differs for a mode that a user has described.
JsonObject mode_info(std::string_view id, std::string_view name, std::string_view description,
                     const std::vector<std::string>& tools) {
  return {{"id", id},
          {"name", name},
          {"description", description},
          {"isReadonly", false},
          {"toolCount", tools.size()},
          {"defaultTools", as_list(tools)},
          {"promptCacheScopeKey", id},
          {"configProfileId", id},
          {"configProfileMemberModeIds", JsonArray{id}},
          {"source", "builtin"},
          {"model", "primary"}};
}

// The standard mode comes first, then the users' agents for which is_mode() holds. The others are
// helpers, which list_subagents() lists.
JsonArray available_modes(const std::vector<CustomAgentDetail>& agents) {
  JsonObject standard =
      mode_info("Standard", "Standard", "Default Brask coding and general assistance mode",
                default_tools_for_kind("mode"));
  standard.set("configProfileLabel", "Standard");
  JsonArray modes = {std::move(standard)};
  for (const CustomAgentDetail& agent : agents) {
    if (!agent.is_mode()) continue;
    JsonObject mode = mode_info(agent.agent_id, agent.name, agent.description, agent.tools);
    mode.set("isReadonly", agent.readonly);
    mode.set("source", agent.level);
    mode.set("path", agent.path);
    mode.set("model", agent.model);
    modes.emplace_back(std::move(mode));
  }
  return modes;
}

// A profile as the application shows it. What it doesn't show stays in the settings.
Json profile_view(const std::string& id, const Json* stored) {
  static const Json none;
  // Without a stored profile the lookups below run on a null value and find nothing, which leaves
  // all the usual tools on and both skill lists empty.
  const Json& profile = stored ? *stored : none;
  const std::vector<std::string> usual = default_tools_for_kind("mode");
  // A tool is off if it was left unticked or if it stands in removed_tools. With Read, Edit and
  // Bash as usual and offered, Read and Edit ticked and Edit removed, only Read stays.
  const std::vector<std::string> enabled = tools_without(
      tools_without(usual, unticked_tools(profile)), texts_in(profile["removed_tools"]));
  const auto list = [&](const char* name) {
    const Json* value = profile.find(name);
    return value ? *value : Json(JsonArray());
  };
  return {{"profile_id", id},
          {"enabled_tools", as_list(enabled)},
          {"default_tools", as_list(usual)},
          {"disabled_user_skills", list("disabled_user_skills")},
          {"enabled_user_skills", list("enabled_user_skills")}};
}

Json all_profiles(const Json& settings) {
  JsonObject views;
  // Set before the settings are looked at, so that this mode is there even when nothing is stored.
  // A stored profile of the same name takes its place.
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
  // The merge works on the value that the update hands in, not on one that was read earlier.
  settings.update(
      mode_settings_path(id),
      [&](const Json* now) {
        Json profile = *config;
        if (!profile.object()) return profile;
        // Kept with the ticks so that a default tool that comes later doesn't count as left out:
        // with Read and Edit offered and Read ticked, unticked_tools() gives Edit alone, whatever
        // the defaults are by then.
        profile.set(kOfferedTools, as_list(default_tools_for_kind("mode")));
        if (!now || !now->object()) return profile;
        // Who saves what he was shown doesn't mean to allow what else is switched off.
        const Json shown = profile_view(id, nullptr);
        // Members that the caller never saw, such as subagent_overrides, are carried over unless
        // he sent them. One that he was shown and didn't send, such as disabled_user_skills, is
        // dropped.
        for (const auto& [name, value] : *now->object()) {
          if (!shown.find(name) && !std::as_const(profile).find(name)) profile.set(name, value);
        }
        // Ticking a tool takes it off removed_tools, which would otherwise still keep it off. With
        // Bash and Edit removed and Edit ticked, Bash remains. This has to follow the loop, which
        // may just have carried the list over.
        if (const auto removed = texts_in(std::as_const(profile)["removed_tools"]);
            !removed.empty()) {
          const auto ticked = texts_in(std::as_const(profile)["enabled_tools"]);
          profile.set("removed_tools", as_list(tools_without(removed, ticked)));
        }
        return profile;
      },
      call.events());
  return fill_in("Agent profile for '{}' set successfully", id);
}

}  // namespace

constexpr Taking kSavesSettings = saves("settings");

// The handlers keep references, so `settings`, `places` and `projects` have to outlive them.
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
    // Counted on request only, as it takes one run of list_subagents() for each mode.
    if (call.value("includeSubagentCounts", "include_subagent_counts").boolean() == true) {
      const auto document = settings.document();
      for (Json& mode : modes) {
        const std::string id(*std::as_const(mode)["id"].text());
        // Those that are switched off count too, since only the visible listing drops them.
        mode.set("manageableSubagentCount",
                 list_subagents(*document, agents, SubagentListing::manageable, id).size());
      }
    }
    return modes;
  });
  router.add("get_agent_profile_configs",
             [&](Call&) { return all_profiles(*settings.document()); });
  router.add("get_agent_profile_config", [&](Call& call) {
    const std::string id = call.filled_text("agentId", "agent_id");
    // Held in a variable because find_at_path() gives a pointer into it.
    const auto document = settings.document();
    return profile_view(id, find_at_path(*document, mode_settings_path(id)));
  });
  router.add("set_agent_profile_config", kSavesSettings,
             [&](Call& call) { return set_profile(call, settings); });
  router.add("reset_agent_profile_config", kSavesSettings, [&](Call& call) {
    const std::string id = call.filled_text("agentId", "agent_id");
    // The whole profile goes, with the members that profile_view() doesn't show, and the defaults
    // hold again.
    settings.remove(mode_settings_path(id), call.events());
    return fill_in("Agent profile for '{}' reset successfully", id);
  });
}

}  // namespace brask
