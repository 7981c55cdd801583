// Words of a workspace that a dictation might hold: the names of the project and of its files.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace brask {

// The most telling ones first. Looks at a few hundred files and directories only.
std::vector<std::string> scan_workspace_terms(const std::filesystem::path& workspace,
                                              std::size_t limit);

}  // namespace brask
