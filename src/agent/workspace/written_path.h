// begins_at_home, written_path, meant_path: where a path leads that an agent has written.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>
#include <string_view>
#include <system_error>

#include "base/files/alike_name.h"
#include "base/text/trim.h"

namespace brask {

// "~" at the beginning is the user's home, as for his shell and for his rules.
inline bool begins_at_home(std::string_view path) { return path == "~" || path.starts_with("~/"); }

// Other paths begin in the directory.
inline std::filesystem::path written_path(const std::filesystem::path& directory,
                                          const std::string& path) {
  const char* home = begins_at_home(path) ? std::getenv("HOME") : nullptr;
  return home && *home ? std::filesystem::path(home + path.substr(1)) : directory / path;
}

// Models put white space around a path and mean none, unless a file is called just so. Names that
// only look like those on the disk mean these. All other texts stay as they are.
inline std::string meant_path(const std::filesystem::path& directory, std::string_view path) {
  const std::string_view plain = trim(path);
  std::error_code error;
  const bool is_exact = plain != path && !plain.empty() &&
                        std::filesystem::exists(std::filesystem::symlink_status(
                            written_path(directory, std::string(path)), error));
  const std::string text(is_exact ? path : plain);
  const std::filesystem::path written = written_path(directory, text);
  const std::filesystem::path named = named_on_disk(written);
  if (named == written) return text;
  return text.starts_with('/') || begins_at_home(text) ? named
                                                       : named.lexically_relative(directory);
}

}  // namespace brask
