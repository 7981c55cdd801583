#include "base/files/half_written.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <system_error>

#include "base/async/descriptor.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Others aren't locked while they are written.
bool is_fresh_file(const fs::path& file) {
  const std::string name = file.filename();
  return name.starts_with(".brask-write-") && name.ends_with(".tmp");
}

}  // namespace

void remove_if_left(const fs::path& file) {
  if (!is_fresh_file(file)) return;
  const Descriptor left(::open(file.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  if (left && ::flock(left.get(), LOCK_EX | LOCK_NB) == 0) ::unlink(file.c_str());
}

void remove_what_is_left_in(const fs::path& folder) {
  std::error_code error;
  for (fs::directory_iterator it(folder, error), end; !error && it != end; it.increment(error)) {
    remove_if_left(it->path());
  }
}

}  // namespace brask
