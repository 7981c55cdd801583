// begins_at_home, written_path: where a path leads that an agent has written.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>
#include <string_view>

namespace brask {

// "~" at the beginning is the user's home, as for his shell and for his rules.
inline bool begins_at_home(std::string_view path) { return path == "~" || path.starts_with("~/"); }

// Other paths begin in the directory.
inline std::filesystem::path written_path(const std::filesystem::path& directory,
                                          const std::string& path) {
  const char* home = begins_at_home(path) ? std::getenv("HOME") : nullptr;
  return home && *home ? std::filesystem::path(home + path.substr(1)) : directory / path;
}

}  // namespace brask
