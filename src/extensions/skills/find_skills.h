// find_skills: the skills that the user has, in our own directories and in those of other tools.
#pragma once

#include <filesystem>
#include <optional>
#include <vector>

#include "extensions/skills/skill_records.h"
#include "extensions/user_places.h"

namespace brask {

struct FoundSkills {
  std::vector<SkillInfo> skills;  // of one name, the first counts
  JsonArray diagnostics;          // why others aren't among them, for the application
};

// The project's skills come first, if there is one. Reads all files anew, and never fails.
FoundSkills find_skills(const UserPlaces& places,
                        const std::optional<std::filesystem::path>& project);

// Skills that agents have besides, and that the application neither shows nor switches off.
std::vector<SkillInfo> find_unmanaged_skills(const UserPlaces& places);

}  // namespace brask
