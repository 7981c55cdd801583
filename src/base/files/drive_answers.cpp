/*
 * Looks at a path in a task of its own, so that the caller can give up at a deadline while the
 * look goes on. A look that is late leaves a note in a shared map, under the drive's mount point
 * where one is found, and takes it away when it ends. Until then is_directory_by gives nothing at
 * once for paths below, and drive_answers waits only for the rest of its patience.
 */
#include "base/files/drive_answers.h"

#include <mntent.h>

#include <algorithm>
#include <array>
#include <filesystem>
#include <map>
#include <memory>

#include "base/async/guarded.h"
#include "base/async/task.h"
#include "base/failure.h"
#include "base/files/is_within.h"

namespace brask {

namespace {

// A disk that has slept needs some seconds.
constexpr auto kPatience = std::chrono::seconds(5);

// Places that haven't answered, and since when. What lies below one is as silent.
using Silent = std::map<std::string, Deadline>;

Guarded<Silent>& silent() {
  // Never destroyed, so that a look that ends while the process exits can still lock it.
  static auto& places = *new Guarded<Silent>;
  return places;
}

std::optional<Deadline> silent_since(const std::string& path) {
  const auto places = silent().lock();
  const auto found =
      std::ranges::find_if(*places, [&](const auto& it) { return is_within(path, it.first); });
  return found == places->end() ? std::nullopt : std::optional(found->second);
}

// The drive's own directory, as far as the path alone tells, or else the path.
std::string drive_of(const std::string& path) {
  std::string drive;
  const std::shared_ptr<std::FILE> mounts(::setmntent("/proc/self/mounts", "r"), [](auto* file) {
    if (file) ::endmntent(file);
  });
  std::array<char, 8192> line{};
  for (mntent mount{}; mounts && ::getmntent_r(mounts.get(), &mount, line.data(), line.size());) {
    const std::string at = mount.mnt_dir;
    // The longest mount point wins: with /mnt and /mnt/nas mounted, /mnt/nas/x gives /mnt/nas. The
    // root is left out, or one late look there would silence every path.
    if (at != "/" && at.size() > drive.size() && is_within(path, at)) drive = at;
  }
  return drive.empty() ? path : drive;
}

std::optional<bool> look_by(Deadline latest, const std::string& path) {
  const Deadline start = Clock::now();
  const auto is_answered = std::make_shared<bool>(false);  // while `silent` is locked
  const CancelShield shield;                               // the look goes on without us
  auto look = spawn([path, is_answered] {
    std::error_code ignored;
    const bool is_there = std::filesystem::is_directory(path, ignored);
    const auto places = silent().lock();
    *is_answered = true;
    std::erase_if(*places, [&](const auto& it) { return is_within(path, it.first); });
    return is_there;
  });
  if (wait_any(look.end(), at(latest)).index() == 0) return look.join();
  look.abandon();
  const std::string drive = drive_of(path);
  const auto places = silent().lock();
  // The look may have ended between the timeout and this lock, and a note made now would outlast
  // it. An earlier note keeps its time, from which patience is counted.
  if (!*is_answered) places->try_emplace(drive, start);
  return std::nullopt;
}

}  // namespace

std::optional<bool> is_directory_by(Deadline deadline, const std::string& path) {
  if (silent_since(path)) return std::nullopt;
  return look_by(deadline, path);
}

bool drive_answers(const std::string& path) {
  // If a look began in vain 3 seconds ago, 2 of the 5 are left; after 5 the answer is false
  // without a new look.
  const Deadline latest = silent_since(path).value_or(Clock::now()) + kPatience;
  // What counts is that look_by has a value: a drive that says there is no such directory has
  // answered too.
  return latest > Clock::now() && look_by(latest, path);
}

void require_answers(const std::vector<std::string>& paths) {
  for (const std::string& path : paths) {
    if (!drive_answers(path)) {
      throw Failure("Nothing answers at '" + path + "': is its drive there?");
    }
  }
}

}  // namespace brask
