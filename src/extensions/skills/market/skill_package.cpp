#include "extensions/skills/market/skill_package.h"

#include <archive.h>
#include <archive_entry.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <memory>
#include <set>
#include <string>

#include "base/async/cancel.h"
#include "base/async/descriptor.h"
#include "base/failure.h"
#include "base/text/ascii.h"
#include "base/text/os_error.h"
#include "extensions/skills/skill_folder.h"
#include "extensions/skills/skill_names.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

constexpr std::size_t kMostEntries = 1000;
constexpr std::uint64_t kLargestContent = 50 << 20;

// The path of a file in the skill; empty for a directory.
fs::path path_of(archive_entry* entry) {
  const char* text = ::archive_entry_pathname_utf8(entry);
  std::string name = text ? text : "";
  const bool is_directory = name.ends_with('/') || ::archive_entry_filetype(entry) == AE_IFDIR;
  while (name.ends_with('/')) name.pop_back();
  const fs::path path = name;
  const bool is_plain = !name.empty() && !path.is_absolute() &&
                        name.find_first_of("\\:") == name.npos && name.find("//") == name.npos &&
                        std::ranges::all_of(path, [](const fs::path& part) {
                          return is_safe_path_component(part.native());
                        });
  const bool is_file = is_directory || ::archive_entry_filetype(entry) == AE_IFREG;
  if (!is_plain || !is_file || ::archive_entry_hardlink(entry)) {
    throw Failure("Unsafe path in SkillHub package");
  }
  if (is_directory) return {};
  if (is_reserved_skill_file(path.begin()->native())) {
    throw Failure("SkillHub package contains reserved installation metadata");
  }
  return path;
}

// Gives how much there is left of `room`.
std::uint64_t write_file(archive* package, archive_entry* entry, const fs::path& place,
                         std::uint64_t room) {
  std::error_code error;
  fs::create_directories(place.parent_path(), error);
  // Whoever installs it has to be able to read it.
  const mode_t mode = (::archive_entry_perm(entry) & 0777) | 0400;
  const Descriptor file(::open(place.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  if (!file) throw Failure("Failed to stage Skill: " + os_error(errno));
  std::array<char, 64 * 1024> buffer;
  for (;;) {
    throw_if_cancelled();
    const la_ssize_t count = ::archive_read_data(package, buffer.data(), buffer.size());
    if (count < 0) throw Failure("Failed to read SkillHub ZIP entry");
    if (count == 0) break;
    if (static_cast<std::uint64_t>(count) > room) {
      throw Failure("SkillHub extracted package exceeds 50 MiB");
    }
    room -= static_cast<std::uint64_t>(count);
    try {
      write_all(file.get(), {buffer.data(), static_cast<std::size_t>(count)});
    } catch (const std::system_error& refused) {
      throw Failure("Failed to stage Skill: " + os_error(refused.code()));
    }
  }
  if (::fchmod(file.get(), mode) != 0) {
    throw Failure("Failed to set Skill file permissions: " + os_error(errno));
  }
  return room;
}

}  // namespace

void unpack_skill_package(std::string_view bytes, const fs::path& folder) {
  if (bytes.size() > kLargestSkillPackage) throw Failure("SkillHub package exceeds 20 MiB");
  const std::unique_ptr<archive, int (*)(archive*)> package(::archive_read_new(),
                                                            ::archive_read_free);
  ::archive_read_support_format_zip(package.get());
  if (::archive_read_open_memory(package.get(), bytes.data(), bytes.size()) != ARCHIVE_OK) {
    throw Failure("Invalid SkillHub ZIP package");
  }
  std::set<std::string> names;
  std::uint64_t room = kLargestContent;
  for (std::size_t count = 0;; ++count) {
    archive_entry* entry = nullptr;
    const int result = ::archive_read_next_header(package.get(), &entry);
    if (result == ARCHIVE_EOF) break;
    if (result < ARCHIVE_WARN) {
      throw Failure(count == 0 ? "Invalid SkillHub ZIP package" : "Invalid SkillHub ZIP entry");
    }
    if (count == kMostEntries) throw Failure("SkillHub package contains too many files");
    const fs::path path = path_of(entry);
    if (path.empty()) continue;
    if (!names.insert(to_lower(path.native())).second) {
      throw Failure("Duplicate path in SkillHub package");
    }
    room = write_file(package.get(), entry, folder / path, room);
  }
  std::error_code error;
  if (!fs::is_regular_file(folder / "SKILL.md", error)) {
    throw Failure("SkillHub package must contain SKILL.md at its root");
  }
  if (fs::file_size(folder / "SKILL.md", error) > kLargestSkillDocument) {
    throw Failure("SKILL.md exceeds the 1 MiB discovery limit");
  }
}

}  // namespace brask
