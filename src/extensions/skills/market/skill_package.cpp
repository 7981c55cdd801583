/*
 * Unpacks a ZIP archive held in memory into a folder, under rules that it hands to unpack_bytes().
 * Size and signature are tested before that, a callback judges each name during it, and whatever
 * the unpacker refuses becomes a Failure with a text for the user. SKILL.md is looked at last, on
 * the disk.
 */
#include "extensions/skills/market/skill_package.h"

#include <algorithm>
#include <set>
#include <string>

#include "base/failure.h"
#include "base/files/archives/unpack.h"
#include "base/text/ascii.h"
#include "base/text/without_slashes.h"
#include "extensions/skills/skill_folder.h"
#include "extensions/skills/skill_names.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// Refuses a name that any system might take for something else than a plain path.
void check_name(std::string name, bool is_directory) {
  // A slash at the end would add an empty last part to the path, so "docs/" is tested as "docs".
  if (is_directory) name.resize(without_slashes_at_end(name).size());
  const fs::path path = name;
  // Windows takes backslashes and colons for separators and drives. A doubled slash has to be
  // sought in the text, since going through a path's parts skips it.
  const bool is_plain = !name.empty() && !path.is_absolute() &&
                        name.find_first_of("\\:") == name.npos && name.find("//") == name.npos &&
                        std::ranges::all_of(path, [](const fs::path& part) {
                          return is_safe_path_component(part.native());
                        });
  if (!is_plain) throw Failure("Unsafe path in SkillHub package");
  if (!is_directory && is_reserved_skill_file(path.begin()->native())) {
    throw Failure("SkillHub package contains reserved installation metadata");
  }
}

std::string text_of(const UnpackError& error) {
  switch (error.kind) {
    using enum UnpackError::Kind;
    case no_archive:
      return "Invalid SkillHub ZIP package";
    case damaged_entry:
      return "Invalid SkillHub ZIP entry";
    case damaged_content:
      return "Failed to read SkillHub ZIP entry";
    case too_many:
      return "SkillHub package contains too many files";
    case too_large:
    case too_large_total:
      return "SkillHub extracted package exceeds 50 MiB";
    case not_written:
      return std::string("Failed to stage Skill: ") + error.what();
    // These share the text that check_name() has for such names.
    case outside:
    case link:
      break;
  }
  return "Unsafe path in SkillHub package";
}

}  // namespace

void unpack_skill_package(std::string_view package, const fs::path& folder) {
  if (package.size() > kLargestSkillPackage) throw Failure("SkillHub package exceeds 20 MiB");
  if (!package.starts_with("PK")) throw Failure("Invalid SkillHub ZIP package");
  std::set<std::string> names;
  UnpackRules rules{.most_entries = 1000, .largest_total = 50 << 20};
  // Whoever installs it has to be able to read it.
  rules.permissions = [](mode_t mode) { return mode | 0400; };
  rules.judge = [&](const std::string& name, bool is_directory) {
    check_name(name, is_directory);
    // Compared in small letters, as some file systems would let "Readme.md" overwrite "README.md".
    if (!is_directory && !names.insert(to_lower(name)).second) {
      throw Failure("Duplicate path in SkillHub package");
    }
  };
  try {
    unpack_bytes(package, folder, rules);
  } catch (const UnpackError& error) {
    throw Failure(text_of(error));
  }
  std::error_code error;
  if (!fs::is_regular_file(folder / "SKILL.md", error)) {
    throw Failure("SkillHub package must contain SKILL.md at its root");
  }
  // If the size can't be had, file_size() gives the largest number there is, so that is refused
  // too.
  if (fs::file_size(folder / "SKILL.md", error) > kLargestSkillDocument) {
    throw Failure("SKILL.md exceeds the 1 MiB discovery limit");
  }
}

}  // namespace brask
