// DirectoryIdentity: which directory a project is, whatever its path. It is noted beside the data
// of the project, so that one that somebody has renamed or moved is known again.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

namespace brask {

struct DirectoryIdentity {
  std::uint64_t device = 0, number = 0;
  // It goes along to another disk, also into a copy. Empty where there is none.
  std::string mark = {};
  // In nanoseconds since 1970: another directory may get the number of one that is gone. 0 where
  // the disk doesn't tell.
  std::uint64_t made = 0;

  bool operator==(const DirectoryIdentity&) const = default;

  // Whether it is the very same one. Its disk may have got another number.
  bool is_same(const DirectoryIdentity& other) const {
    if (number != other.number) return false;
    if (made != 0 && other.made != 0) return made == other.made;
    return device == other.device && mark == other.mark;
  }
};

// Nothing when there is no such directory.
std::optional<DirectoryIdentity> identity_of(const std::filesystem::path& directory);

// What is noted beside the data of a project. Nothing when nobody has noted anything.
std::optional<DirectoryIdentity> noted_identity(const std::filesystem::path& data);
// Notes which directory the project is, if it has data. Never fails.
void note_identity(const std::filesystem::path& data, const std::filesystem::path& project);

// Whether nothing is at that path any more. While the disk may be away that it was on, a directory
// isn't gone.
bool is_gone(std::filesystem::path directory, const DirectoryIdentity& noted);

// Where the directory is beside `project` that its data belong to, if it has got another name. But
// who puts a broken one aside, and a copy or a new clone in its place, goes on in that, unless it
// is known as a project of its own.
std::optional<std::filesystem::path> find_beside(const std::filesystem::path& data,
                                                 const std::filesystem::path& project);

}  // namespace brask
