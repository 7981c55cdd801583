// The scripts that a line runs: they say what it does.
#pragma once

#include <filesystem>
#include <vector>

#include "agent/permission.h"
#include "agent/permission/shell_line.h"

namespace brask {

// Those for a shell, the recipes of "make", and what the project has for "npm run", on this
// machine. Each with the directory where it runs.
std::vector<ExecShellIntent> scripts_run_by(const ShellLine& line,
                                            const std::filesystem::path& directory);

}  // namespace brask
