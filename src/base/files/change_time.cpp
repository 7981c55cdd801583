#include "base/files/change_time.h"

#include <fcntl.h>
#include <unistd.h>

#include <atomic>
#include <map>

#include "base/async/descriptor.h"
#include "base/async/guarded.h"
#include "base/crypto/random.h"
#include "base/time/wall_clock.h"

namespace brask {

namespace {

// By how many milliseconds the clocks of disks are ahead of ours, by their devices.
auto& differences = *new Guarded<std::map<dev_t, std::int64_t>>();
std::atomic<bool> is_any = false;

std::int64_t time_of(const struct stat& status) {
  return std::int64_t{status.st_ctim.tv_sec} * 1000 + status.st_ctim.tv_nsec / 1'000'000;
}

// In git's own folder nobody looks at it, where the disk makes none without a name.
Descriptor make_file(const std::filesystem::path& folder) {
  Descriptor nameless(::open(folder.c_str(), O_TMPFILE | O_WRONLY | O_CLOEXEC, 0600));
  if (nameless) return nameless;
  std::error_code error;
  const auto git = folder / ".git";
  const auto place = std::filesystem::is_directory(git, error) ? git : folder;
  const auto name = place / (".brask-clock-" + new_hex_id());
  Descriptor file(::open(name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  ::unlink(name.c_str());
  return file;
}

}  // namespace

std::uint64_t change_time(const struct stat& status) {
  std::int64_t time = time_of(status);
  if (is_any) {
    const auto known = differences.lock();
    const auto found = known->find(status.st_dev);
    if (found != known->end()) time -= found->second;
  }
  return static_cast<std::uint64_t>(time);
}

bool has_exact_times(const std::filesystem::path& folder) {
  const auto before = static_cast<std::int64_t>(change_time_from_now());
  const Descriptor file = make_file(folder);
  struct stat status;
  if (!file || ::fstat(file.get(), &status) != 0) return true;
  // The kernel may give a file a later time than the clock has that it moves on by ticks, and these
  // are late on a busy machine.
  const std::int64_t after = unix_milliseconds();
  constexpr std::int64_t kTick = 10;
  const std::int64_t time = time_of(status), late = status.st_ctim.tv_nsec == 0 ? 2000 : 0;
  const bool is_ours = before - late - kTick <= time && time <= after + kTick;
  if (!is_ours || is_any) {
    (*differences.lock())[status.st_dev] = is_ours ? 0 : time - (before + after) / 2;
    is_any = true;
  }
  return late == 0;
}

}  // namespace brask
