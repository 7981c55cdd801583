/*
 * Copies a skill's folder into one of our directories, together with a record of where it came
 * from, and takes such a folder away again. Adding checks and makes the directory first, then
 * holds a SkillTarget while publish_skill fills a new folder with the files and the record.
 * Removing compares the record in the folder with what the caller's SkillInfo says, moves the
 * folder aside, compares again, and only then deletes it.
 */
#include "extensions/skills/skill_import.h"

#include <algorithm>
#include <cstdlib>
#include <system_error>
#include <utility>

#include "base/crypto/random.h"
#include "base/failure.h"
#include "base/files/directory_tree.h"
#include "base/files/is_within.h"
#include "base/files/rename.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "extensions/skills/skill_document.h"
#include "extensions/skills/skill_folder.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

constexpr const char* kOwnerChanged = "Skill ownership changed; refresh before removing";

// The directory for new skills, made as far as it is missing.
fs::path make_skills_directory(const NewSkill& wanted) {
  fs::path place = wanted.base;
  // The search goes by whole path elements: "/p/../q" is refused, "/p/a..b" isn't.
  if (!place.is_absolute() || std::ranges::find(place, "..") != place.end()) {
    throw Failure("Invalid Skill installation base");
  }
  std::error_code error;
  // A project has to be there already; only the user's base is made. The error is ignored because
  // the next check decides.
  if (wanted.level == SkillLocation::user) fs::create_directories(place, error);
  if (!is_real_directory(place)) throw Failure("Unsafe Skill installation base");
  place = fs::canonical(place);
  // Made and checked one element at a time, so that a link at ".brask" is refused before "skills"
  // is made behind it.
  const fs::path below = wanted.level == SkillLocation::user ? "skills" : ".brask/skills";
  for (const fs::path& name : below) {
    place /= name;
    if (is_within(place, wanted.source)) {
      throw Failure("Skill source overlaps installation directory");
    }
    fs::create_directory(place, error);
    if (!is_real_directory(place)) {
      throw Failure(
          fill_in("Cannot create Skill directory {}: {}", place.string(), os_error(error)));
    }
  }
  return place;
}

// For others in the project, who have homes of their own.
std::string from_home(const std::string& path) {
  // With HOME "/home/me", "/home/me/.claude/skills/pdf" becomes "~/.claude/skills/pdf". Without
  // HOME, or for a path elsewhere, the path stays whole.
  const char* home = std::getenv("HOME");
  if (!home || !*home || !is_below(home, path)) return path;
  return "~/" + fs::path(path).lexically_relative(home).native();
}

// Needs the finished copy, and takes the fingerprint of that, not of the source, so a source that
// changed before or during copying is noticed. It must come before our record is written, since
// fingerprinting refuses files that only we put there.
void write_origin(const fs::path& folder, const SkillInfo& source,
                  const std::optional<std::string>& expected) {
  std::string fingerprint = fingerprint_skill_folder(folder).fingerprint;
  if (expected && expected != fingerprint) throw Failure(kStaleSkill);
  write_import_origin(folder, {.fingerprint = std::move(fingerprint),
                               .import_id = new_uuid(),
                               .source_id = source.source_id,
                               .source_key = source.key,
                               .source_label = source.source_label,
                               .source_path = from_home(source.path),
                               .source_slot = source.source_slot});
}

// A folder without a valid record matches neither branch and is refused.
void check_owner(const SkillProvenance& provenance, const SkillInfo& skill,
                 const std::optional<std::string>& import_id) {
  if (const auto* receipt = std::get_if<SkillReceipt>(&provenance)) {
    // Two absent installation ids count as equal, which lets a skill go that add_skill gave a
    // plain receipt.
    if (receipt->installation_id == skill.installation_id && !import_id && !skill.import_origin) {
      return;
    }
  } else if (const auto* origin = std::get_if<SkillImportOrigin>(&provenance)) {
    if (skill.import_origin == *origin) {
      if (!import_id || *import_id == origin->import_id) return;
      throw Failure("Skill import identity does not match expectedImportId");
    }
  }
  throw Failure(kOwnerChanged);
}

}  // namespace

AddedSkill add_skill(const NewSkill& wanted) {
  const SkillTarget target(make_skills_directory(wanted), wanted.folder_name);
  std::error_code error;
  // Asks about the entry itself, so a link that leads nowhere counts as existing, too.
  if (fs::exists(fs::symlink_status(target.folder(), error))) {
    throw Failure(fill_in("Skill '{}' already exists in {} level directory", wanted.folder_name,
                          to_word(wanted.level)));
  }
  AddedSkill added{.folder = target.folder()};
  // Without `may_replace`, a folder that turns up after the check above isn't replaced either.
  publish_skill(target, [&](const fs::path& folder) {
    copy_skill_tree(wanted.source, folder);
    // Read from the copy, so that the name belongs to what is published.
    added.name =
        parse_skill_markdown(read_regular_text(folder / "SKILL.md", kLargestSkillDocument)).name;
    if (wanted.origin) {
      write_origin(folder, *wanted.origin, wanted.fingerprint);
    } else {
      write_skill_receipt(
          folder, {.level = std::string(to_word(wanted.level)), .dir_name = wanted.folder_name});
    }
  });
  return added;
}

void remove_skill(const SkillInfo& skill, const std::optional<std::string>& import_id) {
  if (!skill.managed_folder) {
    throw Failure(
        "Only Skills with a Brask install or import record in a native skills directory can be "
        "removed");
  }
  const fs::path& folder = *skill.managed_folder;
  // Must precede the SkillTarget, which would make a missing parent directory anew.
  if (!is_safe_real_directory_chain(folder)) {
    throw Failure("Skill directory changed; refresh before removing");
  }
  const SkillTarget target(folder.parent_path(), skill.dir_name);
  const SkillProvenance provenance = read_skill_provenance(folder, skill.level);
  check_owner(provenance, skill, import_id);

  // Out of the way first: whoever has changed it meanwhile gets it back.
  const fs::path hidden = folder.parent_path() / (".brask-remove-" + new_uuid());
  std::error_code error;
  fs::create_directory(hidden, error);
  if (error) throw Failure("Cannot reserve Skill removal directory: " + os_error(error));
  const fs::path moved = hidden / folder.filename();
  fs::rename(folder, moved, error);
  std::string fault;
  if (error) {
    fault = "Cannot move Skill for removal: " + os_error(error);
  } else if (read_skill_provenance(moved, skill.level) != provenance) {
    fault = kOwnerChanged;
  } else {
    fs::remove_all(moved, error);
    if (error) fault = "Failed to delete skill folder: " + os_error(error);
  }
  std::error_code gone;
  // Nothing is there if the move itself failed. After a deletion that stopped halfway, what is
  // left goes back.
  if (!fault.empty() && fs::exists(fs::symlink_status(moved, gone))) {
    try {
      rename_to_new(moved, folder);
    } catch (const std::system_error&) {
      fault += "; inspect " + moved.string() + " before retrying";
    }
  }
  // Removes only an empty directory, so a skill that couldn't go back stays where the message
  // says.
  fs::remove(hidden, gone);
  if (!fault.empty()) throw Failure(fault);
}

}  // namespace brask
