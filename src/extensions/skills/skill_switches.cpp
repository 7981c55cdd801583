#include "extensions/skills/skill_switches.h"

#include <algorithm>
#include <map>

#include "base/files/saved_document.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "settings/config/key_path.h"

namespace brask {

// The file of a project.
struct ProjectSkillPolicyDoc {
  std::vector<std::string> globally_disabled_skills;
  std::map<std::string, std::vector<std::string>> mode_disabled_skills;  // by mode
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("globallyDisabledSkills", it.globally_disabled_skills);
    f("modeDisabledSkills", it.mode_disabled_skills);
    f.others(it.others);
  }
};

template struct RecordCode<ProjectSkillPolicyDoc>;
template struct RecordCode<ModeSkillInfo>;
template struct RecordCode<GlobalSkillSettingsResponse>;

namespace {

using Keys = std::vector<std::string>;
using Reason = ModeSkillStateReason;
using PolicyFile = SavedDocument<ProjectSkillPolicyDoc>;

constexpr const char* kGloballyDisabled = "skills.globally_disabled_user";

PolicyFile policy_file(const std::filesystem::path& project) {
  return PolicyFile(project / ".brask/skill_policies.json");
}

std::string profile_path(const std::string& mode) { return "ai.agent_profiles." + mode; }

// Anything but a list of texts counts as none.
Keys keys_in(const Json* value) {
  const JsonArray* items = value ? value->array() : nullptr;
  if (!items) return {};
  Keys keys;
  for (const Json& item : *items) {
    if (!item.text()) return {};
    keys.emplace_back(*item.text());
  }
  return keys;
}

Json to_json(const Keys& keys) { return JsonArray(keys.begin(), keys.end()); }

bool contains(const Keys& keys, const std::string& key) {
  return std::ranges::find(keys, key) != keys.end();
}

void set_listed(Keys& keys, const std::string& key, bool listed) {
  if (!listed) std::erase(keys, key);
  if (listed && !contains(keys, key)) keys.push_back(key);
}

void check_project(const std::optional<std::filesystem::path>& project, const char* missing) {
  if (!project) throw Failure(missing);
}

}  // namespace

std::vector<ModeSkillInfo> SkillSwitches::states(const std::string& mode,
                                                 const std::vector<SkillInfo>& skills) const {
  const auto settings = settings_.document();
  const Json* profile = find_at_path(*settings, profile_path(mode));
  const auto in_profile = [&](const char* name) {
    return keys_in(profile ? profile->find(name) : nullptr);
  };
  const Keys user_disabled = keys_in(find_at_path(*settings, kGloballyDisabled));
  const Keys user_disabled_here = in_profile("disabled_user_skills");
  const Keys user_enabled_here = in_profile("enabled_user_skills");
  ProjectSkillPolicyDoc policy;
  if (project_) policy = *policy_file(*project_).get();
  const auto found = policy.mode_disabled_skills.find(mode);
  const Keys project_disabled_here =
      found == policy.mode_disabled_skills.end() ? Keys() : found->second;

  std::vector<ModeSkillInfo> states;
  std::set<std::string> names;
  for (const SkillInfo& skill : skills) {
    const bool is_users = skill.level == SkillLocation::user;
    ModeSkillInfo state{.skill = skill};
    state.globally_enabled =
        !contains(is_users ? user_disabled : policy.globally_disabled_skills, skill.key);
    state.effective_enabled =
        state.globally_enabled &&
        !contains(is_users ? user_disabled_here : project_disabled_here, skill.key);
    state.disabled_by_mode = !state.effective_enabled;
    if (!state.effective_enabled) {
      state.state_reason =
          is_users ? Reason::disabled_by_user_override : Reason::disabled_by_project_override;
    } else if (!is_users) {
      state.state_reason = Reason::project_default_enabled;
    } else {
      state.state_reason = contains(user_enabled_here, skill.key)
                               ? Reason::enabled_by_user_override
                               : Reason::custom_user_default_enabled;
    }
    state.selected_for_runtime =
        state.effective_enabled && names.insert(to_lower(skill.name)).second;
    states.push_back(std::move(state));
  }
  return states;
}

GlobalSkillSettingsResponse SkillSwitches::global_settings() const {
  GlobalSkillSettingsResponse settings{.globally_disabled_user_skill_keys = keys_in(
                                           find_at_path(*settings_.document(), kGloballyDisabled))};
  if (project_) {
    settings.globally_disabled_project_skill_keys =
        policy_file(*project_).get()->globally_disabled_skills;
  }
  return settings;
}

void SkillSwitches::set_disabled(SkillLocation level, const std::string& key, bool disabled,
                                 const EventBus& events) {
  if (level == SkillLocation::user) {
    return settings_.update(
        kGloballyDisabled,
        [&](const Json* now) {
          Keys keys = keys_in(now);
          set_listed(keys, key, disabled);
          return to_json(keys);
        },
        events);
  }
  check_project(project_, "Project Skill availability requires a workspace");
  policy_file(*project_).change(
      [&](ProjectSkillPolicyDoc& now) { set_listed(now.globally_disabled_skills, key, disabled); });
}

void SkillSwitches::set_disabled_in_mode(const std::string& mode, SkillLocation level,
                                         const std::string& key, bool disabled,
                                         const EventBus& events) {
  if (level == SkillLocation::user) {
    return settings_.update(
        profile_path(mode),
        [&](const Json* now) {
          Json profile = now && now->object() ? *now : Json(JsonObject());
          for (const auto& [name, listed] : {std::pair("disabled_user_skills", disabled),
                                             std::pair("enabled_user_skills", !disabled)}) {
            Keys keys = keys_in(profile.find(name));
            set_listed(keys, key, listed);
            std::ranges::sort(keys);
            profile[name] = to_json(keys);
          }
          return profile;
        },
        events);
  }
  check_project(project_, "Project-level skill overrides require an open workspace");
  policy_file(*project_).change([&](ProjectSkillPolicyDoc& now) {
    set_listed(now.mode_disabled_skills[mode], key, disabled);
  });
}

void SkillSwitches::select_in_mode(const std::string& mode, const std::vector<SkillInfo>& skills,
                                   const std::set<std::string>& keys, const EventBus& events) {
  Keys users, projects;
  for (const SkillInfo& skill : skills) {
    if (keys.contains(skill.key)) continue;
    (skill.level == SkillLocation::user ? users : projects).push_back(skill.key);
  }
  settings_.update(
      profile_path(mode),
      [&](const Json* now) {
        Json profile = now && now->object() ? *now : Json(JsonObject());
        profile["disabled_user_skills"] = to_json(users);
        profile["enabled_user_skills"] = JsonArray();
        return profile;
      },
      events);
  if (!project_) return;
  policy_file(*project_).change(
      [&](ProjectSkillPolicyDoc& now) { now.mode_disabled_skills[mode] = projects; });
}

void SkillSwitches::reset_mode(const std::string& mode, const EventBus& events) {
  for (const char* name : {".disabled_user_skills", ".enabled_user_skills"}) {
    settings_.remove(profile_path(mode) + name, events);
  }
  if (!project_) return;
  policy_file(*project_).change(
      [&](ProjectSkillPolicyDoc& now) { now.mode_disabled_skills.erase(mode); });
}

}  // namespace brask
