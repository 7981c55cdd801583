#include "changes/checkpoints/own_repository.h"

#include <fcntl.h>

#include <algorithm>
#include <chrono>
#include <fstream>
#include <functional>
#include <set>
#include <system_error>

#include "base/async/descriptor.h"
#include "base/async/fair_guarded.h"
#include "base/crypto/random.h"
#include "base/files/directory_size.h"
#include "base/files/disk_room.h"
#include "base/files/entries_in.h"
#include "base/files/private_directory.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/git/crash_remains.h"
#include "base/git/git_error.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/text/lines.h"
#include "base/text/or_os_error.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr const char* kGit = ".git";
constexpr const char* kTidied = "tidied";        // says when
constexpr const char* kForgotten = "forgotten";  // lists of objects
constexpr const char* kWriting = "writing";      // is locked

bool is_whole(const fs::path& repository) {
  std::error_code error;
  // These are the last that git makes in a new repository.
  return fs::exists(repository / "HEAD", error) && fs::exists(repository / "objects/info", error);
}

void make_repository(const fs::path& repository, const std::string& format) {
  git_bytes(repository.parent_path(),
            {"init", "--quiet", "--bare", "--template=", "--object-format=" + format, repository},
            {.changes = true});
}

bool is_taken_by_git(const fs::path& repository) {
  return run_git(repository.parent_path(), {"--git-dir=" + repository.string(), "rev-parse"})
      .status.success();
}

// Git writes all texts once more before it removes the old ones.
bool has_room_to_pack(const fs::path& repository, std::uint64_t left) {
  return disk_room(repository) > left + directory_size(repository / "objects");
}

// False where that wouldn't leave so much of the disk.
bool pack(const fs::path& repository, std::uint64_t left) {
  if (!has_room_to_pack(repository, left)) {
    git_in(repository, {"prune", "--expire=1.day.ago"}, {.changes = true});
    return false;
  }
  const auto now = fs::file_time_type::clock::now();
  std::error_code error;
  std::ofstream(repository / kTidied) << "\n";
  // Who writes a text that is in a pack already leaves it at that. From a pack that looks new git
  // takes nothing away: what nobody has any more gets a file of its own, and goes a day later.
  for (const auto& file : fs::directory_iterator(repository / "objects/pack")) {
    fs::last_write_time(file, now, error);
  }
  git_in(repository, {"-c", "gc.cruftPacks=false", "gc", "--quiet", "--prune=1.day.ago"},
         {.changes = true});
  return true;
}

void tidy(const fs::path& repository) {
  std::error_code error;
  const auto now = fs::file_time_type::clock::now();
  const auto last = fs::last_write_time(repository / kTidied, error);
  if (error || last > now || now - last >= std::chrono::days(1)) pack(repository, kLeftToUser);
}

using Ids = std::set<std::string, std::less<>>;

// All that some commits or references lead to.
std::string objects_of(const fs::path& repository, std::vector<std::string> which,
                       std::string commits = {}) {
  which.insert(which.begin(), {"rev-list", "--objects", "--no-object-names"});
  return git_in(repository, std::move(which), {.input = std::move(commits)});
}

// Looks only at commits that aren't `seen` yet: there may be a year's.
void leave_out_used(const fs::path& repository, Ids& ids, Ids& seen) {
  const std::string all = git_in(repository, {"for-each-ref", "--format=%(objectname)"});
  std::string commits;
  for (const std::string_view commit : split_lines(all)) {
    if (seen.emplace(commit).second) commits.append(commit) += '\n';
  }
  if (commits.empty()) return;
  const std::string used = objects_of(repository, {"--stdin"}, std::move(commits));
  for (const std::string_view id : split_lines(used)) {
    const auto found = ids.find(id);
    if (found != ids.end()) ids.erase(found);
  }
}

void erase_forgotten(const fs::path& repository) {
  const std::vector<fs::path> lists = entries_in(repository / kForgotten);
  Ids ids, seen;
  for (const fs::path& list : lists) {
    const std::string text = read_file(list).value_or("");
    for (const std::string_view id : split_lines(text)) ids.emplace(id);
  }
  if (lists.empty()) return;
  leave_out_used(repository, ids, seen);
  // Those in a pack get files of their own.
  const bool can_go =
      std::ranges::all_of(
          ids, [&](const auto& id) { return fs::exists(object_file(repository, id)); }) ||
      pack(repository, 0);
  // The next turns wait for this.
  const auto alone = FileLock::acquire(repository / kWriting);
  leave_out_used(repository, ids, seen);
  for (const std::string& id : ids) fs::remove(object_file(repository, id));
  if (!can_go) return;
  for (const fs::path& list : lists) fs::remove(list);
}

// Once in the life of a process, before it writes there for the first time: there may have been a
// power cut since the last one.
void remove_empty_objects(const fs::path& repository) {
  static FairGuarded<std::set<fs::path>> looked_at;
  const auto known = looked_at.lock();
  if (!known->insert(repository).second) return;
  remove_empty_files(repository / "refs");
  for (const fs::path& it : entries_in(repository / "objects")) {
    // In "pack" files may be empty that say something by their names.
    if (it.filename().native().size() == 2) remove_empty_files(it);
  }
}

constexpr const char* kReserve = "reserve";
constexpr std::uint64_t kReservedBytes = 8 << 20;

void keep_reserve(const fs::path& repository) {
  const fs::path reserve = repository / kReserve;
  std::error_code error;
  if (fs::exists(reserve, error) || disk_room(repository) < 4 * kReservedBytes) return;
  const Descriptor file(::open(reserve.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
  if (file) ::posix_fallocate(file.get(), 0, kReservedBytes);
}

}  // namespace

fs::path own_repository(const fs::path& directory, const std::string& format) {
  const fs::path repository = directory / (format + kGit);
  if (is_whole(repository)) {
    remove_empty_objects(repository);
  } else {
    or_os_error("Checkpoints can't be kept in " + directory.string(),
                [&] { make_private_directory(directory); });
    const auto alone = lock_directory(directory);
    if (!is_whole(repository)) make_repository(repository, format);
  }
  keep_reserve(repository);
  return repository;
}

bool mend_own_repository(const fs::path& directory, const std::string& format) {
  const fs::path repository = directory / (format + kGit);
  const auto alone = lock_directory(directory);
  if (is_taken_by_git(repository)) return false;
  log_warning("changes", "Git refuses the checkpoints in " + repository.string());
  // Where it can't make a new repository either, the fault isn't in this one.
  const fs::path fresh = directory / (format + ".new");
  fs::remove_all(fresh);
  make_repository(fresh, format);
  // Git writes these two anew, and no checkpoint is in them.
  for (const char* const name : {"HEAD", "config"}) fs::remove_all(repository / name);
  try {
    make_repository(repository, format);
  } catch (const GitError&) {
    // There is another way.
  }
  if (!is_taken_by_git(repository)) {
    const fs::path aside = directory / (format + ".damaged");
    fs::remove_all(aside);
    fs::rename(repository, aside);
    fs::rename(fresh, repository);
  }
  fs::remove_all(fresh);
  return true;
}

FileLock lock_texts(const fs::path& repository) {
  return FileLock::acquire(repository / kWriting, FileLockMode::shared);
}

void forget_objects(const fs::path& repository, const std::vector<std::string>& folders) {
  std::vector<std::string> refs;
  for (const std::string& it : folders) refs.push_back("--glob=" + it + "*");
  const std::string ids = objects_of(repository, std::move(refs));
  if (ids.empty()) return;
  make_private_directory(repository / kForgotten);
  replace_file(repository / kForgotten / new_hex_id(), ids, {kOwnerOnly});
}

void free_reserves(const fs::path& directory) {
  if (disk_room(directory) >= kReservedBytes) return;
  std::error_code error;
  for (const fs::path& it : entries_in(directory)) fs::remove(it / kReserve, error);
}

void tidy_own_repositories(const fs::path& directory) {
  for (const fs::path& it : entries_in(directory)) {
    if (it.extension() != kGit) continue;
    attempt("changes", "Old checkpoints stay in " + it.string(), [&] {
      erase_forgotten(it);
      tidy(it);
    });
  }
}

fs::path object_file(const fs::path& repository, const std::string& id) {
  return repository / "objects" / id.substr(0, 2) / id.substr(2);
}

std::string git_in(const std::string& place, std::vector<std::string> arguments,
                   const GitOptions& options) {
  // Git may be set to take no directory for a repository that isn't named as one.
  std::error_code error;
  if (!fs::exists(fs::path(place) / ".git", error)) {
    // A log of references would keep what they no longer name.
    arguments.insert(arguments.begin(),
                     {"-c", "core.logAllRefUpdates=false", "--git-dir=" + place});
  }
  return git_bytes(place, std::move(arguments), options);
}

Blobs::Blobs(const std::string& place, const std::vector<std::string>& ids,
             const GitOptions& options) {
  if (ids.empty()) return;
  GitOptions all = options;
  for (const std::string& id : ids) all.input += id + "\n";
  all_ = git_in(place, {"cat-file", "--batch"}, all);
  texts_ = split_objects(all_);
}

void add_data(std::string& stream, std::string_view bytes) {
  stream += "data " + std::to_string(bytes.size()) + "\n";
  stream += bytes;
  stream += "\n";
}

}  // namespace brask
