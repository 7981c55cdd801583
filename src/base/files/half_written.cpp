#include "base/files/half_written.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <optional>
#include <string>
#include <system_error>
#include <vector>

#include "base/async/descriptor.h"
#include "base/async/guarded.h"
#include "base/crypto/random.h"
#include "base/files/drive_answers.h"
#include "base/files/file_lock.h"
#include "base/files/read_file.h"
#include "base/log/log.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// A path with the zero at its end. So a line is in one page, and a process that is killed has
// written it whole or not at all.
constexpr std::size_t kLine = 4096;
constexpr std::size_t kNone = -1;

struct Record {
  fs::path directory;  // has a file for each process, locked as long as that lives
  FileLock life;
  Descriptor file;
  Guarded<std::vector<bool>> used = {};  // which of its lines are
};
Record* own = nullptr;

void write_line(std::size_t line, std::string_view text) {
  // What can't be noted is written all the same.
  [[maybe_unused]] const auto count =
      ::pwrite(own->file.get(), text.data(), text.size(), static_cast<off_t>(line * kLine));
}

// False when its drive keeps silent.
bool remove_left(const fs::path& place) {
  if (!is_half_written(place.filename().native())) return true;
  if (!is_directory_by(after(std::chrono::seconds(5)), place.parent_path())) return false;
  const Descriptor left(::open(place.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  // An upload may have begun anew under the same name.
  if (left && ::flock(left.get(), LOCK_EX | LOCK_NB) != 0) return true;
  std::error_code ignored;
  fs::remove_all(place, ignored);
  return true;
}

}  // namespace

HalfWritten::HalfWritten(const fs::path& place) : line_(kNone) {
  if (!own || !is_half_written(place.filename().native())) return;
  std::error_code error;
  const std::string path = fs::absolute(place, error).native();
  if (error || path.size() >= kLine) return;
  {
    const auto used = own->used.lock();
    const auto free = std::ranges::find(*used, false);
    line_ = static_cast<std::size_t>(free - used->begin());
    if (free == used->end()) used->push_back(true);
    (*used)[line_] = true;
  }
  write_line(line_, {path.c_str(), path.size() + 1});
}

HalfWritten::~HalfWritten() {
  if (line_ == kNone) return;
  write_line(line_, {"", 1});
  (*own->used.lock())[line_] = false;
}

void record_half_written(const fs::path& directory) {
  try {
    fs::create_directories(directory);
    const fs::path name = directory / new_uuid();
    std::optional<FileLock> life;
    // Somebody may have seen the file before it was locked, and removed it.
    while (!life || !life->is_at(name)) life = FileLock::try_acquire(name);
    Descriptor file(::open(name.c_str(), O_WRONLY | O_CLOEXEC));
    if (file) own = new Record{directory, *std::move(life), std::move(file)};
  } catch (const std::system_error& error) {
    log_warning("files", std::string("What is half written isn't on record: ") + error.what());
  }
}

void remove_half_written() {
  if (!own) return;
  std::error_code error;
  for (fs::directory_iterator it(own->directory, error), end; !error && it != end;
       it.increment(error)) {
    const Descriptor left(::open(it->path().c_str(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC));
    if (!left || ::flock(left.get(), LOCK_EX | LOCK_NB) != 0) continue;
    const std::string lines = readable_file(it->path()).value_or("");
    bool is_done = true;
    for (std::size_t at = 0; at < lines.size(); at += kLine) {
      is_done &= remove_left(lines.c_str() + at);
    }
    if (is_done) ::unlink(it->path().c_str());
  }
}

}  // namespace brask
