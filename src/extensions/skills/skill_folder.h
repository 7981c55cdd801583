// The folders of skills: reading them with care, and putting new ones into the directories that
// are ours, so that nobody ever sees half a skill.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "base/async/fair_mutex.h"
#include "extensions/skills/skill_records.h"

namespace brask {

inline constexpr std::size_t kLargestSkillDocument = 1 << 20;

// The text of a regular file, which is no link. Throws Failure, also for a larger one.
std::string read_regular_text(const std::filesystem::path& path, std::size_t largest);

// Whether the path is a directory itself, and no link to one; the second asks that of all
// directories above it, too.
bool is_real_directory(const std::filesystem::path& path);
bool is_safe_real_directory_chain(const std::filesystem::path& path);

// Whether only we put a file of that name into a skill's folder.
bool is_reserved_skill_file(std::string_view name);

// All of these throw Failure for a skill that is too large, and for links, devices, and files that
// only we put into a skill's folder.
struct SkillFingerprint {
  std::string fingerprint;
  std::size_t file_count = 0;
};
SkillFingerprint fingerprint_skill_folder(const std::filesystem::path& folder);
void copy_skill_tree(const std::filesystem::path& source, const std::filesystem::path& copy);

// What we have written down in the folder of a skill when we put it there; nothing when we haven't,
// or it doesn't hold for this folder.
using SkillProvenance = std::variant<std::monostate, SkillReceipt, SkillImportOrigin>;
SkillProvenance read_skill_provenance(const std::filesystem::path& folder, SkillLocation level);
std::optional<SkillReceipt> installed_skill_receipt(const std::filesystem::path& folder,
                                                    SkillLocation level);
void write_skill_receipt(const std::filesystem::path& folder, const SkillReceipt& receipt);
void write_hub_origin(const std::filesystem::path& folder, const std::string& installation_id);
void write_import_origin(const std::filesystem::path& folder, const SkillImportOrigin& origin);

// The place of a skill in a directory of ours. Nobody else in this process changes what is there
// as long as it lives.
class SkillTarget {
 public:
  // Makes the directory when it is missing. Throws Failure when the name can't be one, or somebody
  // else is at work there.
  SkillTarget(const std::filesystem::path& directory, const std::string& name);

  const std::filesystem::path& directory() const { return directory_; }
  std::filesystem::path folder() const { return directory_ / name_; }

 private:
  std::filesystem::path directory_;
  std::string name_;
  std::optional<KeyedMutex<std::filesystem::path>::Held> turn_;
};

// Fills a new folder with `fill`, which may throw, and puts it in the place of the target. What was
// there is replaced only if `may_replace` says so. If people have worked on it since it was
// installed it isn't lost: then the function gives its new place.
std::optional<std::filesystem::path> publish_skill(
    const SkillTarget& target, const std::function<void(const std::filesystem::path& folder)>& fill,
    const std::function<bool()>& may_replace = nullptr);

}  // namespace brask
