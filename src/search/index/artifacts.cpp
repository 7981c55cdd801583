/*
 * Joins directory, id and extension into a path, once the id is known to be a single plain name
 * and the directory not a symbolic link.
 */
#include "search/index/artifacts.h"

#include "base/text/in_quotes.h"
#include "search/index/app_error.h"

namespace brask::search {

std::filesystem::path artifact_path(const std::filesystem::path& directory, const std::string& id,
                                    const char* extension) {
  if (id.empty() || id == "." || id == ".." || id.find('/') != std::string::npos ||
      id.find('\0') != std::string::npos) {
    throw bad_index("invalid artifact id " + in_quotes(id));
  }
  std::error_code error;
  // False, without throwing, for a directory that doesn't exist yet.
  if (std::filesystem::is_symlink(directory, error)) {
    throw bad_index(directory.string() + " is a link to another place");
  }
  return directory / (id + extension);
}

}  // namespace brask::search
