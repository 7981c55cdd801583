#include "base/process/open_files.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>
#include <string>
#include <system_error>

#include "base/files/is_within.h"
#include "base/files/read_file.h"

namespace brask {

namespace fs = std::filesystem;

std::set<fs::path> files_being_written(const fs::path& folder) {
  constexpr std::string_view kFlags = "flags:";  // in octal digits
  const std::string own = std::to_string(::getpid());
  std::set<fs::path> files;
  std::error_code error;
  for (fs::directory_iterator process("/proc", error), end; !error && process != end;
       process.increment(error)) {
    const std::string id = process->path().filename();
    if (id == own || id.find_first_not_of("0123456789") != id.npos) continue;
    std::error_code gone;  // it may end meanwhile
    for (fs::directory_iterator it(process->path() / "fd", gone); !gone && it != end;
         it.increment(gone)) {
      std::error_code closed;
      const fs::path file = fs::read_symlink(it->path(), closed);
      if (closed || !is_within(file, folder)) continue;
      const std::string about =
          readable_file(process->path() / "fdinfo" / it->path().filename()).value_or("");
      const std::size_t at = about.find(kFlags);
      if (at == about.npos) continue;
      const auto flags = std::strtoul(about.c_str() + at + kFlags.size(), nullptr, 8);
      if ((flags & O_ACCMODE) != O_RDONLY) files.insert(file);
    }
  }
  return files;
}

}  // namespace brask
