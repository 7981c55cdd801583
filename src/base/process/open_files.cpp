/*
 * Looks in /proc for files below a folder that other processes may write to. It follows the link
 * of each descriptor to its file and takes the mode of opening from the matching text in fdinfo. A
 * descriptor closed in between is skipped.
 */
#include "base/process/open_files.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>
#include <string>
#include <system_error>

#include "base/files/entries_in.h"
#include "base/files/is_within.h"
#include "base/files/read_file.h"

namespace brask {

namespace fs = std::filesystem;

std::set<fs::path> files_being_written(const fs::path& folder) {
  constexpr std::string_view kFlags = "flags:";  // in octal digits
  const std::string own = std::to_string(::getpid());
  std::set<fs::path> files;
  for (const fs::path& process : entries_in("/proc")) {
    const std::string id = process.filename();
    if (id == own || id.find_first_not_of("0123456789") != id.npos) continue;
    for (const fs::path& it : entries_in(process / "fd")) {
      std::error_code closed;
      const fs::path file = fs::read_symlink(it, closed);
      if (closed || !is_within(file, folder)) continue;
      const std::string about = readable_file(process / "fdinfo" / it.filename()).value_or("");
      const std::size_t at = about.find(kFlags);
      if (at == about.npos) continue;
      const auto flags = std::strtoul(about.c_str() + at + kFlags.size(), nullptr, 8);
      // The mode is a number in the lowest bits: octal 0100001 leaves 1, which is O_WRONLY, while
      // O_RDONLY is 0.
      if ((flags & O_ACCMODE) != O_RDONLY) files.insert(file);
    }
  }
  return files;
}

}  // namespace brask
