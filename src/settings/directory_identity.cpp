/*
 * Recognises a project directory by device and inode number, birth time and a random mark kept in
 * an extended attribute, whatever path it has. note_identity() stores these four values as one
 * line of text in the data directory, and noted_identity() reads them back. Before it writes, it
 * asks find_beside() whether the data still belong to a renamed sibling, since overwriting the
 * note would lose the trace to that one. The comparisons go through is_same(), while the decision
 * to write the note anew uses the stricter equality of all fields.
 */
#include "settings/directory_identity.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>

#include <algorithm>
#include <array>
#include <fstream>
#include <system_error>

#include "base/crypto/random.h"
#include "base/files/entries_in.h"
#include "base/files/replace_file.h"
#include "base/git/git_index.h"
#include "base/git/git_setting.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr const char* kMark = "user.brask.project";
constexpr const char* kIdentityFile = "directory";
constexpr const char* kNoMark = "-";
constexpr std::string_view kMarkLetters = "0123456789abcdef";  // an archive may bring any

// Whether the directories are clones of one repository, made where they lie: what was unpacked has
// mostly older files, and anybody may have written its settings.
bool have_same_origin(const fs::path& one, const fs::path& other) {
  const auto origin = [](const fs::path& directory) {
    const fs::path git = directory / ".git";
    const Facts index = look_at(git / "index");
    // A clone creates .git first and writes the index afterwards, so birth, mtime and ctime rise
    // or are equal. Unpacking restores an old mtime: with .git born at 100 and an index dated 40
    // the order is broken, and the origin counts as unknown.
    return std::ranges::is_sorted(std::array{moment_of(look_at(git).stx_btime),
                                             moment_of(index.stx_mtime),
                                             moment_of(index.stx_ctime)})
               ? git_setting(git / "config", "remote.origin.url")
               : std::nullopt;
  };
  const auto known = origin(one);
  // Two directories without a known origin are not taken for clones of each other.
  return known && known == origin(other);
}

// Whether the directory is known as another project than that of these data.
bool has_other_data(const fs::path& data, const DirectoryIdentity& directory) {
  return std::ranges::any_of(entries_in(data.parent_path()), [&](const fs::path& other) {
    // The data's own note is skipped, or a project would count as known elsewhere because of
    // itself.
    const auto noted = other == data ? std::nullopt : noted_identity(other);
    return noted && noted->is_same(directory);
  });
}

}  // namespace

std::optional<DirectoryIdentity> identity_of(const fs::path& directory) {
  struct stat found;
  if (::stat(directory.c_str(), &found) != 0) return std::nullopt;
  std::array<char, 64> mark;
  // The call gives -1 when there is no such attribute, when the disk has none, or when the value
  // exceeds 64 bytes. The max() below turns that into an empty mark.
  const ssize_t size = ::getxattr(directory.c_str(), kMark, mark.data(), mark.size());
  DirectoryIdentity identity{found.st_dev, found.st_ino,
                             std::string(mark.data(), std::max<ssize_t>(size, 0))};
  // Besides foreign values this keeps out spaces, which would split the note into wrong fields,
  // and "-", which stands there for no mark.
  if (identity.mark.find_first_not_of(kMarkLetters) != identity.mark.npos) identity.mark.clear();
  struct statx more;
  // A successful call may still lack the birth time, so the mask decides; otherwise made stays 0
  // and is_same() falls back on device and mark.
  if (::statx(AT_FDCWD, directory.c_str(), 0, STATX_BTIME, &more) == 0 &&
      (more.stx_mask & STATX_BTIME) != 0) {
    identity.made =
        static_cast<std::uint64_t>(more.stx_btime.tv_sec) * 1'000'000'000 + more.stx_btime.tv_nsec;
  }
  return identity;
}

std::optional<DirectoryIdentity> noted_identity(const fs::path& data) {
  DirectoryIdentity noted;
  std::ifstream file(data / kIdentityFile);
  // Device and number are required. A line that ends after them is still a note, with an empty
  // mark and a birth time of 0.
  if (!(file >> noted.device >> noted.number)) return std::nullopt;
  file >> noted.mark >> noted.made;
  if (noted.mark == kNoMark) noted.mark.clear();
  return noted;
}

bool is_gone(fs::path directory, const DirectoryIdentity& noted) {
  std::error_code error;
  // An error such as a forbidden parent gives another type than not_found, so what can't be looked
  // at isn't gone.
  if (fs::status(directory, error).type() != fs::file_type::not_found) return false;
  std::optional<DirectoryIdentity> around;
  // Climbs to the nearest ancestor that exists. If the project was on device 50 and its disk is
  // unmounted, the empty mount point is on device 8, say, and the answer is no. The loop ends at
  // the root, which has no relative part.
  while (!around && directory.has_relative_path()) {
    directory = directory.parent_path();
    around = identity_of(directory);
  }
  return around && around->device == noted.device;
}

std::optional<fs::path> find_beside(const fs::path& data, const fs::path& project) {
  const auto noted = noted_identity(data), now = identity_of(project);
  if (!noted || (now && noted->is_same(*now))) return std::nullopt;
  // True when the directory now at the path belongs to other data. It then can't take over these,
  // neither by its mark nor by a common origin.
  const bool is_known = now && has_other_data(data, *now);
  // Another inode with the same mark is a copy, or the project brought over from another disk, and
  // it keeps the data.
  if (now && !is_known && !now->mark.empty() && now->mark == noted->mark) return std::nullopt;
  for (const fs::path& beside : entries_in(project.parent_path())) {
    std::error_code ignored;
    // The status is that of the entry itself, so a symbolic link to the directory doesn't pass for
    // its new name.
    if (fs::symlink_status(beside, ignored).type() != fs::file_type::directory) continue;
    const auto other = identity_of(beside);
    if (!other || !noted->is_same(*other)) continue;
    const bool is_in_its_place = !is_known && have_same_origin(project, beside);
    return is_in_its_place ? std::nullopt : std::optional(beside);
  }
  return std::nullopt;
}

void note_identity(const fs::path& data, const fs::path& project) {
  std::error_code ignored;
  if (!fs::is_directory(data, ignored)) return;
  auto now = identity_of(project);
  // Another one may have its old name, and whoever opens that finds out.
  if (!now || find_beside(data, project)) return;
  if (now->mark.empty()) {
    // Not all disks take one, nor does a project of somebody else.
    const std::string mark = new_hex_id();
    ::setxattr(project.c_str(), kMark, mark.data(), mark.size(), XATTR_CREATE);
    now = identity_of(project);
  }
  // Compares all fields, so a device number that has changed is noted anew although is_same() may
  // hold.
  if (!now || noted_identity(data) == now) return;
  try {
    // An empty mark is written as "-", because reading skips spaces and would otherwise take the
    // birth time for the mark.
    replace_file(data / kIdentityFile,
                 fill_in("{} {} {} {}\n", now->device, now->number,
                         now->mark.empty() ? kNoMark : now->mark, now->made),
                 {.may_be_lost = true});
  } catch (const std::system_error& failure) {
    // Whoever only looks can do so without the note.
    log_warning("storage", failure.what());
  }
}

}  // namespace brask
