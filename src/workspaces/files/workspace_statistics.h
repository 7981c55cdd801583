// What a workspace consists of: languages, files and lines.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/json/json.h"

namespace brask {

struct WorkspaceStatistics {
  std::vector<std::string> languages;  // the one with the most files first
  Json counts;
};

// Looks at 25,000 files at the most, and not at what was built or installed. Throws Failure when
// there is no such directory.
WorkspaceStatistics scan_workspace_statistics(const std::filesystem::path& root);

}  // namespace brask
