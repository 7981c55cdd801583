/*
 * Tries the directories from the usual temporary one to the home directory, and takes the first
 * whose file system allows execution and where we may write and enter.
 */
#include "base/files/place_for_programs.h"

#include <sys/statvfs.h>
#include <unistd.h>

#include <cstdlib>
#include <vector>

namespace brask {

std::filesystem::path place_for_programs(std::size_t longest) {
  std::vector<std::filesystem::path> places = {std::filesystem::temp_directory_path(), "/tmp"};
  if (const char* own = std::getenv("XDG_RUNTIME_DIR")) places.emplace_back(own);
  places.emplace_back("/var/tmp");
  if (const char* home = std::getenv("HOME")) {
    places.push_back(std::filesystem::path(home) / ".cache");
    places.emplace_back(home);
  }
  // An empty HOME makes a relative ".cache", which goes out here like any other relative path.
  std::erase_if(places,
                [&](const auto& it) { return !it.is_absolute() || it.native().size() > longest; });
  for (const std::filesystem::path& place : places) {
    struct statvfs status;
    if (::statvfs(place.c_str(), &status) == 0 && (status.f_flag & ST_NOEXEC) == 0 &&
        ::access(place.c_str(), W_OK | X_OK) == 0) {
      return place;
    }
  }
  // When none passes the tests, the first that is short enough must do.
  return places.empty() ? "/tmp" : places.front();
}

}  // namespace brask
