/*
 * Makes a checked copy of the settings file and clears out old copies. back_up_config reads the
 * file, writes the content under a new name in "backups", reads it back and compares, and only
 * then calls remove_old_backups. So a backup that fails costs none of the earlier ones. The two
 * functions share the directory and the "app_" prefix, by which the clearing knows its own files.
 */
#include "settings/config/config_backup.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <system_error>
#include <utility>
#include <vector>

#include "base/crypto/random.h"
#include "base/failure.h"
#include "base/files/entries_in.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/time/wall_clock.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// The time goes down to seconds only, so the random id keeps two copies made within one second
// apart. The "app_" in front has to match the test in remove_old_backups, or copies would never be
// cleared.
std::string backup_name(const std::string& reason) {
  return "app_" + reason + "_" + utc_now("%Y%m%d_%H%M%S") + "_" + new_hex_id() + ".json";
}

}  // namespace

fs::path back_up_config(const fs::path& file, const std::string& reason,
                        const std::string& aborted) {
  const auto fail = [&](const std::string& what, const fs::path& path, const std::string& why) {
    return Failure(aborted + ": cannot " + what + " '" + path.string() + "'" + why);
  };
  std::string content;
  try {
    auto read = read_file(file);
    // A missing file comes back as an empty result, not as an exception. Turning it into ENOENT
    // sends both cases through the one handler below.
    if (!read) throw std::system_error(ENOENT, std::generic_category());
    content = *std::move(read);
  } catch (const std::system_error& error) {
    throw fail("read", file, " for rollback backup: " + error.code().message());
  }
  const fs::path directory = file.parent_path() / "backups";
  std::error_code error;
  fs::create_directories(directory, error);
  if (error) throw fail("create backup directory", directory, ": " + error.message());

  fs::path backup = directory / backup_name(reason);
  try {
    create_file(backup, content, kOwnerOnly);
    // A mismatch lands in the handler below like a failed write, so a copy that can't be relied on
    // is removed before the caller hears of it.
    if (read_file(backup) != content) throw Failure("backup differs from the original file");
  } catch (const std::exception& failure) {
    fs::remove(backup, error);
    throw fail("write and verify rollback backup", backup, std::string(": ") + failure.what());
  }
  remove_old_backups(file);
  return backup;
}

void remove_old_backups(const fs::path& file) {
  constexpr std::size_t kMost = 5;
  constexpr std::chrono::weeks kLongest(4);
  std::error_code error;
  // The time comes first in the pair, so that sorting by greater puts the newest in front.
  std::vector<std::pair<fs::file_time_type, fs::path>> all;
  for (const fs::path& backup : entries_in(file.parent_path() / "backups")) {
    const bool is_ours = backup.filename().native().starts_with("app_");
    const auto made = fs::last_write_time(backup, error);
    if (is_ours && !error) all.emplace_back(made, backup);
  }
  std::ranges::sort(all, std::greater());
  for (std::size_t at = 0; at < all.size(); ++at) {
    const auto& [made, backup] = all[at];
    // Both conditions must hold. Of seven fresh copies those at 5 and 6 go; a copy five weeks old
    // goes even if it is the only one.
    const bool stays = at < kMost && fs::file_time_type::clock::now() - made < kLongest;
    if (!stays) fs::remove(backup, error);
  }
}

}  // namespace brask
