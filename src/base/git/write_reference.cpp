#include "base/git/write_reference.h"

#include "base/files/replace_file.h"

namespace brask {

namespace fs = std::filesystem;

bool write_reference(const fs::path& file,
                     const std::function<std::optional<std::string>()>& find_commit) {
  const fs::path lock = file.native() + ".lock";
  if (!create_file(lock, "")) return false;
  try {
    // Called under the lock, so what it reads of the reference can't be changed by git meanwhile.
    if (const std::optional<std::string> commit = find_commit()) {
      replace_file(lock, *commit + "\n");
      fs::rename(lock, file);
      return true;
    }
  } catch (...) {
    // A lock left behind would block later writers.
    fs::remove(lock);
    throw;
  }
  fs::remove(lock);
  return true;
}

}  // namespace brask
