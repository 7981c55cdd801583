// unpack_skill_package: a skill as a marketplace sends it.
#pragma once

#include <filesystem>
#include <string_view>

namespace brask {

inline constexpr std::size_t kLargestSkillPackage = 20 << 20;

// Unpacks a ZIP archive into an empty directory. Throws Failure when anything in it would lie
// elsewhere or isn't a plain file, and when it is too large; what is there by then stays.
void unpack_skill_package(std::string_view package, const std::filesystem::path& folder);

}  // namespace brask
