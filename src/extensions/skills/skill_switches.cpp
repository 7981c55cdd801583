/*
 * Works out which skills are on, in general and in one mode, and changes that. The switches of the
 * user's skills stand in the settings, those of a project's skills in a file of the project, so
 * the methods part ways by the level of a skill. For reading, policy_of and the settings feed
 * ModeSwitches, which answers for a single mode. Changes to the project's file go through
 * change_policy, which reads, changes and writes under one lock. A skill is on unless a list says
 * otherwise, and a mode can't switch on what is off globally.
 */
#include "extensions/skills/skill_switches.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <utility>

#include "base/containers/add_once.h"
#include "base/files/file_lock.h"
#include "base/files/json_file.h"
#include "base/files/own_place.h"
#include "base/json/as_list.h"
#include "base/json/record_code.h"
#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "extensions/mode_settings_path.h"
#include "settings/config/key_path.h"
#include "settings/project_files.h"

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

namespace {

using Keys = std::vector<std::string>;

constexpr const char* kPolicies = ".brask/skill_policies.json";
constexpr const char* kGloballyDisabled = "skills.globally_disabled_user";

// What was switched off for a mode under a name that it once had stays off.
ProjectSkillPolicyDoc by_present_names(ProjectSkillPolicyDoc policy) {
  // The exchange empties the map, so that it can be filled again while the old entries are walked.
  // If two names lead to the same id, their lists are joined; a key may then stand there twice,
  // which does no harm, since lookups use sets and set_listed erases every copy.
  for (auto& [mode, keys] : std::exchange(policy.mode_disabled_skills, {})) {
    std::ranges::move(
        keys, std::back_inserter(policy.mode_disabled_skills[canonical_agent_config_id(mode)]));
  }
  return policy;
}

// Leaves no lock in the project, where git would see it.
void change_policy(const std::filesystem::path& project,
                   const std::function<void(ProjectSkillPolicyDoc& now)>& change) {
  const std::filesystem::path file = own_place(project, kPolicies);
  std::error_code error;
  // Without this check, the next step would make a project folder again that has gone.
  if (!std::filesystem::is_directory(project, error)) {
    throw Failure(fill_in("The folder {} isn't there", project.string()));
  }
  std::filesystem::create_directories(file.parent_path(), error);
  // Taken before reading and held until the file is written; otherwise, of two changes at the same
  // time, one could be lost.
  const auto alone = lock_directory(file.parent_path());
  ProjectSkillPolicyDoc now;
  try {
    now = by_present_names(
        read_json_file<ProjectSkillPolicyDoc>(file).value_or(ProjectSkillPolicyDoc()));
  } catch (const MalformedJsonFile& fault) {
    // Nothing has been assigned to `now` in this case, so the change starts from an empty policy.
    set_aside(file, fault.what());
  }
  change(now);
  write_json_text(file, write_record_pretty(now) + "\n");
}

// Anything but a list of texts counts as none.
Keys keys_in(const Json* value) {
  const JsonArray* items = value ? value->array() : nullptr;
  if (!items) return {};
  Keys keys;
  for (const Json& item : *items) {
    // One wrong item voids the whole list: ["a", 1] gives no keys, not just "a".
    if (!item.text()) return {};
    keys.emplace_back(*item.text());
  }
  return keys;
}

void set_listed(Keys& keys, const std::string& key, bool listed) {
  if (listed) {
    add_once(keys, key);
  } else {
    // Takes out every copy of the key, also those that joining lists under old mode names left
    // behind.
    std::erase(keys, key);
  }
}

// One that can't be read says nothing: a chat doesn't end for it.
ProjectSkillPolicyDoc policy_of(const std::optional<std::filesystem::path>& project) {
  // No project and no text to read both give an empty policy, with which all of the project's
  // skills are on. Unlike change_policy, reading leaves a malformed file where it is.
  const auto text = project ? ProjectFiles(project).read(*project / kPolicies) : std::nullopt;
  try {
    return text ? by_present_names(parse_record<ProjectSkillPolicyDoc>(*text))
                : ProjectSkillPolicyDoc();
  } catch (const JsonError& error) {
    log_warning("extensions", (*project / kPolicies).string() + " isn't read: " + error.what());
    return {};
  }
}

// The skills that are off, as far as one mode goes. Sets, since a project may name any number.
struct ModeSwitches {
  using KeySet = std::set<std::string>;
  // The first three come from the settings, the other two from the project's file. `users_on_here`
  // has no say in whether a skill is on; it only changes the reason that states() gives.
  KeySet users_off, users_off_here, users_on_here, projects_off, projects_off_here;

  ModeSwitches(const Json& settings, const ProjectSkillPolicyDoc& policy, const std::string& mode)
      : users_off(set_of(keys_in(find_at_path(settings, kGloballyDisabled)))),
        projects_off(set_of(policy.globally_disabled_skills)) {
    // A mode without settings of its own leaves both sets empty, so only the global switches count
    // for the user's skills.
    if (const Json* profile = find_at_path(settings, mode_settings_path(mode))) {
      users_off_here = set_of(keys_in(profile->find("disabled_user_skills")));
      users_on_here = set_of(keys_in(profile->find("enabled_user_skills")));
    }
    // by_present_names has brought the keys of this map to their canonical form, so the mode must
    // be looked up in that form, too.
    const auto here = policy.mode_disabled_skills.find(canonical_agent_config_id(mode));
    if (here != policy.mode_disabled_skills.end()) projects_off_here = set_of(here->second);
  }

  bool is_on_globally(const SkillInfo& skill) const {
    return !(skill.level == SkillLocation::user ? users_off : projects_off).contains(skill.key);
  }
  // Both lists must be free of the key. A user's skill that is off globally stays off here even if
  // the mode has it among its "enabled_user_skills".
  bool is_on(const SkillInfo& skill) const {
    const bool is_users = skill.level == SkillLocation::user;
    return is_on_globally(skill) &&
           !(is_users ? users_off_here : projects_off_here).contains(skill.key);
  }

 private:
  static KeySet set_of(const Keys& keys) { return {keys.begin(), keys.end()}; }
};

void check_project(const std::optional<std::filesystem::path>& project, const char* missing) {
  if (!project) throw Failure(missing);
}

}  // namespace

JsonArray SkillSwitches::states(const std::string& mode,
                                const std::vector<SkillInfo>& skills) const {
  // The sets are copies, so neither the settings document nor the policy has to outlive this line.
  const ModeSwitches switches(*settings_.document(), policy_of(project_), mode);
  JsonArray states;
  std::set<std::string> names;
  for (const SkillInfo& skill : skills) {
    const bool is_on = switches.is_on(skill);
    const char* reason = is_on ? "project_default_enabled" : "disabled_by_project_override";
    // Only a user's skill can be switched on explicitly in a mode, so only there do we tell a
    // choice from the default.
    if (skill.level == SkillLocation::user) {
      const bool is_chosen = switches.users_on_here.contains(skill.key);
      reason = !is_on      ? "disabled_by_user_override"
               : is_chosen ? "enabled_by_user_override"
                           : "custom_user_default_enabled";
    }
    Json state = to_json(skill);
    state.set("defaultEnabled", true);
    state.set("globallyEnabled", switches.is_on_globally(skill));
    state.set("effectiveEnabled", is_on);
    state.set("disabledByMode", !is_on);
    // Of the enabled skills with the same name, whatever its case, the first one in the list wins,
    // so the order of `skills` matters. The name is claimed only if the skill is on: with "PDF"
    // off and a later "pdf" on, the later one is selected.
    state.set("selectedForRuntime", is_on && names.insert(to_lower(skill.name)).second);
    state.set("stateReason", reason);
    states.push_back(std::move(state));
  }
  return states;
}

std::map<std::string, std::size_t> SkillSwitches::count_enabled(
    const std::vector<std::string>& modes, const std::vector<SkillInfo>& skills) const {
  // Settings and policy are fetched once, so all modes are counted against the same state. Skills
  // that share a name are counted one by one here, though states() selects only one of them.
  const auto settings = settings_.document();
  const ProjectSkillPolicyDoc policy = policy_of(project_);
  std::map<std::string, std::size_t> counts;
  for (const std::string& mode : modes) {
    const ModeSwitches switches(*settings, policy, mode);
    counts[mode] = std::ranges::count_if(
        skills, [&](const SkillInfo& skill) { return switches.is_on(skill); });
  }
  return counts;
}

Json SkillSwitches::global_settings() const {
  const Keys users = keys_in(find_at_path(*settings_.document(), kGloballyDisabled));
  const Keys projects = policy_of(project_).globally_disabled_skills;
  return {{"globallyDisabledUserSkillKeys", as_list(users)},
          {"globallyDisabledProjectSkillKeys", as_list(projects)},
          {"directSkillManagementVersion", 1}};
}

void SkillSwitches::set_disabled(SkillLocation level, const std::string& key, bool disabled,
                                 const EventBus& events) {
  if (level == SkillLocation::user) {
    return settings_.update(
        kGloballyDisabled,
        [&](const Json* now) {
          // Starts from the value that update hands over, not from one read earlier, so other keys
          // in the list are kept.
          Keys keys = keys_in(now);
          set_listed(keys, key, disabled);
          return as_list(keys);
        },
        events);
  }
  // Has to come before the project is dereferenced. The user's switches need no project and have
  // returned by now.
  check_project(project_, "Project Skill availability requires a workspace");
  change_policy(*project_, [&](ProjectSkillPolicyDoc& now) {
    set_listed(now.globally_disabled_skills, key, disabled);
  });
}

void SkillSwitches::set_disabled_in_mode(const std::string& mode, SkillLocation level,
                                         const std::string& key, bool disabled,
                                         const EventBus& events) {
  if (level == SkillLocation::user) {
    return settings_.update(
        mode_settings_path(mode),
        [&](const Json* now) {
          // Keeps whatever else the mode's settings hold. Anything but an object is replaced by an
          // empty one.
          Json profile = now && now->object() ? *now : Json(JsonObject());
          // The two lists are kept opposite: switching a skill off adds its key to the first and
          // takes it from the second, and switching it on does the reverse.
          for (const auto& [name, listed] : {std::pair("disabled_user_skills", disabled),
                                             std::pair("enabled_user_skills", !disabled)}) {
            Keys keys = keys_in(profile.find(name));
            set_listed(keys, key, listed);
            std::ranges::sort(keys);
            profile.set(name, as_list(keys));
          }
          return profile;
        },
        events);
  }
  check_project(project_, "Project-level skill overrides require an open workspace");
  change_policy(*project_, [&](ProjectSkillPolicyDoc& now) {
    // A project has just the one list for a mode, so switching on means only taking the key out.
    // If the skill is off globally, it stays off.
    set_listed(now.mode_disabled_skills[canonical_agent_config_id(mode)], key, disabled);
  });
}

// Here `keys` are the skills that shall stay on; the rest of `skills` is switched off. With the
// user's "a" and "c", the project's "b" and only "a" chosen, the user's list becomes "c" and the
// project's "b". Both lists are replaced, so a key that isn't in `skills` drops out of them.
void SkillSwitches::select_in_mode(const std::string& mode, const std::vector<SkillInfo>& skills,
                                   const std::set<std::string>& keys, const EventBus& events) {
  Keys users, projects;
  for (const SkillInfo& skill : skills) {
    if (keys.contains(skill.key)) continue;
    (skill.level == SkillLocation::user ? users : projects).push_back(skill.key);
  }
  // First what may fail since the project's folder has gone.
  if (project_) {
    change_policy(*project_, [&](ProjectSkillPolicyDoc& now) {
      now.mode_disabled_skills[canonical_agent_config_id(mode)] = projects;
    });
  }
  settings_.update(
      mode_settings_path(mode),
      [&](const Json* now) {
        Json profile = now && now->object() ? *now : Json(JsonObject());
        profile.set("disabled_user_skills", as_list(users));
        // Emptied, so that the chosen skills count as on by default and no old choice contradicts
        // the new list.
        profile.set("enabled_user_skills", JsonArray());
        return profile;
      },
      events);
}

// Drops only what was set for this mode; the global switches stay as they are. As in
// select_in_mode, the project comes first, so that a failure there leaves the settings untouched.
void SkillSwitches::reset_mode(const std::string& mode, const EventBus& events) {
  if (project_) {
    change_policy(*project_, [&](ProjectSkillPolicyDoc& now) {
      // Entries under former names of the mode go as well, since change_policy has already
      // gathered them under this id.
      now.mode_disabled_skills.erase(canonical_agent_config_id(mode));
    });
  }
  // The two lists are removed by their own paths, so the rest of the mode's settings remains.
  for (const char* name : {".disabled_user_skills", ".enabled_user_skills"}) {
    settings_.remove(mode_settings_path(mode) + name, events);
  }
}

}  // namespace brask
