// protected_files: what the user wants to keep as it is, and git doesn't keep for him.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "agent/permission/judge.h"

namespace brask {

// The files in a git working tree that the rules protect from being changed, though git ignores
// them, by their paths from its top. No rule reaches what a program of the project does to them, so
// somebody has to have a copy.
std::vector<std::string> protected_files(const PermissionRuleLists& rules,
                                         const std::filesystem::path& top);

}  // namespace brask
