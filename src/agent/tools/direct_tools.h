// Tools that the application runs itself, outside of any conversation. They only read, and never
// what lies outside of the workspace.
#pragma once

#include <filesystem>
#include <string>

#include "base/json/json.h"

namespace brask {

// Both take the root of the workspace without links in it, and throw Failure.

// The file or directory that a call of any built-in tool is about. Arguments that lead out of the
// workspace, or that contradict each other, are refused.
std::filesystem::path direct_tool_target(const std::string& tool, const Json& input,
                                         const std::filesystem::path& root);

// Runs "Ls", "Read", "Glob", "Grep" or "FileStats", and refuses all others.
Json run_direct_tool(const std::string& tool, const Json& input, const std::filesystem::path& root);

}  // namespace brask
