// posix_search: searches of a workspace that only a shell can reach. These functions write the
// commands and read what they print; ripgrep is used where there is one, find and grep otherwise.
#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "agent/workspace_port.h"

namespace brask::posix_search {

struct Printed {
  std::string text;
  std::string errors;
  int exit_code = 0;
};

// All print at most `limit` lines. Throws WorkspaceError for a pattern that isn't relative.
std::string glob(const std::string& directory, const std::string& pattern, std::size_t limit);
std::string grep(const std::string& directory, const std::string& pattern, std::size_t limit);
// Stands in place of a line's number behind the name of a text that was too large to be searched.
inline constexpr std::string_view kLarger = "larger";

// A glob that follows no link, and never leaves the root. Also gives the directory that its paths
// begin with. Throws WorkspaceError when the path leads out.
std::pair<std::string, std::string> confined_glob(const std::string& root, const std::string& path,
                                                  const std::string& pattern, std::size_t limit);

// What a search has found. Throws WorkspaceError when it has failed; `label` is "glob" or "grep".
std::string checked_output(std::string_view label, const std::string& target,
                           const Printed& printed);
std::string checked_confined_output(const std::string& target, const Printed& printed);

// A printed path as results have it: from the root where it lies in it.
std::string result_path(std::string_view root, std::string_view directory,
                        std::string_view printed);

}  // namespace brask::posix_search
