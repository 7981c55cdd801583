// Taking a skill over into one of our own directories, and removing it from there.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "extensions/skills/skill_records.h"

namespace brask {

struct NewSkill {
  std::filesystem::path source;
  std::string folder_name;
  SkillLocation level{};
  std::filesystem::path base;              // of the user's skills, or the project
  std::optional<SkillInfo> origin;         // of the tool that has it, when it is known
  std::optional<std::string> fingerprint;  // that the user has seen
};

struct AddedSkill {
  std::string name;
  std::filesystem::path folder;
};

// Copies the skill. Never replaces another skill. Throws Failure, and leaves nothing then.
AddedSkill add_skill(const NewSkill& wanted);

// Removes a skill that we have put there, and still have. With `import_id`, only if that import is
// what is there. Throws Failure; as long as anything is unclear the folder stays.
void remove_skill(const SkillInfo& skill, const std::optional<std::string>& import_id);

inline constexpr const char* kStaleSkill =
    "skill_import_stale: External Skill source changed; refresh before importing";

}  // namespace brask
