// install_skill: brings a skill from a marketplace, or a folder of the user, to where agents find
// it.
#pragma once

#include <filesystem>
#include <string>

#include "extensions/skills/skill_records.h"
#include "settings/config/skill_config.h"
#include "settings/managed_runtimes.h"

namespace brask {

struct InstalledSkill {
  std::string package;  // by which it can be had again
  std::string name;
  std::string output;  // for people
};

// `directory` is the one for skills. A skill that this installation has put there before is
// replaced in a single step; any other of that name is a Failure, and stays.
InstalledSkill install_skill(const std::string& package, const std::filesystem::path& directory,
                             SkillLocation level, const SkillMarketConfig& markets,
                             const ManagedRuntimes& runtimes);

}  // namespace brask
