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

// Changes are on disk when the call returns, or throw Failure. Skills go by their keys.
class SkillSwitches {
 public:
  SkillSwitches(ConfigStore& settings, std::optional<std::filesystem::path> project)
      : settings_(settings), project_(std::move(project)) {}

  // Each as it is in one mode, for the application. "selectedForRuntime" says that it is the one
  // that agents get under its name. A mode goes by its id, or by the word that the application has
  // for it.
  JsonArray states(const std::string& mode, const std::vector<SkillInfo>& skills) const;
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
