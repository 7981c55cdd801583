// SkillSwitches: which skills the user has switched off, everywhere or for one mode of work. Those
// that all projects have are switched in the settings, others in a file of their project.
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "extensions/skills/skill_records.h"
#include "settings/config/config_store.h"

namespace brask {

enum class ModeSkillStateReason {
  project_default_enabled,
  disabled_by_project_override,
  custom_user_default_enabled,
  enabled_by_user_override,
  disabled_by_user_override
};
constexpr auto words(ModeSkillStateReason) {
  return std::array{"project_default_enabled", "disabled_by_project_override",
                    "custom_user_default_enabled", "enabled_by_user_override",
                    "disabled_by_user_override"};
}

// A skill as it is in one mode.
struct ModeSkillInfo {
  SkillInfo skill;
  bool default_enabled = true;
  bool globally_enabled = true;
  bool effective_enabled = true;
  bool disabled_by_mode = false;
  bool selected_for_runtime = false;  // it is the one that agents get under its name
  ModeSkillStateReason state_reason{};

  static void fields(auto& f, auto& it) {
    SkillInfo::fields(f, it.skill);
    f("defaultEnabled", it.default_enabled);
    f("globallyEnabled", it.globally_enabled);
    f("effectiveEnabled", it.effective_enabled);
    f("disabledByMode", it.disabled_by_mode);
    f("selectedForRuntime", it.selected_for_runtime);
    f("stateReason", it.state_reason);
  }
};

// Changes are on disk when the call returns, or throw Failure. Skills go by their keys.
class SkillSwitches {
 public:
  SkillSwitches(ConfigStore& settings, std::optional<std::filesystem::path> project)
      : settings_(settings), project_(std::move(project)) {}

  // In their order. A mode goes by its id, or by the word that the application has for it.
  std::vector<ModeSkillInfo> states(const std::string& mode,
                                    const std::vector<SkillInfo>& skills) const;
  // How many of them are on in each of the modes.
  std::map<std::string, std::size_t> count_enabled(const std::vector<std::string>& modes,
                                                   const std::vector<SkillInfo>& skills) const;

  // Those that are off everywhere, for the application.
  Json global_settings() const;

  void set_disabled(SkillLocation level, const std::string& key, bool disabled,
                    const EventBus& events);
  void set_disabled_in_mode(const std::string& mode, SkillLocation level, const std::string& key,
                            bool disabled, const EventBus& events);
  // Of these skills only those with one of the keys are on.
  void select_in_mode(const std::string& mode, const std::vector<SkillInfo>& skills,
                      const std::set<std::string>& keys, const EventBus& events);
  void reset_mode(const std::string& mode, const EventBus& events);

 private:
  ConfigStore& settings_;
  const std::optional<std::filesystem::path> project_;
};

}  // namespace brask
